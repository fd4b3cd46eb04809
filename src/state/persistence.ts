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
let lastPersisted: readonly string[] | undefined;

/**
 * Returns the saved values, or an empty object on first start or if they were corrupt and have been
 * quarantined. Throws if they may be intact but cannot be read right now; they must not be overwritten then.
 */
export function getPersistedValues(): StateValues {
  const db = openDatabase();
  try {
    const read = readStateRow(db);
    if (read.kind === "ok") return read.values;
    if (read.kind === "missing") {
      writeStateRow(db, {});
      return {};
    }
    const quarantinedPath = copyDatabaseToQuarantine(db);
    logger.error("Kept a copy of the saved state that could not be understood", { quarantinedPath });
  } catch (error) {
    if (!isSqliteCorruptionError(error)) throw error;
    recreateDatabaseCorruptedOnRead(error);
  }
  requirePersistedStateRepair();
  return {};
}

/**
 * Saves without syncing to disk, and skips the write if nothing changed. Logs and returns false on failure.
 */
export function persistValues(values: StateValues): boolean {
  try {
    const pieces = toJsonPieces(values);
    const isUpToDate = lastPersisted ? haveSameItems(pieces, lastPersisted) : isStateRowUpToDate(values);
    if (!isUpToDate) writeStateRow(openDatabase(), values);
    lastPersisted = pieces;
    return true;
  } catch (error) {
    lastPersisted = undefined;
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
    lastPersisted = toJsonPieces(values);
  } catch (error) {
    logger.error("Failed to durably persist Zorbel auth:", error);
    throw error;
  }
}

/** Overwrites state that was corrupt or contained credentials, then erases the old data from the database. */
export function persistValuesAndSanitizeStorage(values: StateValues): void {
  try {
    writeInPlaceOfPendingSave(values, { isScrubNeeded: true });
    lastPersisted = toJsonPieces(values);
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
  const superseded = takePendingSave();
  lastPersisted = undefined;
  try {
    writeStateRowDurably(db, values, options);
  } catch (error) {
    if (superseded && !pendingSave) persistValuesSoon(superseded.values, superseded.onSettled);
    throw error;
  }
}

const STATE_PERSIST_DEBOUNCE_MS = 400;
const STATE_PERSIST_MAX_WAIT_MS = 2000;

interface PendingSave {
  readonly values: StateValues;
  readonly onSettled: (isSaved: boolean) => void;
}

let pendingSave: PendingSave | undefined;
let pendingSaveTimer: NodeJS.Timeout | undefined;
let burstStartedAt: number | undefined;
let isExitFlushRegistered = false;

/**
 * Debounced save, delayed by at most two seconds. Only the latest values are written: `onSettled` is not
 * called for values that were replaced, flushed or superseded by a durable write.
 */
export function persistValuesSoon(values: StateValues, onSettled: (isSaved: boolean) => void): void {
  pendingSave = { values, onSettled };
  clearTimeout(pendingSaveTimer);
  const now = performance.now();
  burstStartedAt ??= now;
  const remaining = burstStartedAt + STATE_PERSIST_MAX_WAIT_MS - now;
  pendingSaveTimer = setTimeout(savePending, Math.max(0, Math.min(STATE_PERSIST_DEBOUNCE_MS, remaining)));
  pendingSaveTimer.unref();
  if (isExitFlushRegistered) return;
  isExitFlushRegistered = true;
  process.once("exit", () => {
    flushPendingStatePersistence();
    // The log's own flush at exit is already over.
    flushMainLogFile();
  });
}

function savePending(): void {
  const save = takePendingSave();
  if (!save) return;
  const isSaved = persistValues(save.values);
  // Keep a failed save pending, with no timer. The next change replaces it, or the flush at exit retries it.
  if (!isSaved) pendingSave = save;
  save.onSettled(isSaved);
}

/** The last write before the process exits. */
export function flushPendingStatePersistence(): void {
  const save = takePendingSave();
  if (save) persistValues(save.values);
  settleWal();
}

function takePendingSave(): PendingSave | undefined {
  const save = pendingSave;
  clearTimeout(pendingSaveTimer);
  pendingSave = undefined;
  burstStartedAt = undefined;
  return save;
}
