import type { Tray } from "electron";
import { getErrorMessage } from "../lang/errors.shared.ts";
import { readDBusFlag } from "../platform/dbus.ts";
import { isOnWayland } from "../platform/displayServer.ts";

/** Known on the session bus while the desktop has a tray. */
const TRAY_SERVICE = "org.kde.StatusNotifierWatcher";

let trayIcon: Tray | undefined;

export function setActiveTrayIcon(tray: Tray): void {
  trayIcon = tray;
}

/** True if a tray icon exists to restore a hidden window. Creating one can fail even if the setting is on. */
export function isTrayIconAvailable(): boolean {
  return trayIcon !== undefined && !trayIcon.isDestroyed();
}

/**
 * True if the user can see the tray icon. `new Tray` also succeeds on a desktop without a tray, such as GNOME
 * without its AppIndicator extension. On X11, other desktops may have a tray that D-Bus does not know.
 */
export async function isTrayIconShown(): Promise<boolean> {
  return isTrayIconAvailable() && (!(isOnGnomeShell() || isOnWayland()) || (await hasDesktopTray()));
}

/** False on GNOME Flashback and Budgie, which also name GNOME as their desktop, but have a tray of their own. */
function isOnGnomeShell(): boolean {
  const desktops = process.env.XDG_CURRENT_DESKTOP?.split(":") ?? [];
  return desktops.includes("GNOME") && !desktops.includes("GNOME-Flashback") && !desktops.includes("Budgie");
}

async function hasDesktopTray(): Promise<boolean> {
  const tray = { bus: "session", service: TRAY_SERVICE, path: "/StatusNotifierWatcher" } as const;
  try {
    return await readDBusFlag(tray, TRAY_SERVICE, "IsStatusNotifierHostRegistered");
  } catch (error) {
    // Any other error, such as a missing `gdbus`, says nothing about the tray.
    return !getErrorMessage(error).includes("DBus.Error.ServiceUnknown");
  }
}
