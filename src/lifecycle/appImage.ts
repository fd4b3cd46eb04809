import { spawn } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import path from "node:path";
import { app } from "electron";
import { withPromiseTimeout } from "../lang/time.shared.ts";

const APP_IMAGE_SPAWN_TIMEOUT_MS = 5000;
const ROOT_USER_ID = 0;

/**
 * Returns the AppImage file that this process runs from, or undefined. The path comes from the environment,
 * which is untrusted, so the mount point and the file's owner are verified. `allowsExtracted` also accepts an
 * AppImage that runs from an extracted copy, as it does on a system without FUSE.
 */
export function resolveTrustedAppImagePath({ allowsExtracted = false } = {}): string | undefined {
  const { APPIMAGE, APPDIR } = process.env;
  if (process.platform !== "linux" || !app.isPackaged) return undefined;
  if (!isAbsolutePath(APPIMAGE) || !isAbsolutePath(APPDIR)) return undefined;
  try {
    const mount = fs.realpathSync(APPDIR);
    if (!allowsExtracted && !path.basename(mount).startsWith(".mount_")) return undefined;
    const relativePath = path.relative(mount, fs.realpathSync(process.execPath));
    if (relativePath === "" || relativePath.startsWith("..") || path.isAbsolute(relativePath))
      return undefined;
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
 * Returns the AppImage to spawn for a relaunch, or undefined for other installations. `app.relaunch` cannot
 * be used, because the executable is inside a mount that disappears when this process exits. Throws if the
 * file is missing, untrusted or not executable.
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
