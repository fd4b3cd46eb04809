import type { DatabaseSync } from "node:sqlite";
import { isRecord } from "../lang/values.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import {
  assertStateWritesAllowed,
  checkpointWal,
  isPersistedStateRepairRequired,
  requirePersistedStateRepair,
  sanitizeDatabaseStorage,
} from "./database.ts";
import {
  CREDENTIAL_ROWS,
  type CredentialRow,
  isCredentialProtectionAvailable,
  protectedRowKey,
  unresolvedCredentialRows,
  writeSecretRow,
} from "./protectedValues.ts";
import {
  deleteRawRow,
  getRawRow,
  hasRawRow,
  type RowRead,
  runDurableTransaction,
  runInTransaction,
  writeRawRow,
} from "./rows.ts";
import {
  getPalvixPreferences,
  hasPlaintextCredentials,
  isBoundedPalvix,
  type SealedSignIns,
  sealSignIns,
  unsealSignIns,
} from "./signInSealing.ts";
import { type StateValues, toJsonPieces } from "./stateJson.ts";

const logger = createLogger("app/persistence");

const STATE_KEY = "state";
const LOCAL_STATE_FORMAT = "zorbel-local-state-v2";
const LEGACY_STATE_FORMAT = "zorbel-secure-state-v1";
const LEGACY_CREDENTIAL_KEYS = ["palvix-oauth-pending-v1", "palvix-session-revocations-v1"];
export const MAX_PERSISTED_STATE_BYTES = 8_388_608;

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
  const pieces = [`{"format":"${LOCAL_STATE_FORMAT}","values":`, ...toJsonPieces(values)];
  if (signIns) pieces.push(',"protectedPalvix":', JSON.stringify(signIns.text));
  if (needsStorageSanitization) pieces.push(',"needsStorageSanitization":true');
  pieces.push("}");
  return { raw: pieces.join(""), signIns };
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
  const row = getRawRow(db, STATE_KEY, MAX_PERSISTED_STATE_BYTES);
  if (row.kind === "missing") return row;
  const envelope = parseEnvelope(row);
  const values = envelope && readValues(envelope);
  if (!values) return { kind: "corrupt" };

  const isLegacy = envelope.format === LEGACY_STATE_FORMAT;
  const isAsWritten = row.kind === "ok" && !isLegacy && !isPersistedStateRepairRequired();
  // On Windows equal values never seal to equal texts, so there would be nothing to recognise.
  hydratedRawState = isAsWritten && process.platform !== "win32" ? row.value : undefined;
  storageSanitizationPending = envelope.needsStorageSanitization === true;

  migrateStoredState(db, values, { isLegacy, isSealed: typeof envelope.protectedPalvix === "string" });
  if (storageSanitizationPending) resumeStorageSanitization(db, values);
  return { kind: "ok", values };
}

function parseEnvelope(row: Exclude<RowRead, { kind: "missing" }>): Record<string, unknown> | undefined {
  if (row.kind === "oversized") {
    const size = `${MAX_PERSISTED_STATE_BYTES}-byte limit (${row.byteLength} bytes)`;
    logger.error(`Persisted state row exceeds the ${size}`);
    return undefined;
  }
  try {
    const envelope: unknown = JSON.parse(row.value);
    if (isRecord(envelope)) return envelope;
    logger.error("Persisted state row is not an object");
  } catch (error) {
    logger.error("Persisted state row is not valid JSON:", error);
  }
  return undefined;
}

function readValues({ format, values, ...envelope }: Record<string, unknown>): StateValues | undefined {
  if (isRecord(values) && format === LOCAL_STATE_FORMAT) {
    const state = unsealSignIns(values, envelope.protectedPalvix);
    storedSignIns = state.signIns;
    const { palvix, ...others } = state.values;
    if (palvix === undefined || isBoundedPalvix(palvix)) return state.values;
    requirePersistedStateRepair();
    return others;
  }
  if (isRecord(values) && format === LEGACY_STATE_FORMAT) {
    const { palvix: _, ...others } = values;
    const preferences = getPalvixPreferences(envelope.palvixPreferences);
    return preferences ? { ...others, palvix: preferences } : others;
  }
  logger.error("Persisted state row uses an unknown format");
  return undefined;
}

/** One transaction seals whatever an earlier version left in clear, here and in the credential rows. */
function migrateStoredState(
  db: DatabaseSync,
  values: StateValues,
  { isLegacy, isSealed }: { isLegacy: boolean; isSealed: boolean },
): void {
  const canSeal = isCredentialProtectionAvailable();
  const clearRows = canSeal ? CREDENTIAL_ROWS.filter((row) => isLeftInClear(db, row)) : [];
  const isSliceInClear = canSeal && !isSealed && hasPlaintextCredentials(values.palvix);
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
