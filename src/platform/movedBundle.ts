import { existsSync } from "node:fs";

/**
 * macOS: true if the app's bundle was moved or deleted while the app runs. macOS allows that, but neither a page's
 * process nor a relaunch can start from the old path.
 */
export function isBundleMoved(): boolean {
  return process.platform === "darwin" && !existsSync(process.execPath);
}
