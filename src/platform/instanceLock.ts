import { existsSync, readdirSync, readFileSync, readlinkSync, rmSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { hostname } from "node:os";
import path from "node:path";
import { app } from "electron";
import { createLogger } from "../logging/logger.shared.ts";
import { isWritableFolder } from "./files/writableFolder.ts";

const logger = createLogger("app");

/** On macOS and Linux, the lock links to a file that only the running instance's computer has. */
const LOCK = process.platform === "win32" ? "lockfile" : "SingletonSocket";
/** Chromium's names for the parts of the lock on Linux. */
const LOCK_LINKS = ["SingletonLock", "SingletonCookie", LOCK];
/** On Windows the lock does not tell which computer holds it. */
const LOCK_HOLDER_FILE = "lockfile-computer";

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

/** Call once this process has the lock. */
export async function recordLockHolder(): Promise<void> {
  if (process.platform !== "win32") return;
  try {
    await writeFile(path.join(app.getPath("userData"), LOCK_HOLDER_FILE), hostname());
  } catch (error) {
    logger.warn("Could not record which computer uses the profile", error);
  }
}

export function isProfileLocked(profile: string): boolean {
  try {
    return isWritableFolder(profile) && readdirSync(profile).includes(LOCK);
  } catch {
    return false;
  }
}

/** True if another computer holds the lock, or if a crash on this one has left it there. */
export function isProfileLockedElsewhere(profile: string): boolean {
  if (process.platform !== "win32") {
    return !existsSync(path.join(profile, LOCK)) || isLockOfDeadProcess(profile);
  }
  try {
    return readFileSync(path.join(profile, LOCK_HOLDER_FILE), "utf8") !== hostname();
  } catch {
    return false;
  }
}

/**
 * True on Linux if the lock names another computer and a process that does not run on this one. A crash leaves the
 * lock's socket in place until the next boot.
 */
function isLockOfDeadProcess(profile: string): boolean {
  if (process.platform !== "linux") return false;
  try {
    const [, name, id] = /^(.*)-(\d+)$/.exec(readlinkSync(path.join(profile, "SingletonLock")))!;
    return name !== hostname() && !existsSync(`/proc/${id}`);
  } catch {
    return false;
  }
}

export function removeInstanceLock(profile: string): void {
  for (const link of LOCK_LINKS) rmSync(path.join(profile, link), { force: true });
}
