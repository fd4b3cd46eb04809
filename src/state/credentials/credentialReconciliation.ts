import type { DatabaseSync } from "node:sqlite";
import { tryParseJson } from "../../lang/values.shared.ts";
import { deleteRawRow, getRawRow, hasRawRow, type RowRead, runDurableTransaction } from "../database/rows.ts";
import { isFenceOf, RETIRED_OAUTH_CHECKPOINT_KEY, readOAuthFence } from "./checkpointFence.ts";
import { isPersistedPalvixOAuthRequest, migrateOAuthCheckpoints } from "./oauthCheckpoints.ts";
import {
  type CredentialRow,
  decodeProtectedRow,
  deleteSecretRow,
  getProtectedRow,
  getSecretRow,
  hasSameJsonEncoding,
  isCredentialProtectionAvailable,
  OAUTH_CHECKPOINT_ROW,
  protectedRowKey,
  REVOCATION_ROW,
  type SecretRowRead,
  unresolvedCredentialRows,
  writeSecretRow,
} from "./protectedValues.ts";
import { isPersistedPalvixRevocationJobs, mergeRevocationJobs } from "./revocationJobs.ts";
import { discard, forgetBlockingRow, isSeenAgain } from "./unreadableRows.ts";

const MISSING: RowRead = { kind: "missing" };

/**
 * Merges each encrypted credential row with any plaintext row left by an earlier version. Runs whenever the
 * database is opened, before anything else reads those rows. Rows that cannot be read or merged are left
 * unchanged and marked unresolved for this run; if they still fail at a later launch, they are deleted.
 */
export function prepareCredentialRows(db: DatabaseSync): void {
  unresolvedCredentialRows.clear();
  prepareRow(db, OAUTH_CHECKPOINT_ROW, prepareOAuthRow);
  prepareRow(db, REVOCATION_ROW, prepareRevocations);
}

/** Returns the key of the row that prevents reconciliation, or undefined on success. */
type Preparation = (db: DatabaseSync) => string | undefined;

function prepareRow(db: DatabaseSync, row: CredentialRow, prepare: Preparation): void {
  let blockingKey = prepare(db);
  // While the credential store is locked, failing to decrypt a row does not mean that the row is bad.
  if (!isCredentialProtectionAvailable()) return;
  while (blockingKey && isSeenAgain(db, row, blockingKey)) {
    discard(db, blockingKey);
    unresolvedCredentialRows.delete(row.key);
    blockingKey = prepare(db);
  }
  if (!blockingKey) forgetBlockingRow(db, row);
}

function prepareOAuthRow(db: DatabaseSync): string | undefined {
  const row = OAUTH_CHECKPOINT_ROW;
  const stored = readCredentialRows(db, row);
  const { protectedRow } = stored;
  const fence = readOAuthFence(db);
  const isFenced = fence.kind !== "missing";
  if (isFenced && !isFenceOf(fence, protectedRow)) {
    unresolvedCredentialRows.add(row.key);
    return protectedRow.kind === "missing" ? RETIRED_OAUTH_CHECKPOINT_KEY : protectedRowKey(row.key);
  }

  const { primary, duplicate } = decodeCredentialRows(stored);
  const isBare = isPersistedPalvixOAuthRequest(parseRow(primary));
  if (!isFenced && !isBare && duplicate.kind === "missing" && primary.kind !== "unreadable") return undefined;

  const options = { retire: isFenced || isBare, now: Date.now() };
  const checkpoints = migrateOAuthCheckpoints(parseRow(primary), parseRow(duplicate, []), options);
  if (checkpoints && isCredentialProtectionAvailable()) {
    writeCredentialMigration(db, row, stored, checkpoints, fence);
    return undefined;
  }
  unresolvedCredentialRows.add(row.key);
  const isPrimaryValid = migrateOAuthCheckpoints(parseRow(primary), [], options) !== undefined;
  return isPrimaryValid || protectedRow.kind === "missing" ? row.key : protectedRowKey(row.key);
}

