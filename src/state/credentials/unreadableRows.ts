import type { DatabaseSync } from "node:sqlite";
import { createLogger } from "../../logging/logger.shared.ts";
import {
  deleteRawRow,
  getRawRow,
  hasRawRow,
  type RowRead,
  renameRawRow,
  runDurableTransaction,
  writeRawRow,
} from "../database/rows.ts";
import { digestStoredText, RETIRED_OAUTH_CHECKPOINT_KEY } from "./checkpointFence.ts";
import {
  CREDENTIAL_ROWS,
  type CredentialRow,
  getProtectedRowMaxBytes,
  OAUTH_CHECKPOINT_ROW,
  protectedRowKey,
  protectSecret,
  REVOCATION_ROW,
} from "./protectedValues.ts";

const logger = createLogger("app/persistence");

const DIGEST_BYTES = 43;
const MAX_STORED_BYTES = getProtectedRowMaxBytes(REVOCATION_ROW.maxBytes);

/**
 * A credential row whose key is lost (a keychain reset, a profile moved to another machine) can never be
 * read again, and would refuse every sign-in and sign-out for ever. So the digest of a row that stands in
 * the way is remembered: true when an earlier launch met the very same text.
 */
export function isSeenAgain(db: DatabaseSync, row: CredentialRow, obstacle: string): boolean {
  const digest = digestRow(readStored(db, obstacle));
  const seen = getRawRow(db, seenObstacleKey(row), DIGEST_BYTES);
  if (seen.kind === "ok" && seen.value === digest) return true;
  writeRawRow(db, seenObstacleKey(row), digest, DIGEST_BYTES);
  return false;
}

export function forgetObstacle(db: DatabaseSync, row: CredentialRow): void {
  if (hasRawRow(db, seenObstacleKey(row))) deleteRawRow(db, seenObstacleKey(row));
}

/** Keeps the row under a key of its own, where nothing reads it. */
export function setAside(db: DatabaseSync, key: string): void {
  const stored = readStored(db, key);
  const keptKey = `${key}:kept-${digestRow(stored)}`;
  const isInClear = CREDENTIAL_ROWS.some((row) => row.key === key);
  runDurableTransaction(db, () => {
    renameRawRow(db, key, keptKey);
    // In clear, its tokens would outlive every sign-out.
    if (isInClear && stored.kind === "ok") {
      writeRawRow(db, keptKey, protectSecret(stored.value), MAX_STORED_BYTES);
    }
    if (key === protectedRowKey(OAUTH_CHECKPOINT_ROW.key)) deleteRawRow(db, RETIRED_OAUTH_CHECKPOINT_KEY);
  });
  logger.warn("Saved sign-in work could not be read on two launches; it was set aside", { key });
}

function seenObstacleKey(row: CredentialRow): string {
  return `${row.key}:unreadable`;
}

function readStored(db: DatabaseSync, key: string): RowRead {
  return getRawRow(db, key, MAX_STORED_BYTES);
}

function digestRow(stored: RowRead): string {
  return digestStoredText(stored.kind === "ok" ? stored.value : JSON.stringify(stored));
}
