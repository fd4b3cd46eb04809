import type { DatabaseSync } from "node:sqlite";
import { createLogger } from "../../logging/logger.shared.ts";
import {
  CREDENTIAL_ROWS,
  type CredentialRow,
  isCredentialProtectionAvailable,
  protectedRowKey,
  unresolvedCredentialRows,
  writeSecretRow,
} from "../credentials/protectedValues.ts";
import {
  getPalvixPreferences,
  hasPlaintextCredentials,
  isBoundedPalvix,
  restoreProtectedPalvix,
  type SealedSignIns,
  serializePalvix,
} from "../credentials/signInSealing.ts";
import {
  assertStateWritesAllowed,
  checkpointWal,
  isPersistedStateRepairRequired,
  requirePersistedStateRepair,
  sanitizeDatabaseStorage,
} from "./database.ts";
import {
  deleteRawRow,
  getRawRow,
  hasRawRow,
  runDurableTransaction,
  runInTransaction,
  writeRawRow,
} from "./rows.ts";
import {
  MAX_PERSISTED_STATE_BYTES,
  readStateEnvelope,
  STATE_KEY,
  type StateEnvelope,
  serializeStateEnvelope,
} from "./stateEnvelope.ts";
import type { StateValues } from "./stateJson.ts";

const logger = createLogger("app/persistence");

const LEGACY_CREDENTIAL_KEYS = ["palvix-oauth-pending-v1", "palvix-session-revocations-v1"];

/** True while free database pages may contain deleted credentials. Saved as `needsStorageSanitization`. */
let storageSanitizationPending = false;
/** The encrypted account slice currently in the state row. */
let storedSignIns: SealedSignIns | undefined;
/** The raw row read at start-up. Cleared by the first write. */
let hydratedRawState: string | undefined;
let policyLockedStoredValues: ReadonlyMap<string, unknown> = new Map();

/**
 * Sets the values to save for policy-locked settings: the user's own value, or undefined if there is none.
 */
export function setPolicyLockedStoredValues(storedValues: ReadonlyMap<string, unknown>): void {
  policyLockedStoredValues = storedValues;
}

/** True if the state row holds accounts that could not be decrypted on this launch. */
export function hasUnreadableSignIns(): boolean {
  return storedSignIns?.isUnreadable === true;
}

interface SerializedState {
  readonly raw: string;
  readonly signIns?: SealedSignIns;
}

function serializeState(
  liveValues: StateValues,
  needsStorageSanitization: boolean,
  keptSignIns: SealedSignIns | undefined,
): SerializedState {
  const { values, signIns } = serializePalvix(withUserValuesOfLockedSettings(liveValues), keptSignIns);
  const envelope = { values, protectedPalvix: signIns?.text, needsStorageSanitization };
  return { raw: serializeStateEnvelope(envelope), signIns };
}

function withUserValuesOfLockedSettings(liveValues: StateValues): StateValues {
  if (policyLockedStoredValues.size === 0) return liveValues;
  const values = { ...liveValues };
  for (const [key, storedValue] of policyLockedStoredValues) {
    if (storedValue === undefined) delete values[key];
    else values[key] = storedValue;
  }
  return values;
}

function writeSerializedState(db: DatabaseSync, { raw }: SerializedState): void {
  assertStateWritesAllowed();
  writeRawRow(db, STATE_KEY, raw, MAX_PERSISTED_STATE_BYTES);
}

function verifyStateRow(db: DatabaseSync, { raw }: SerializedState): void {
  const stored = getRawRow(db, STATE_KEY, MAX_PERSISTED_STATE_BYTES);
  if (stored.kind !== "ok" || stored.value !== raw) {
    throw new Error("Persisted Zorbel state did not round-trip exactly");
  }
}

/** Call only after the commit, because a rolled-back write leaves the stored sign-ins unchanged. */
function noteStateWritten({ signIns }: SerializedState): void {
  storedSignIns = signIns;
  hydratedRawState = undefined;
}

/** Writes the row with a single auto-committed statement. */
export function writeStateRow(db: DatabaseSync, values: StateValues): void {
  const state = serializeState(values, storageSanitizationPending, storedSignIns);
  writeSerializedState(db, state);
  noteStateWritten(state);
}

export interface DurableStateWrite {
  /** Marks the database for sanitization. Set when credentials or corrupt state are being replaced. */
  readonly isScrubNeeded?: boolean;
  /** Also drops stored sign-ins that cannot be decrypted. Set when signing out of all accounts. */
  readonly dropsStoredSignIns?: boolean;
  /** Runs in the same transaction as the state write. */
  readonly alongside?: () => void;
}

