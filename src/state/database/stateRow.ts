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
  type SealedSignIns,
  sealSignIns,
  unsealSignIns,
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

/** Freed pages of the database may still hold removed credentials; a marker in the row says so. */
let storageSanitizationPending = false;
/** The sealed account slice in the row. */
let storedSignIns: SealedSignIns | undefined;
/** The row as it was read at start-up, until it is first written. */
let hydratedRawState: string | undefined;
let policyLockedStoredValues: ReadonlyMap<string, unknown> = new Map();

/** For every setting that is locked in this run, what the user had chosen, or nothing. */
export function setPolicyLockedStoredValues(storedValues: ReadonlyMap<string, unknown>): void {
  policyLockedStoredValues = storedValues;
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
  const { values, signIns } = sealSignIns(withUserValuesOfLockedSettings(liveValues), keptSignIns);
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

/** Only once the row is committed: a write that is rolled back leaves the stored sign-ins as they were. */
function noteStateWritten({ signIns }: SerializedState): void {
  storedSignIns = signIns;
  hydratedRawState = undefined;
}

/** One statement that commits by itself. */
export function writeStateRow(db: DatabaseSync, values: StateValues): void {
  const state = serializeState(values, storageSanitizationPending, storedSignIns);
  writeSerializedState(db, state);
  noteStateWritten(state);
}

export interface DurableStateWrite {
  /** Credentials or a damaged state are being replaced: marks the database for a scrub. */
  readonly isScrubNeeded?: boolean;
  /** Signing out of everything also drops sign-ins that this launch cannot read. */
  readonly dropsStoredSignIns?: boolean;
  /** Commits or fails together with the state. */
  readonly alongside?: () => void;
}

/** On the disk, and read back, when this returns. */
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

/** True while the row is what was read at start-up, and these values would be written as the same text. */
export function isStateRowUpToDate(values: StateValues): boolean {
  return (
    hydratedRawState !== undefined &&
    serializeState(values, storageSanitizationPending, storedSignIns).raw === hydratedRawState
  );
}

/** Scrubs the database. What fails here is tried again at the next start, for as long as the marker stays. */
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

/** Reads the saved state at start-up, and moves what earlier versions left in another form or in clear. */
export function readStateRow(db: DatabaseSync): StateRead {
  const read = readStateEnvelope(db);
  if (read.kind === "missing") return read;
  if (read.kind === "corrupt") {
    logger.error(`Persisted state row ${read.reason}`, ...("error" in read ? [read.error] : []));
    return { kind: "corrupt" };
  }
  const { envelope } = read;
  const values = takeValues(envelope);
  // On Windows equal values never seal to equal texts, so there would be nothing to recognise.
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
  const { values, signIns } = unsealSignIns(envelope.values, envelope.protectedPalvix);
  storedSignIns = signIns;
  const { palvix, ...others } = values;
  if (palvix === undefined || isBoundedPalvix(palvix)) return values;
  requirePersistedStateRepair();
  return others;
}

/** One transaction seals whatever an earlier version left in clear, here and in the credential rows. */
function migrateStoredState(db: DatabaseSync, envelope: StateEnvelope, values: StateValues): void {
  const { isLegacy, protectedPalvix } = envelope;
  const canSeal = isCredentialProtectionAvailable();
  const clearRows = canSeal ? CREDENTIAL_ROWS.filter((row) => isLeftInClear(db, row)) : [];
  const isSliceInClear = canSeal && protectedPalvix === undefined && hasPlaintextCredentials(values.palvix);
  if (!isLegacy && !isSliceInClear && clearRows.length === 0) return;

  writeStateRowDurably(db, values, {
    isScrubNeeded: true,
    alongside: () => {
      if (isLegacy) for (const key of LEGACY_CREDENTIAL_KEYS) deleteRawRow(db, key);
      for (const row of clearRows) {
        const stored = getRawRow(db, row.key, row.maxBytes);
        if (stored.kind === "ok") writeSecretRow(db, row, stored.value);
      }
    },
  });
}

/** Rows that are too large or could not be reconciled stay where they are. */
function isLeftInClear(db: DatabaseSync, row: CredentialRow): boolean {
  return (
    !unresolvedCredentialRows.has(row.key) &&
    !hasRawRow(db, protectedRowKey(row.key)) &&
    getRawRow(db, row.key, row.maxBytes).kind === "ok"
  );
}
