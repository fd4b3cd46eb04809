import type { DatabaseSync } from "node:sqlite";
import { createLogger } from "../../logging/logger.shared.ts";
import {
  deleteRawRow,
  getRawRow,
  hasRawRow,
  type RowRead,
  runDurableTransaction,
  writeRawRow,
} from "../database/rows.ts";
import { digestStoredText, RETIRED_OAUTH_CHECKPOINT_KEY } from "./checkpointFence.ts";
import {
  type CredentialRow,
  getProtectedRowMaxBytes,
  OAUTH_CHECKPOINT_ROW,
  protectedRowKey,
  REVOCATION_ROW,
} from "./protectedValues.ts";

const logger = createLogger("app/persistence");

const DIGEST_BYTES = 43;
const MAX_STORED_BYTES = getProtectedRowMaxBytes(REVOCATION_ROW.maxBytes);

/**
 * Records a digest of the row at `blockingKey`, and returns true if an earlier launch recorded the same one.
 * This detects rows whose encryption key is lost (keychain reset, profile moved to another machine), which
 * would otherwise block every sign-in and sign-out permanently.
 */
export function isSeenAgain(db: DatabaseSync, row: CredentialRow, blockingKey: string): boolean {
  const digest = digestRow(readStored(db, blockingKey));
  const seen = getRawRow(db, blockingDigestKey(row), DIGEST_BYTES);
  if (seen.kind === "ok" && seen.value === digest) return true;
  writeRawRow(db, blockingDigestKey(row), digest, DIGEST_BYTES);
  return false;
}

export function forgetBlockingRow(db: DatabaseSync, row: CredentialRow): void {
  if (hasRawRow(db, blockingDigestKey(row))) deleteRawRow(db, blockingDigestKey(row));
}

export function discard(db: DatabaseSync, key: string): void {
  runDurableTransaction(db, () => {
    deleteRawRow(db, key);
    if (key === protectedRowKey(OAUTH_CHECKPOINT_ROW.key)) deleteRawRow(db, RETIRED_OAUTH_CHECKPOINT_KEY);
  });
  logger.warn("Saved sign-in work could not be read on two launches; it was deleted", { key });
}

function blockingDigestKey(row: CredentialRow): string {
  return `${row.key}:unreadable`;
}

function readStored(db: DatabaseSync, key: string): RowRead {
  return getRawRow(db, key, MAX_STORED_BYTES);
}

function digestRow(stored: RowRead): string {
  return digestStoredText(stored.kind === "ok" ? stored.value : JSON.stringify(stored));
}
