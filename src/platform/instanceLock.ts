import { readdirSync } from "node:fs";
import { app } from "electron";
import { isWritableFolder } from "./files/writableFolder.ts";

const LOCK = process.platform === "win32" ? "lockfile" : "SingletonSocket";

/**
 * Use this instead of `app.requestSingleInstanceLock`. On Linux, Electron keeps a part of the lock in the folder for
 * temporary files, where the system removes what has not been used for some days. The next start would then take the
 * running instance for a hung one, and kill it. The user's runtime folder lasts as long as the login.
 */
export function requestInstanceLock(): boolean {
  const folder = process.platform === "linux" ? process.env.XDG_RUNTIME_DIR : undefined;
  if (!folder || !isWritableFolder(folder)) return app.requestSingleInstanceLock();
  const { TMPDIR } = process.env;
  process.env.TMPDIR = folder;
  try {
    return app.requestSingleInstanceLock();
  } finally {
    if (TMPDIR === undefined) delete process.env.TMPDIR;
    else process.env.TMPDIR = TMPDIR;
  }
}

export function isProfileLocked(): boolean {
  const profile = app.getPath("userData");
  try {
    return isWritableFolder(profile) && readdirSync(profile).includes(LOCK);
  } catch {
    return false;
  }
}
