import fs from "node:fs";
import { DatabaseSync } from "node:sqlite";
import { createLogger } from "../../logging/logger.shared.ts";
import { USER_ONLY_FILE_MODE } from "../../platform/files/fileModes.ts";
import { prepareCredentialRows } from "../credentials/credentialReconciliation.ts";
import { chmodBestEffort, getDatabasePath, prepareStateDirectory } from "./databaseFile.ts";
import { quarantineCorruptDatabase } from "./quarantine.ts";

const logger = createLogger("app/persistence");

const BUSY_TIMEOUT_MS = 5000;
const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;

let dbHandle: DatabaseSync | undefined;
let stateWritesBlockedUntilRestart = false;
let persistedStateRepairRequired = false;

/**
 * What could not be loaded must not be overwritten: refuses every later write of the saved state in this
 * run. The credential rows stay writable.
 */
export function blockStateWritesUntilRestart(): void {
  stateWritesBlockedUntilRestart = true;
}

export function assertStateWritesAllowed(): void {
  if (!stateWritesBlockedUntilRestart) return;
  throw new Error(
    "Zorbel could not load saved data. Restart Zorbel before saving account or settings changes.",
  );
}

/** What was saved could not be taken over whole: start-up writes it anew. */
export function requirePersistedStateRepair(): void {
  persistedStateRepairRequired = true;
}

export function isPersistedStateRepairRequired(): boolean {
  return persistedStateRepairRequired;
}

export function consumePersistedStateRepairRequired(): boolean {
  const wasRequired = persistedStateRepairRequired;
  persistedStateRepairRequired = false;
  return wasRequired;
}

/** The one connection of this run, open until the process ends. */
export function openDatabase(): DatabaseSync {
  if (dbHandle) return dbHandle;
  prepareStateDirectory();
  const dbPath = getDatabasePath();
  const db = createOrReplaceDatabase(dbPath);
  for (const suffix of ["", "-wal", "-shm"]) {
    chmodBestEffort(dbPath + suffix, USER_ONLY_FILE_MODE, `state.db${suffix}`);
  }
  dbHandle = db;
  return db;
}

function createOrReplaceDatabase(dbPath: string): DatabaseSync {
  try {
    return createDatabase(dbPath);
  } catch (error) {
    const size = fs.statSync(dbPath, { throwIfNoEntry: false })?.size ?? 0;
    if (!isSqliteCorruptionError(error) || size === 0) throw error;
    const quarantinedPath = quarantineCorruptDatabase(dbPath);
    logger.error("Quarantined unreadable state database and recreated it", { quarantinedPath, error });
    const db = createDatabase(dbPath);
    requirePersistedStateRepair();
    return db;
  }
}

function createDatabase(dbPath: string): DatabaseSync {
  const db = new DatabaseSync(dbPath, {
    allowExtension: false,
    enableForeignKeyConstraints: true,
    timeout: BUSY_TIMEOUT_MS,
  });
  try {
    db.exec("PRAGMA journal_mode = WAL");
    db.exec("PRAGMA synchronous = NORMAL");
    db.exec("PRAGMA secure_delete = ON");
    db.exec("CREATE TABLE IF NOT EXISTS kv (key TEXT PRIMARY KEY NOT NULL, value TEXT NOT NULL)");
    prepareCredentialRows(db);
    return db;
  } catch (error) {
    closeQuietly(db);
    throw error;
  }
}

function closeQuietly(db: DatabaseSync): void {
  try {
    db.close();
  } catch {
    // The failure that led here is the one that matters.
  }
}

/** For corruption that shows only when the saved state is read: sets the file aside and starts a new one. */
export function recreateDatabaseCorruptedOnRead(error: unknown): DatabaseSync {
  if (dbHandle) closeQuietly(dbHandle);
  dbHandle = undefined;
  const quarantinedPath = quarantineCorruptDatabase(getDatabasePath());
  logger.error("Quarantined a state database that failed on read", { quarantinedPath, error });
  return openDatabase();
}

export function isSqliteCorruptionError(error: unknown): boolean {
  const errcode = error instanceof Error && "errcode" in error ? error.errcode : undefined;
  if (typeof errcode !== "number") return false;
  // The low byte is the primary result code; the rest says more about it.
  return [SQLITE_CORRUPT, SQLITE_NOTADB].includes(errcode & 0xff);
}

/**
 * Removes from the disk what the rows no longer hold: superseded pages of the file and of its log. False,
 * already logged, when that has to be tried again at the next start.
 */
export function sanitizeDatabaseStorage(db: DatabaseSync): boolean {
  try {
    if (!checkpointWal(db)) throw new Error("SQLite WAL checkpoint is busy");
    db.exec("VACUUM");
    if (!checkpointWal(db)) throw new Error("SQLite WAL checkpoint after VACUUM is busy");
    return true;
  } catch (error) {
    logger.warn("SQLite page cleanup will be retried:", error);
    return false;
  }
}

/** Moves the log into the file and empties it; false when another connection still uses it. */
export function checkpointWal(db: DatabaseSync): boolean {
  const rows = db.prepare("PRAGMA wal_checkpoint(TRUNCATE)").all() as { busy: number }[];
  return !rows.some(({ busy }) => busy > 0);
}
