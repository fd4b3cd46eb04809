import { app } from "electron";
import { createLogger } from "../logging/logger.shared.ts";

const logger = createLogger("app/loginLaunchState");

let openedAtLogin = false;

/** Call once, right after `ready`: macOS does not keep reporting `wasOpenedAtLogin` later on. */
export function captureLoginItemLaunchState(): void {
  if (process.platform !== "darwin") return;
  try {
    const { wasOpenedAtLogin, openAtLogin } = app.getLoginItemSettings();
    // macOS also opens the applications at login whose windows were open before a restart.
    openedAtLogin = wasOpenedAtLogin && openAtLogin;
  } catch (error) {
    logger.warn("Failed to read macOS login-launch state", error);
  }
}

export function wasOpenedAtLogin(): boolean {
  return openedAtLogin;
}
