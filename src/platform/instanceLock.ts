import { accessSync, constants } from "node:fs";
import { app } from "electron";

/**
 * Use this instead of `app.requestSingleInstanceLock`. On Linux, Electron keeps a part of the lock in the folder for
 * temporary files, where the system removes what has not been used for some days. The next start would then take the
 * running instance for a hung one, and kill it. The user's runtime folder lasts as long as the login.
 */
export function requestInstanceLock(): boolean {
  const folder = process.platform === "linux" ? process.env.XDG_RUNTIME_DIR : undefined;
  if (!folder || !isWritable(folder)) return app.requestSingleInstanceLock();
  const { TMPDIR } = process.env;
  process.env.TMPDIR = folder;
  try {
    return app.requestSingleInstanceLock();
  } finally {
    if (TMPDIR === undefined) delete process.env.TMPDIR;
    else process.env.TMPDIR = TMPDIR;
  }
}

function isWritable(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}
