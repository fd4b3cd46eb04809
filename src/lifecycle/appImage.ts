import { spawn } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import path from "node:path";
import { app } from "electron";
import { withPromiseTimeout } from "../lang/time.shared.ts";

const APP_IMAGE_SPAWN_TIMEOUT_MS = 5000;
const ROOT_USER_ID = 0;

/** The AppImage file that this process runs from. The environment names it, and anybody may have set that. */
export function resolveTrustedAppImagePath(): string | undefined {
  const { APPIMAGE, APPDIR } = process.env;
  if (process.platform !== "linux" || !app.isPackaged) return undefined;
  if (!isAbsolutePath(APPIMAGE) || !isAbsolutePath(APPDIR)) return undefined;
  try {
    const mount = fs.realpathSync(APPDIR);
    if (!path.basename(mount).startsWith(".mount_")) return undefined;
    const way = path.relative(mount, fs.realpathSync(process.execPath));
    if (way === "" || way.startsWith("..") || path.isAbsolute(way)) return undefined;
    const appImage = fs.realpathSync(APPIMAGE);
    const status = fs.lstatSync(appImage);
    const userId = process.getuid?.();
    const hasTrustedOwner = userId === undefined || status.uid === userId || status.uid === ROOT_USER_ID;
    return status.isFile() && hasTrustedOwner ? appImage : undefined;
  } catch {
    return undefined;
  }
}

function isAbsolutePath(value: string | undefined): value is string {
  return value !== undefined && !value.includes("\0") && path.isAbsolute(value);
}

/**
 * An AppImage's contents can be reached only as long as it runs: the platform, which starts the same program again
 * afterwards, would find nothing there. Nothing for any other installation; throws when the file can't be started.
 */
export function findAppImageToRelaunch(): string | undefined {
  const { APPIMAGE, APPDIR } = process.env;
  if (process.platform !== "linux" || !app.isPackaged || !(APPIMAGE || APPDIR)) return undefined;
  const appImage = resolveTrustedAppImagePath();
  if (!appImage) throw new Error("AppImage relaunch path is missing or untrusted");
  fs.accessSync(appImage, fs.constants.X_OK);
  return appImage;
}

export async function startAppImage(appImage: string, args: readonly string[]): Promise<void> {
  const successor = spawn(appImage, args, { detached: true, stdio: "ignore" });
  try {
    const spawned = once(successor, "spawn");
    await withPromiseTimeout(spawned, APP_IMAGE_SPAWN_TIMEOUT_MS, "AppImage relaunch did not spawn in time");
  } catch (error) {
    successor.kill();
    throw error;
  }
  successor.unref();
}
