/*
 * Turns the state row into a checked envelope and an envelope back into text. Reading applies the
 * size limit in SQL, then parses the JSON and checks the format. Unusable content is returned as a
 * reason instead of thrown, but errors from the database itself still reach the caller. Writing
 * knows only the current format, so a legacy row changes format once it is saved again.
 */
import type { DatabaseSync } from "node:sqlite";
import { isRecord } from "../../lang/values.shared.ts";
import { getRawRow } from "./rows.ts";
import { type StateValues, toJsonPieces } from "./stateJson.ts";

export const STATE_KEY = "state";
/**
 * Inclusive: a row of 8388608 bytes is still read, and one of 8388609 is corrupt.
 */
export const MAX_PERSISTED_STATE_BYTES = 8_388_608;

const LOCAL_STATE_FORMAT = "zorbel-local-state-v2";
/** Read but never written. Its account slice is stale, so only `palvixPreferences` is used instead. */
const LEGACY_STATE_FORMAT = "zorbel-secure-state-v1";

export interface StateEnvelope {
  readonly isLegacy: boolean;
  readonly values: StateValues;
  /** The encrypted account slice. */
  readonly protectedPalvix?: string;
  readonly palvixPreferences?: unknown;
  /** True if free database pages may still contain deleted data. */
  readonly needsStorageSanitization: boolean;
}

export type EnvelopeRead =
  | { readonly kind: "missing" }
  | { readonly kind: "corrupt"; readonly reason: string; readonly error?: unknown }
  | { readonly kind: "ok"; readonly raw: string; readonly envelope: StateEnvelope };

export function readStateEnvelope(db: DatabaseSync): EnvelopeRead {
  const row = getRawRow(db, STATE_KEY, MAX_PERSISTED_STATE_BYTES);
  if (row.kind === "missing") return row;
  if (row.kind === "oversized") {
    const reason = `exceeds the ${MAX_PERSISTED_STATE_BYTES}-byte limit (${row.byteLength} bytes)`;
    return { kind: "corrupt", reason };
  }
  let parsed: unknown;
  try {
    parsed = JSON.parse(row.value);
  } catch (error) {
    return { kind: "corrupt", reason: "is not valid JSON:", error };
  }
  if (!isRecord(parsed)) return { kind: "corrupt", reason: "is not an object" };

  const { format, values, protectedPalvix, palvixPreferences, needsStorageSanitization } = parsed;
  const isLegacy = format === LEGACY_STATE_FORMAT;
  if (!isRecord(values) || (!isLegacy && format !== LOCAL_STATE_FORMAT)) {
    return { kind: "corrupt", reason: "uses an unknown format" };
  }
  // Malformed optional fields do not make the row corrupt: a `protectedPalvix` that is not a
  // string becomes undefined, and only a literal true sets the cleanup flag. `palvixPreferences`
  // is passed on unchecked, so its user must validate it.
  const envelope = {
    isLegacy,
    values,
    protectedPalvix: typeof protectedPalvix === "string" ? protectedPalvix : undefined,
    palvixPreferences,
    needsStorageSanitization: needsStorageSanitization === true,
  };
  return { kind: "ok", raw: row.value, envelope };
}

export function serializeStateEnvelope(
  envelope: Pick<StateEnvelope, "values" | "protectedPalvix" | "needsStorageSanitization">,
): string {
  // The object is left open here. Each optional field below brings its own leading comma, and the
  // closing brace comes last.
  const pieces = [`{"format":"${LOCAL_STATE_FORMAT}","values":`, ...toJsonPieces(envelope.values)];
  if (envelope.protectedPalvix !== undefined) {
    pieces.push(',"protectedPalvix":', JSON.stringify(envelope.protectedPalvix));
  }
  // Left out when false, because a missing flag reads back as false.
  if (envelope.needsStorageSanitization) pieces.push(',"needsStorageSanitization":true');
  return [...pieces, "}"].join("");
}
