import fs from "node:fs";
import { app } from "electron";
import { createLogger } from "../../logging/logger.shared.ts";
import { isOnWayland } from "../../platform/displayServer.ts";

const logger = createLogger("app");

const GPU_PERFORMANCE_SWITCHES: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  linux: ["enable-gpu-rasterization", "enable-zero-copy"],
};

const DISABLED_FEATURES = [
  // With these two, a notification sound would take over the media keys from the user's music.
  "HardwareMediaKeyHandling",
  "MediaSessionService",
  // With this one, the tabs of a workspace would share a process, and ending a page that hangs would also end a
  // call in another tab.
  "ProcessPerSiteUpToMainFrameThreshold",
];

export const X11_ARGUMENT = "--ozone-platform=x11";

const FALLBACK_USER_ID = 1000;

/** Must be called before Electron is ready. */
export function applyChromiumSwitches(launchArguments: readonly string[]): void {
  if (process.mas) app.commandLine.appendSwitch("disable-accelerated-video-decode");
  // In Arabic, Hebrew, Persian and Urdu, Chromium would mirror the positions of the views, but not the root page.
  app.commandLine.appendSwitch("force-ui-direction", "ltr");
  applyGpuSwitches(launchArguments);
  if (process.platform === "linux") applySecretService();
  // `appendSwitch` replaces the existing value, so keep any features disabled on the command line.
  const alreadyDisabled = app.commandLine.getSwitchValue("disable-features");
  app.commandLine.appendSwitch(
    "disable-features",
    [alreadyDisabled, ...DISABLED_FEATURES].filter(Boolean).join(),
  );
}

/**
 * On a desktop that Chromium does not recognise, such as Sway or LXQt, it would not look for a secret service
 * (GNOME Keyring, KeePassXC), and nobody could sign in. This is also its choice on every desktop that it does
 * recognise, except KDE, where saved sign-ins are encrypted with a key in KWallet.
 */
function applySecretService(): void {
  const { XDG_CURRENT_DESKTOP = "", KDE_SESSION_VERSION } = process.env;
  const isKde = XDG_CURRENT_DESKTOP.split(":").includes("KDE") || Boolean(KDE_SESSION_VERSION);
  if (isKde || app.commandLine.hasSwitch("password-store")) return;
  app.commandLine.appendSwitch("password-store", "gnome-libsecret");
}

function applyGpuSwitches(launchArguments: readonly string[]): void {
  if (launchArguments.includes("--disable-gpu")) {
    logger.info("Disabling hardware acceleration");
    app.disableHardwareAcceleration();
    app.commandLine.appendSwitch("disable-accelerated-2d-canvas");
    app.commandLine.appendSwitch("disable-gpu");
  } else {
    for (const name of GPU_PERFORMANCE_SWITCHES[process.platform] ?? []) app.commandLine.appendSwitch(name);
  }
}

/**
 * Falls back to X11 if the Wayland socket is missing, as it can be in a container or a remote session. Returns
 * true if this process has to be relaunched with `X11_ARGUMENT` for that: Electron picks the display platform
 * before any script runs, and an appended switch reaches only child processes.
 */
export function chooseDisplayServer(launchArguments: readonly string[]): boolean {
  const isChosenByUser = launchArguments.some((argument) => argument.startsWith("--ozone-platform="));
  if (process.platform !== "linux" || isChosenByUser) return false;
  const sessionType = process.env.XDG_SESSION_TYPE?.trim() ?? "";
  const waylandDisplay = process.env.WAYLAND_DISPLAY?.trim() ?? "";
  const isX11Session = sessionType === "x11";
  const socket = isX11Session || !waylandDisplay ? undefined : getWaylandSocketPath(waylandDisplay);
  if (socket && isSocket(socket)) {
    logger.info("Using Wayland platform", JSON.stringify({ sessionType, waylandDisplay }));
    return false;
  }
  const reasonNotChecked = isX11Session ? "x11-session" : "no-wayland-display";
  const findings = {
    sessionType: sessionType || "unset",
    waylandDisplay: waylandDisplay || "unset",
    checkedSocket: socket ?? "not-checked",
    reason: socket ? "socket-not-found" : reasonNotChecked,
  };
  logger.info("Forcing X11 platform", JSON.stringify(findings));
  const hasChosenWayland = isOnWayland();
  app.commandLine.appendSwitch("ozone-platform", "x11");
  return hasChosenWayland;
}

function getWaylandSocketPath(display: string): string {
  if (display.startsWith("/")) return display;
  const runtimeDirectory =
    process.env.XDG_RUNTIME_DIR || `/run/user/${process.getuid?.() ?? FALLBACK_USER_ID}`;
  return `${runtimeDirectory}/${display}`;
}

function isSocket(path: string): boolean {
  try {
    return fs.statSync(path).isSocket();
  } catch {
    return false;
  }
}
