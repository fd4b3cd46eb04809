import fs from "node:fs";
import { DatabaseSync } from "node:sqlite";
import { createLogger } from "../../logging/logger.shared.ts";
import { USER_ONLY_FILE_MODE } from "../../platform/files/fileModes.ts";
import { prepareCredentialRows } from "../credentials/credentialReconciliation.ts";
import {
  chmodBestEffort,
  getDatabasePath,
  getFileSize,
  hasSqliteHeader,
  prepareStateDirectory,
  SQLITE_HEADER_BYTES,
} from "./databaseFile.ts";
import { CREATE_TABLE, finishInterruptedRepair, replaceDamagedDatabase } from "./repair.ts";

const logger = createLogger("app/persistence");

const BUSY_TIMEOUT_MS = 5000;
const SQLITE_ERROR = 1;
const SQLITE_BUSY = 5;
const SQLITE_READONLY = 8;
const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;
const SQLITE_IOERR_SHORT_READ = 522;

/** With some damaged headers, SQLite reports an unsupported format or a read-only file. */
const CORRUPTION_CODES = new Set([SQLITE_ERROR, SQLITE_READONLY, SQLITE_CORRUPT, SQLITE_NOTADB]);

let dbHandle: DatabaseSync | undefined;
/** Waiting for a lock blocks the main thread, so after one fruitless wait further opens fail at once. */
let didTimeOutOnLock = false;
let stateWritesBlockedUntilRestart = false;
let persistedStateRepairRequired = false;

/**
 * Makes all further writes of the state row throw, so that state that failed to load is not overwritten. The
 * credential rows stay writable.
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

/** Records that the saved state could not be fully loaded, so that start-up rewrites it. */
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

/** Returns the shared connection, opening it on first use. It stays open until the process exits. */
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
  if (finishInterruptedRepair(dbPath)) {
    logger.warn("Finished an interrupted repair of the state database");
    requirePersistedStateRepair();
  }
  if (!hasSqliteHeader(dbPath) && getFileSize(`${dbPath}-wal`)) {
    // SQLite would delete the WAL of this file. If the file is longer, SQLite restores it from the WAL.
    fs.appendFileSync(dbPath, Buffer.alloc(SQLITE_HEADER_BYTES), { mode: USER_ONLY_FILE_MODE });
  }
  try {
    return createDatabase(dbPath);
  } catch (error) {
    if (!isSqliteCorruptionError(error) || !getFileSize(dbPath)) throw error;
    const replaced = replaceDamagedDatabase(dbPath);
    logger.error("Quarantined unreadable state database and recreated it", { ...replaced, error });
    requirePersistedStateRepair();
    return createDatabase(dbPath);
  }
}

function createDatabase(dbPath: string): DatabaseSync {
  const db = new DatabaseSync(dbPath, {
    allowExtension: false,
    enableForeignKeyConstraints: true,
    timeout: didTimeOutOnLock ? 0 : BUSY_TIMEOUT_MS,
  });
  try {
    db.exec("PRAGMA journal_mode = WAL");
    db.exec("PRAGMA synchronous = NORMAL");
    db.exec("PRAGMA secure_delete = ON");
    db.exec(CREATE_TABLE);
    assertIntact(db);
    prepareCredentialRows(db);
    db.exec(`PRAGMA busy_timeout = ${BUSY_TIMEOUT_MS}`);
    return db;
  } catch (error) {
    didTimeOutOnLock ||= toPrimaryCode(getSqliteResultCode(error)) === SQLITE_BUSY;
    closeQuietly(db);
    throw error;
  }
}

/** Throws if the file is damaged, even if SQLite can still read it: writing could then fail for ever. */
function assertIntact(db: DatabaseSync): void {
  db.exec("DELETE FROM kv WHERE false");
  const [finding] = Object.values(db.prepare("PRAGMA integrity_check(1)").get()!);
  // SQLite reads the missing end of a file as zeros, which no saved value contains.
  const cutRow = db.prepare("SELECT key FROM kv WHERE instr(CAST(value AS BLOB), x'00') LIMIT 1").get();
  if (finding === "ok" && !cutRow) return;
  throw Object.assign(new Error(`Damaged: ${cutRow?.key ?? finding}`), { errcode: SQLITE_CORRUPT });
}

function closeQuietly(db: DatabaseSync): void {
  try {
    db.close();
  } catch {
    // Ignored: the caller is already handling the original error.
  }
}

/** For corruption that is detected on read instead of on open. */
export function recreateDatabaseCorruptedOnRead(error: unknown): DatabaseSync {
  if (dbHandle) closeQuietly(dbHandle);
  dbHandle = undefined;
  const replaced = replaceDamagedDatabase(getDatabasePath());
  logger.error("Quarantined a state database that failed on read", { ...replaced, error });
  requirePersistedStateRepair();
  return openDatabase();
}

export function isSqliteCorruptionError(error: unknown): boolean {
  const code = getSqliteResultCode(error);
  return code === SQLITE_IOERR_SHORT_READ || CORRUPTION_CODES.has(toPrimaryCode(code));
}

/** Returns the extended result code, or 0 for any other error. */
function getSqliteResultCode(error: unknown): number {
  return error instanceof Error && "errcode" in error ? Number(error.errcode) : 0;
}

function toPrimaryCode(extendedCode: number): number {
  return extendedCode & 0xff;
}

/**
 * Erases deleted and overwritten data from the database file and its WAL. On failure, logs a warning and
 * returns false, and the cleanup is retried at the next start.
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

/** Checkpoints and truncates the WAL. Returns false if another connection is still using it. */
export function checkpointWal(db: DatabaseSync): boolean {
  const rows = db.prepare("PRAGMA wal_checkpoint(TRUNCATE)").all() as { busy: number }[];
  return !rows.some(({ busy }) => busy > 0);
}

/**
 * Moves all commits into the database file and empties the WAL. SQLite silently ignores a WAL from its first
 * damaged frame on, so a commit that is only there can be undone by one wrong bit. The WAL also keeps every
 * earlier version of a row. Does nothing if the database was never opened, and only logs a failure. Does not wait
 * for other programs that read the file, such as a backup.
 */
export function settleWal(): void {
  if (!dbHandle?.isOpen) return;
  try {
    dbHandle.exec("PRAGMA busy_timeout = 0");
    if (!checkpointWal(dbHandle)) throw new Error("SQLite WAL checkpoint is busy");
  } catch (error) {
    logger.warn("Could not checkpoint the state database:", error);
  } finally {
    dbHandle.exec(`PRAGMA busy_timeout = ${BUSY_TIMEOUT_MS}`);
  }
}
