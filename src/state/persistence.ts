import type { DatabaseSync } from "node:sqlite";
import { haveSameItems } from "../lang/records.shared.ts";
import { flushMainLogFile } from "../logging/logFile.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { retireOAuthCheckpointsForLogout } from "./credentials/signInRows.ts";
import { hasPlaintextCredentials } from "./credentials/signInSealing.ts";
import {
  isSqliteCorruptionError,
  openDatabase,
  recreateDatabaseCorruptedOnRead,
  requirePersistedStateRepair,
  settleWal,
} from "./database/database.ts";
import { copyDatabaseToQuarantine } from "./database/quarantine.ts";
import { type StateValues, toJsonPieces } from "./database/stateJson.ts";
import {
  type DurableStateWrite,
  isStateRowUpToDate,
  readStateRow,
  resumeStorageSanitization,
  writeStateRow,
  writeStateRowDurably,
} from "./database/stateRow.ts";

const logger = createLogger("app/persistence");

/** JSON fragments of the values known to be in the state row. Reset to undefined by a failed write. */
let lastPersistedSerialized: readonly string[] | undefined;

/**
 * Returns the saved values, or an empty object on first start or if they were corrupt and have been
 * quarantined. Throws if they may be intact but cannot be read right now; they must not be overwritten then.
 */
export function getPersistedValues(): StateValues {
  const db = openDatabase();
  try {
    return readPersistedValues(db);
  } catch (error) {
    if (!isSqliteCorruptionError(error)) throw error;
    return readPersistedValues(recreateDatabaseCorruptedOnRead(error));
  }
}

function readPersistedValues(db: DatabaseSync): StateValues {
  const read = readStateRow(db);
  if (read.kind === "ok") return read.values;
  if (read.kind === "missing") {
    writeStateRow(db, {});
    return {};
  }
  const quarantinedPath = copyDatabaseToQuarantine(db);
  logger.error("Kept a copy of the saved state that could not be understood", { quarantinedPath });
  requirePersistedStateRepair();
  return {};
}

/**
 * Saves without syncing to disk, and skips the write if nothing changed. Logs and returns false on failure.
 */
export function persistValues(values: StateValues): boolean {
  try {
    const pieces = toJsonPieces(values);
    const isUpToDate = lastPersistedSerialized
      ? haveSameItems(pieces, lastPersistedSerialized)
      : isStateRowUpToDate(values);
    if (!isUpToDate) writeStateRow(openDatabase(), values);
    lastPersistedSerialized = pieces;
    return true;
  } catch (error) {
    lastPersistedSerialized = undefined;
    logger.error("Failed to persist app settings:", error);
    return false;
  }
}

/** Saves, verifies and syncs the values to disk before returning. Throws on failure. */
export function persistValuesDurably(
  values: StateValues,
  options?: Pick<DurableStateWrite, "alongside">,
): void {
  try {
    writeInPlaceOfPendingSave(values, options);
    lastPersistedSerialized = toJsonPieces(values);
  } catch (error) {
    logger.error("Failed to durably persist Zorbel auth:", error);
    throw error;
  }
}

/** Overwrites state that was corrupt or contained credentials, then erases the old data from the database. */
export function persistValuesAndSanitizeStorage(values: StateValues): void {
  try {
    writeInPlaceOfPendingSave(values, { isScrubNeeded: true });
    lastPersistedSerialized = toJsonPieces(values);
    resumeStorageSanitization(openDatabase(), values);
  } catch (error) {
    logger.error("Failed to sanitize repaired persisted app settings:", error);
  }
}

/** Saves a sign-out of all accounts: drops stored sign-ins, retires pending ones and erases the old data. */
export function invalidatePersistedPalvixCredentials(values: StateValues): void {
  if (hasPlaintextCredentials(values.palvix)) {
    throw new Error("Zorbel refused to persist sign-in authority on logout");
  }
  const db = openDatabase();
  writeInPlaceOfPendingSave(values, {
    isScrubNeeded: true,
    dropsStoredSignIns: true,
    alongside: () => retireOAuthCheckpointsForLogout(db),
  });
  resumeStorageSanitization(db, values);
}

/** Writes durably and cancels the pending debounced save. Reschedules that save if the write fails. */
function writeInPlaceOfPendingSave(values: StateValues, options?: DurableStateWrite): void {
  const db = openDatabase();
  const superseded = takePendingStatePersistence();
  lastPersistedSerialized = undefined;
  try {
    writeStateRowDurably(db, values, options);
  } catch (error) {
    if (superseded && !pendingStatePersistence) persistValuesSoon(superseded.values, superseded.onSettled);
    throw error;
  }
}

const STATE_PERSIST_DEBOUNCE_MS = 400;
const STATE_PERSIST_MAX_WAIT_MS = 2000;

interface PendingSave {
  readonly values: StateValues;
  readonly onSettled: (isSaved: boolean) => void;
}

let pendingStatePersistence: PendingSave | undefined;
let pendingStatePersistenceTimer: NodeJS.Timeout | undefined;
let pendingStatePersistenceSince: number | undefined;
let isExitFlushRegistered = false;

/**
 * Debounced save, delayed by at most two seconds. Only the latest values are written: `onSettled` is not
 * called for values that were replaced, flushed or superseded by a durable write.
 */
export function persistValuesSoon(values: StateValues, onSettled: (isSaved: boolean) => void): void {
  pendingStatePersistence = { values, onSettled };
  clearTimeout(pendingStatePersistenceTimer);
  const now = performance.now();
  pendingStatePersistenceSince ??= now;
  const remaining = pendingStatePersistenceSince + STATE_PERSIST_MAX_WAIT_MS - now;
  pendingStatePersistenceTimer = setTimeout(
    settlePendingStatePersistence,
    Math.max(0, Math.min(STATE_PERSIST_DEBOUNCE_MS, remaining)),
  );
  pendingStatePersistenceTimer.unref();
  if (isExitFlushRegistered) return;
  isExitFlushRegistered = true;
  process.once("exit", () => {
    flushPendingStatePersistence();
    // The log's own flush at exit is already over.
    flushMainLogFile();
  });
}

function settlePendingStatePersistence(): void {
  const save = takePendingStatePersistence();
  if (!save) return;
  const isSaved = persistValues(save.values);
  // Keep a failed save pending, with no timer. The next change replaces it, or the flush at exit retries it.
  if (!isSaved) pendingStatePersistence = save;
  save.onSettled(isSaved);
}

/** The last write before the process exits. */
export function flushPendingStatePersistence(): void {
  const save = takePendingStatePersistence();
  if (save) persistValues(save.values);
  settleWal();
}

function takePendingStatePersistence(): PendingSave | undefined {
  const save = pendingStatePersistence;
  clearTimeout(pendingStatePersistenceTimer);
  pendingStatePersistence = undefined;
  pendingStatePersistenceSince = undefined;
  return save;
}