function prepareRevocations(db: DatabaseSync): string | undefined {
  const row = REVOCATION_ROW;
  const stored = readCredentialRows(db, row);
  const { protectedRow } = stored;
  const { primary, duplicate } = decodeCredentialRows(stored);
  if (primary.kind === "missing") return undefined;

  const isSealed = protectedRow.kind !== "missing";
  const isPrimaryValid = isPersistedPalvixRevocationJobs(parseRow(primary));
  const primaryKey = isSealed ? protectedRowKey(row.key) : row.key;
  // With nothing to merge, a malformed queue is not marked unresolved, so reading it throws a specific error.
  if (duplicate.kind === "missing" && (primary.kind === "ok" || !isSealed)) {
    return isPrimaryValid ? undefined : primaryKey;
  }

  const jobs = mergeRevocationJobs(parseRow(primary), parseRow(duplicate));
  if (jobs) {
    writeCredentialMigration(db, row, stored, jobs, MISSING);
    return undefined;
  }
  unresolvedCredentialRows.add(row.key);
  return isPrimaryValid ? row.key : primaryKey;
}

interface StoredCredentials {
  readonly protectedRow: RowRead;
  readonly plaintextRow: RowRead;
}

function readCredentialRows(db: DatabaseSync, row: CredentialRow): StoredCredentials {
  return { protectedRow: getProtectedRow(db, row), plaintextRow: getRawRow(db, row.key, row.maxBytes) };
}

/** The plaintext row is the primary value only if there is no encrypted row. */
function decodeCredentialRows({ protectedRow, plaintextRow }: StoredCredentials): {
  primary: SecretRowRead;
  duplicate: RowRead;
} {
  return protectedRow.kind === "missing"
    ? { primary: plaintextRow, duplicate: MISSING }
    : { primary: decodeProtectedRow(protectedRow), duplicate: plaintextRow };
}

function parseRow(row: SecretRowRead, missing?: unknown): unknown {
  if (row.kind === "missing") return missing;
  return row.kind === "ok" ? tryParseJson(row.value) : undefined;
}

/** Replaces both rows with one encrypted row. Throws if they have changed since they were read. */
function writeCredentialMigration(
  db: DatabaseSync,
  row: CredentialRow,
  stored: StoredCredentials,
  records: readonly unknown[],
  fence: RowRead,
): void {
  runDurableTransaction(db, () => {
    if (!hasSameJsonEncoding(readCredentialRows(db, row), stored)) {
      throw new Error("Saved Zorbel sign-in rows changed during migration");
    }
    if (row === OAUTH_CHECKPOINT_ROW && !hasSameJsonEncoding(readOAuthFence(db), fence)) {
      throw new Error("Zorbel could not confirm the pending sign-in retirement");
    }
    if (records.length === 0) deleteSecretRow(db, row);
    else writeSecretRow(db, row, JSON.stringify(records));
    if (fence.kind !== "missing") deleteRawRow(db, RETIRED_OAUTH_CHECKPOINT_KEY);
    verifyCredentialMigration(db, row, records);
  });
  verifyCredentialMigration(db, row, records);
}

function verifyCredentialMigration(db: DatabaseSync, row: CredentialRow, records: readonly unknown[]): void {
  const secretRow = getSecretRow(db, row);
  const isWritten =
    records.length === 0
      ? secretRow.kind === "missing"
      : secretRow.kind === "ok" && secretRow.value === JSON.stringify(records) && !hasRawRow(db, row.key);
  if (!isWritten) throw new Error("Saved Zorbel sign-in migration did not round-trip");
  if (row === OAUTH_CHECKPOINT_ROW && hasRawRow(db, RETIRED_OAUTH_CHECKPOINT_KEY)) {
    throw new Error("Zorbel could not confirm the pending sign-in retirement");
  }
}