/** Writes the row, verifies it by reading it back, and syncs it to disk. */
export function writeStateRowDurably(
  db: DatabaseSync,
  values: StateValues,
  { isScrubNeeded = false, dropsStoredSignIns = false, alongside }: DurableStateWrite = {},
): void {
  const isMarked = isScrubNeeded || storageSanitizationPending;
  const state = serializeState(values, isMarked, dropsStoredSignIns ? undefined : storedSignIns);
  runDurableTransaction(db, () => {
    writeSerializedState(db, state);
    alongside?.();
    verifyStateRow(db, state);
  });
  noteStateWritten(state);
  storageSanitizationPending = isMarked;
}

/** True if the row has not been written since start-up and `values` serialize to the same text. */
export function isStateRowUpToDate(values: StateValues): boolean {
  return (
    hydratedRawState !== undefined &&
    serializeState(values, storageSanitizationPending, storedSignIns).raw === hydratedRawState
  );
}

/**
 * Erases deleted data from the database, then clears the `needsStorageSanitization` marker. After a failure
 * the marker stays, so the next start tries again.
 */
export function resumeStorageSanitization(db: DatabaseSync, values: StateValues): void {
  if (!sanitizeDatabaseStorage(db)) return;
  try {
    const state = serializeState(values, false, storedSignIns);
    runInTransaction(db, () => {
      writeSerializedState(db, state);
      verifyStateRow(db, state);
    });
    noteStateWritten(state);
    storageSanitizationPending = false;
    checkpointWal(db);
  } catch (error) {
    logger.warn("Failed to finish state cleanup marker update:", error);
  }
}

export type StateRead =
  | { readonly kind: "missing" }
  | { readonly kind: "corrupt" }
  | { readonly kind: "ok"; readonly values: StateValues };

/** Reads the saved state at start-up, and migrates legacy formats and plaintext credentials. */
export function readStateRow(db: DatabaseSync): StateRead {
  const read = readStateEnvelope(db);
  if (read.kind === "missing") return read;
  if (read.kind === "corrupt") {
    logger.error(`Persisted state row ${read.reason}`, ...("error" in read ? [read.error] : []));
    return { kind: "corrupt" };
  }
  const { envelope } = read;
  const values = takeValues(envelope);
  // On Windows, encrypting the same value twice gives different ciphertexts, so the row would never match.
  const isAsWritten = process.platform !== "win32" && !envelope.isLegacy && !isPersistedStateRepairRequired();
  hydratedRawState = isAsWritten ? read.raw : undefined;
  storageSanitizationPending = envelope.needsStorageSanitization;

  migrateStoredState(db, envelope, values);
  if (storageSanitizationPending) resumeStorageSanitization(db, values);
  return { kind: "ok", values };
}

function takeValues(envelope: StateEnvelope): StateValues {
  if (envelope.isLegacy) {
    const { palvix: _, ...values } = envelope.values;
    const preferences = getPalvixPreferences(envelope.palvixPreferences);
    return preferences ? { ...values, palvix: preferences } : values;
  }
  const { values, signIns } = restoreProtectedPalvix(envelope.values, envelope.protectedPalvix);
  storedSignIns = signIns;
  const { palvix, ...others } = values;
  if (palvix === undefined || isBoundedPalvix(palvix)) return values;
  requirePersistedStateRepair();
  return others;
}

/**
 * Rewrites a legacy state row and encrypts any plaintext account slice or credential rows, in one
 * transaction.
 */
function migrateStoredState(db: DatabaseSync, envelope: StateEnvelope, values: StateValues): void {
  const { isLegacy, protectedPalvix } = envelope;
  const canSeal = isCredentialProtectionAvailable();
  const plaintextRows = canSeal ? CREDENTIAL_ROWS.filter((row) => hasOnlyPlaintextRow(db, row)) : [];
  const isSlicePlaintext = canSeal && protectedPalvix === undefined && hasPlaintextCredentials(values.palvix);
  if (!isLegacy && !isSlicePlaintext && plaintextRows.length === 0) return;

  writeStateRowDurably(db, values, {
    isScrubNeeded: true,
    alongside: () => {
      if (isLegacy) for (const key of LEGACY_CREDENTIAL_KEYS) deleteRawRow(db, key);
      for (const row of plaintextRows) {
        const stored = getRawRow(db, row.key, row.maxBytes);
        if (stored.kind === "ok") writeSecretRow(db, row, stored.value);
      }
    },
  });
}

/** True for a plaintext row that can be encrypted. Oversized and unresolved rows are left as they are. */
function hasOnlyPlaintextRow(db: DatabaseSync, row: CredentialRow): boolean {
  return (
    !unresolvedCredentialRows.has(row.key) &&
    !hasRawRow(db, protectedRowKey(row.key)) &&
    getRawRow(db, row.key, row.maxBytes).kind === "ok"
  );
}
