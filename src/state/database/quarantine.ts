import fs from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { MS_PER_DAY } from "../../lang/time.shared.ts";
import { getErrorCode } from "../../lang/values.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { fsyncFileSync } from "../../platform/files/durableFiles.ts";
import { USER_ONLY_FILE_MODE } from "../../platform/files/fileModes.ts";
import { renameSyncWithRetry } from "../../platform/files/renameWithRetry.ts";
import { chmodBestEffort, getDatabasePath } from "./databaseFile.ts";

const logger = createLogger("app/persistence");

/** Minimum time that quarantined files are kept next to the database. */
const STATE_QUARANTINE_MAX_AGE_MS = 30 * MS_PER_DAY;

const QUARANTINED_NAME = /^state\.db\.corrupt-(\d+)(?:-\d+)?(?:-wal|-shm)?$/;

/** Renames a corrupt database and its -wal and -shm files. Returns the new path. */
export function quarantineCorruptDatabase(dbPath: string): string {
  const quarantinedPath = findFreeQuarantinePath(dbPath);
  renameSyncWithRetry(dbPath, quarantinedPath);
  for (const sidecar of ["-wal", "-shm"]) {
    try {
      renameSyncWithRetry(dbPath + sidecar, quarantinedPath + sidecar);
    } catch (error) {
      if (getErrorCode(error) !== "ENOENT") {
        logger.warn(`Failed to quarantine state.db${sidecar}:`, error);
      }
    }
  }
  chmodBestEffort(quarantinedPath, USER_ONLY_FILE_MODE, "corrupt state.db");
  return quarantinedPath;
}

/**
 * Backs up an intact database whose state row cannot be parsed, so that the row can be overwritten. If this
 * throws, there is no backup.
 */
export function copyDatabaseToQuarantine(db: DatabaseSync): string {
  const copyPath = findFreeQuarantinePath(getDatabasePath());
  // `VACUUM INTO` accepts an empty target file. Create it first so that other users can never read the copy.
  fs.closeSync(fs.openSync(copyPath, "wx", USER_ONLY_FILE_MODE));
  try {
    db.prepare("VACUUM INTO ?").run(copyPath);
    fsyncFileSync(copyPath);
  } catch (error) {
    fs.rmSync(copyPath, { force: true });
    throw error;
  }
  return copyPath;
}

function findFreeQuarantinePath(dbPath: string): string {
  const base = `${dbPath}.corrupt-${Date.now()}`;
  let path = base;
  for (let suffix = 1; fs.existsSync(path); suffix += 1) path = `${base}-${suffix}`;
  return path;
}

/**
 * True if quarantined state may exist, in which case its workspaces' partitions must not be cleaned up. Also
 * deletes expired quarantine files.
 */
export async function hasUnresolvedStateQuarantine(): Promise<boolean> {
  const directory = dirname(getDatabasePath());
  let names: string[];
  try {
    names = await readdir(directory);
  } catch (error) {
    logger.warn("Could not rule out quarantined saved state; deferring partition cleanup", error);
    return true;
  }
  let isUnresolved = false;
  for (const name of names) {
    const quarantinedAt = QUARANTINED_NAME.exec(name)?.[1];
    if (quarantinedAt === undefined) continue;
    if (Date.now() - Number(quarantinedAt) <= STATE_QUARANTINE_MAX_AGE_MS) isUnresolved = true;
    else await deleteOldQuarantine(join(directory, name));
  }
  return isUnresolved;
}

async function deleteOldQuarantine(path: string): Promise<void> {
  try {
    await rm(path, { force: true });
  } catch (error) {
    logger.warn("Could not delete an old state quarantine file", { name: basename(path), error });
  }
}
