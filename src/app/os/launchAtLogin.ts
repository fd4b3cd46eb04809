/*
 * Reconciles the launch-at-login preference with the entry that the OS keeps. At start-up one side
 * is copied to the other, and from then on a change of the preference is written to the OS.
 * Windows and macOS go through Electron's login item calls, Linux through an autostart file.
 * Failures are logged and leave the preference as it is.
 */
import { app, type MessageBoxOptions } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { showMessageBoxInFront } from "../../platform/messageBoxInFront.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import {
  isLaunchAtLoginEnabledAtom,
  setIsLaunchAtLoginEnabled,
} from "../../state/settings/settings.shared.ts";
import { isAtomPolicyLocked } from "../../store/atomSync.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { isLinuxAutostartEnabled, syncLinuxAutostartEntry } from "./linuxAutostart.ts";

const logger = createLogger("app/launchAtLogin");

const LOGIN_ARGS = ["--start-hidden"];

const MAC_STATUS_GUIDANCE = {
  "requires-approval": {
    type: "info",
    texts: "requiresApproval",
    warning: "Launch at login requires approval in System Settings",
  },
  "not-found": { type: "warning", texts: "notFound", warning: "Launch at login could not be registered" },
} as const;

/** A macOS login item carries no arguments. `wasOpenedAtLogin` recognises that launch instead. */
const getLoginItemOptions = () => (process.platform === "win32" ? { args: LOGIN_ARGS } : {});

/** Keeps the OS's login entry in step with the preference. */
export class LaunchAtLogin {
  /**
   * Belongs to the object and is not reset by `tearDown`, so the guidance appears at most once
   * even after another `setUp`.
   */
  #hasShownMacLoginItemStatus = false;
  #unsubscribe: Undo | undefined;

  /** The user can also change the entry in the OS, so the OS wins unless an administrator decides. */
  setUp(): void {
    if (!app.isPackaged || process.windowsStore) return;
    // A repeated call must not leave two subscriptions behind.
    this.tearDown();
    if (isAtomPolicyLocked("isLaunchAtLoginEnabled")) this.#applyLaunchAtLoginSetting();
    else adoptOsState();
    // Subscribing comes after adopting, so that a value just read from the OS is not written
    // straight back to it.
    this.#unsubscribe = desktopStore.sub(isLaunchAtLoginEnabledAtom, () => this.#applyLaunchAtLoginSetting());
  }

  tearDown(): void {
    this.#unsubscribe?.();
    this.#unsubscribe = undefined;
  }

  #applyLaunchAtLoginSetting(): void {
    const isEnabled = desktopStore.get(isLaunchAtLoginEnabledAtom);
    if (process.platform === "linux") {
      syncLinuxAutostartEntry(isEnabled, LOGIN_ARGS);
      return;
    }
    try {
      // On Windows an item can exist and still be switched off in the list of startup apps.
      // `enabled` sets that second state too. Elsewhere the spread of false adds nothing.
      const windowsSettings = process.platform === "win32" && { args: LOGIN_ARGS, enabled: isEnabled };
      app.setLoginItemSettings({ openAtLogin: isEnabled, ...windowsSettings });
      if (process.platform === "darwin" && isEnabled) this.#showMacLoginItemStatusDialog();
    } catch (error) {
      logger.warn("Failed to update launch-at-login setting", error);
    }
  }

  #showMacLoginItemStatusDialog(): void {
    const { status } = app.getLoginItemSettings();
    if (status !== "requires-approval" && status !== "not-found") return;
    const { type, texts, warning } = MAC_STATUS_GUIDANCE[status];
    logger.warn(warning);
    if (this.#hasShownMacLoginItemStatus) return;
    // Set before the dialog opens, so toggling the preference while it is still open does not open
    // a second one.
    this.#hasShownMacLoginItemStatus = true;
    const options: MessageBoxOptions = {
      type,
      title: t("dialog.launchAtLoginStatus.title"),
      message: t(`dialog.launchAtLoginStatus.${texts}.message`),
      detail: t(`dialog.launchAtLoginStatus.${texts}.detail`),
      buttons: [t("dialog.launchAtLoginStatus.ok")],
      defaultId: 0,
      cancelId: 0,
    };
    showMessageBoxInFront(options, getLiveRootWindow()).catch((error) =>
      logger.warn("Could not show launch-at-login guidance", error),
    );
  }
}

const launchAtLogin = new LaunchAtLogin();

export function setupLaunchAtLogin(): void {
  launchAtLogin.setUp();
}

function adoptOsState(): void {
  const isEnabled = readLaunchAtLoginFromOs();
  // An unknown state changes neither the preference nor the entry.
  if (isEnabled === null) return;
  if (isEnabled !== desktopStore.get(isLaunchAtLoginEnabledAtom)) {
    logger.info("Adopting the OS launch-at-login state", { isEnabled });
    setIsLaunchAtLoginEnabled(isEnabled);
  }
  // Going on would write an enabled entry and so undo the user's choice in the OS.
  if (!isEnabled) return;
  // The entry may name the arguments or the path of an older version.
  if (process.platform === "win32") normalizeWindowsLoginItemArguments();
  if (process.platform === "linux") syncLinuxAutostartEntry(true, LOGIN_ARGS);
}

/** Returns null if the state is unknown. */
function readLaunchAtLoginFromOs(): boolean | null {
  try {
    if (process.platform === "linux") return isLinuxAutostartEnabled();
    const settings = app.getLoginItemSettings(getLoginItemOptions());
    // This property ignores the arguments, so an item registered with different ones still counts
    // as on.
    if (process.platform === "win32") return settings.executableWillLaunchAtLogin;
    // Where macOS reports a status, only "enabled" counts as on. An item that still waits for
    // approval is read as off.
    return settings.status ? settings.status === "enabled" : settings.openAtLogin;
  } catch (error) {
    logger.warn("Failed to read the OS launch-at-login state", error);
    return null;
  }
}

function normalizeWindowsLoginItemArguments(): void {
  try {
    const options = getLoginItemOptions();
    // Unlike `executableWillLaunchAtLogin`, `openAtLogin` compares the arguments. An item with
    // "--hidden" is therefore false here and gets written again with "--start-hidden".
    if (app.getLoginItemSettings(options).openAtLogin) return;
    app.setLoginItemSettings({ openAtLogin: true, ...options });
  } catch (error) {
    logger.warn("Failed to normalize the Windows login item", error);
  }
}
