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
import { forgetObstacle, isSeenAgain, setAside } from "./unreadableRows.ts";

const MISSING: RowRead = { kind: "missing" };

/**
 * Runs at every opening of the database, before anything else reads the credential rows. What is sealed and
 * what an earlier version left in clear become one. Rows that cannot be joined or read stay as they are, and
 * their key is unresolved for this run; those that still cannot be read at a later launch are set aside.
 */
export function prepareCredentialRows(db: DatabaseSync): void {
  unresolvedCredentialRows.clear();
  prepareRow(db, OAUTH_CHECKPOINT_ROW, prepareCheckpoints);
  prepareRow(db, REVOCATION_ROW, prepareRevocations);
}

/** Returns the key of the stored row that stands in the way, if one does. */
type Preparation = (db: DatabaseSync) => string | undefined;

function prepareRow(db: DatabaseSync, row: CredentialRow, prepare: Preparation): void {
  let obstacle = prepare(db);
  // A locked credential store proves nothing about a row.
  if (!isCredentialProtectionAvailable()) return;
  while (obstacle && isSeenAgain(db, row, obstacle)) {
    setAside(db, obstacle);
    unresolvedCredentialRows.delete(row.key);
    obstacle = prepare(db);
  }
  if (!obstacle) forgetObstacle(db, row);
}

function prepareCheckpoints(db: DatabaseSync): string | undefined {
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
  const isPrimarySound = migrateOAuthCheckpoints(parseRow(primary), [], options) !== undefined;
  return isPrimarySound || protectedRow.kind === "missing" ? row.key : protectedRowKey(row.key);
}

function prepareRevocations(db: DatabaseSync): string | undefined {
  const row = REVOCATION_ROW;
  const stored = readCredentialRows(db, row);
  const { protectedRow } = stored;
  const { primary, duplicate } = decodeCredentialRows(stored);
  if (primary.kind === "missing") return undefined;

  const isSealed = protectedRow.kind !== "missing";
  const isPrimarySound = isPersistedPalvixRevocationJobs(parseRow(primary));
  const primaryKey = isSealed ? protectedRowKey(row.key) : row.key;
  // A malformed queue that stands alone is not unresolved: whoever reads it is told what is wrong.
  if (duplicate.kind === "missing" && (primary.kind === "ok" || !isSealed)) {
    return isPrimarySound ? undefined : primaryKey;
  }

  const jobs = mergeRevocationJobs(parseRow(primary), parseRow(duplicate));
  if (jobs) {
    writeCredentialMigration(db, row, stored, jobs, MISSING);
    return undefined;
  }
  unresolvedCredentialRows.add(row.key);
  return isPrimarySound ? row.key : primaryKey;
}

interface StoredCredentials {
  readonly protectedRow: RowRead;
  readonly plaintextRow: RowRead;
}

function readCredentialRows(db: DatabaseSync, row: CredentialRow): StoredCredentials {
  return { protectedRow: getProtectedRow(db, row), plaintextRow: getRawRow(db, row.key, row.maxBytes) };
}

/** A row in clear counts as the stored value only when there is no sealed one. */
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

/** Replaces both rows by one sealed row, provided that nobody has changed them since they were read. */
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
