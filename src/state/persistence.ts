import { haveSameItems } from "../lang/records.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { retireOAuthCheckpointsForLogout } from "./credentials/signInRows.ts";
import { hasPlaintextCredentials } from "./credentials/signInSealing.ts";
import {
  isSqliteCorruptionError,
  openDatabase,
  recreateDatabaseCorruptedOnRead,
  requirePersistedStateRepair,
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

/** The values that the state row is known to hold; a failed write makes it unknown. */
let lastPersisted: readonly string[] | undefined;

/**
 * The saved values; none at the first start, and none when they were unreadable, which are then kept in
 * quarantine. Throws when they may be sound and cannot be read now: nothing must be written over them.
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

/** An ordinary save. True when the row holds the values afterwards; false after a failure, already logged. */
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

/** On the disk, and read back, when this returns. */
export function persistValuesDurably(values: StateValues): void {
  try {
    writeInPlaceOfPendingSave(values);
    lastPersisted = toJsonPieces(values);
  } catch (error) {
    logger.error("Failed to durably persist Zorbel auth:", error);
    throw error;
  }
}

/** Writes anew what was damaged or held credentials, and scrubs the database of what it replaces. */
export function persistValuesAndSanitizeStorage(values: StateValues): void {
  try {
    writeInPlaceOfPendingSave(values, { isScrubNeeded: true });
    lastPersisted = toJsonPieces(values);
    resumeStorageSanitization(openDatabase(), values);
  } catch (error) {
    logger.error("Failed to sanitize repaired persisted app settings:", error);
  }
}

/** Signing out of everything: the accounts, sign-ins in progress, and every trace of both on the disk. */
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

/** A durable write supersedes the save that is still to come; when it fails, that save is due again. */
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
 * Saves when the changes pause, or two seconds after the first of them. Only the newest values count:
 * `onSettled` is not called for values that were replaced, flushed or overtaken by a durable write.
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
  process.once("exit", flushPendingStatePersistence);
}

function savePending(): void {
  const save = takePendingSave();
  if (!save) return;
  const isSaved = persistValues(save.values);
  // Without a timer: the next change replaces it, and when there is none, the end of the run tries once more.
  if (!isSaved) pendingSave = save;
  save.onSettled(isSaved);
}

export function flushPendingStatePersistence(): void {
  const save = takePendingSave();
  if (save) persistValues(save.values);
}

function takePendingSave(): PendingSave | undefined {
  const save = pendingSave;
  clearTimeout(pendingSaveTimer);
  pendingSave = undefined;
  burstStartedAt = undefined;
  return save;
}
