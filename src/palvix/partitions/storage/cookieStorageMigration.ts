import fs from "node:fs";
import path from "node:path";
import { getErrorCode } from "../../../lang/values.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import {
  fsyncParentDirectorySync,
  removeDurably,
  writeNewFile,
} from "../../../platform/files/durableFiles.ts";
import { PARTITIONS_DIRECTORY_NAME } from "./partitionDirectories.ts";

const logger = createLogger("app/cookieStorageMigration");

/** Exists once the cookie databases of earlier builds have been deleted. */
export const COOKIE_RESET_MARKER = "zorbel-local-cookies-v2";
/** Windows only. Exists while plaintext cookies await re-encryption, and holds the number of attempts. */
export const COOKIE_REENCRYPTION_PENDING_MARKER = "zorbel-cookies-reencrypt-pending";

const COOKIE_DATABASE_FILES = ["Cookies", "Cookies-wal", "Cookies-shm", "Cookies-journal"];

export class CookieStorageMigrationError extends Error {
  override readonly name = "CookieStorageMigrationError";
}

/**
 * Retires the cookies that earlier builds stored in another form: deletes them once, or on Windows requests
 * their re-encryption. Must run before Electron is ready, while no cookie database is open.
 */
export function migrateCookieStorage(sessionDataPath: string): void {
  try {
    fs.mkdirSync(sessionDataPath, { recursive: true, mode: 0o700 });
    const root = fs.realpathSync(sessionDataPath);
    const marker = path.join(root, COOKIE_RESET_MARKER);
    const hasMarker = fs.existsSync(marker);
    if (process.platform === "win32") {
      if (!hasMarker) return;
      createMarker(path.join(root, COOKIE_REENCRYPTION_PENDING_MARKER));
      removeMarker(marker);
    } else if (!hasMarker) {
      // `resolve` drops a trailing slash, with which `lstat` would follow the link.
      if (!isRealDirectory(path.resolve(sessionDataPath))) {
        throw new CookieStorageMigrationError("Zorbel session storage must be a regular directory");
      }
      listCookieDirectories(root).forEach(deleteCookieDatabase);
      createMarker(marker);
    }
  } catch (error) {
    if (error instanceof CookieStorageMigrationError) throw error;
    throw new CookieStorageMigrationError("Could not prepare cookie storage", { cause: error });
  }
}

/** False for a symbolic link, which could lead into another application's profile. */
function isRealDirectory(directory: string): boolean {
  return fs.lstatSync(directory, { throwIfNoEntry: false })?.isDirectory() ?? false;
}

function listCookieDirectories(root: string): string[] {
  const partitions = path.join(root, PARTITIONS_DIRECTORY_NAME);
  const names = isRealDirectory(partitions) ? fs.readdirSync(partitions) : [];
  const profiles = [root, ...names.map((name) => path.join(partitions, name)).filter(isRealDirectory)];
  return [...profiles, ...profiles.map((profile) => path.join(profile, "Network")).filter(isRealDirectory)];
}

function deleteCookieDatabase(directory: string): void {
  for (const name of COOKIE_DATABASE_FILES) {
    try {
      fs.unlinkSync(path.join(directory, name));
    } catch (error) {
      const code = getErrorCode(error);
      if (code !== "ENOENT") logger.warn("Could not reset a legacy cookie database", { code });
    }
  }
  try {
    fsyncParentDirectorySync(path.join(directory, "Cookies"));
  } catch (error) {
    logger.warn("Could not flush a cookie directory after reset", { code: getErrorCode(error) });
  }
}

function createMarker(marker: string): void {
  if (fs.existsSync(marker)) return;
  try {
    writeNewFile(marker, "");
    fsyncParentDirectorySync(marker);
  } catch (cause) {
    throw new CookieStorageMigrationError("Could not durably record the cookie storage migration", { cause });
  }
}

export function removeMarker(marker: string): void {
  try {
    removeDurably(marker);
  } catch (error) {
    logger.warn("Could not remove the cookie reset marker", { code: getErrorCode(error) });
  }
}
