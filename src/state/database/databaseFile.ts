/*
 * Locates the state database in Electron's user data folder and prepares that folder and the file
 * modes. The size helpers let callers judge a file before SQLite opens it. A failed mode change is
 * at most logged, so it does not stop an open.
 */
import fs from "node:fs";
import { join } from "node:path";
import { app } from "electron";
import { getErrorCode } from "../../lang/values.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("app/persistence");

const USER_ONLY_DIR_MODE = 0o700;
export const SQLITE_HEADER_BYTES = 100;

export function getDatabasePath(): string {
  return join(app.getPath("userData"), "state.db");
}

/** Returns undefined if the file does not exist. */
export function getFileSize(path: string): number | undefined {
  return fs.statSync(path, { throwIfNoEntry: false })?.size;
}

/** False if the file does not exist or is shorter than SQLite's header. */
export function hasSqliteHeader(path: string): boolean {
  // Only the length counts, not the content: 99 bytes fail and 100 pass.
  return (getFileSize(path) ?? 0) >= SQLITE_HEADER_BYTES;
}

export function prepareStateDirectory(): void {
  const directory = app.getPath("userData");
  fs.mkdirSync(directory, { recursive: true, mode: USER_ONLY_DIR_MODE });
  // `mkdirSync` leaves the mode of an existing directory alone, so it is set again here.
  chmodBestEffort(directory, USER_ONLY_DIR_MODE, "state directory");
}

export function chmodBestEffort(path: string, mode: number, label: string): void {
  if (process.platform === "win32") return;
  try {
    fs.chmodSync(path, mode);
  } catch (error) {
    // The -wal and -shm files need not exist, so a missing file is not worth a warning.
    if (getErrorCode(error) !== "ENOENT") logger.warn(`Failed to secure ${label} file mode:`, error);
  }
}
