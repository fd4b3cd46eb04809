import { createHash } from "node:crypto";
import type { DatabaseSync } from "node:sqlite";
import { deleteRawRow, getRawRow, type RowRead, writeRawRow } from "../database/rows.ts";
import { getProtectedRow, OAUTH_CHECKPOINT_ROW } from "./protectedValues.ts";

/**
 * Key of the "fence" row. Signing out of all accounts must also retire pending sign-ins that cannot be
 * decrypted at that moment, so it stores a digest of their ciphertext here. If that same ciphertext is
 * decrypted later, its checkpoints are retired then.
 */
export const RETIRED_OAUTH_CHECKPOINT_KEY = `${OAUTH_CHECKPOINT_ROW.key}:retired`;

const OAUTH_FENCE_DIGEST_BYTES = 43;

export function digestStoredText(text: string): string {
  return createHash("sha256").update(text).digest("base64url");
}

export function readOAuthFence(db: DatabaseSync): RowRead {
  return getRawRow(db, RETIRED_OAUTH_CHECKPOINT_KEY, OAUTH_FENCE_DIGEST_BYTES);
}

export function isFenceOf(fence: RowRead, protectedRow: RowRead): boolean {
  return (
    fence.kind === "ok" && protectedRow.kind === "ok" && fence.value === digestStoredText(protectedRow.value)
  );
}

/** Must be called inside the sign-out's transaction. */
export function retireUnreadableCheckpoints(db: DatabaseSync): void {
  const protectedRow = getProtectedRow(db, OAUTH_CHECKPOINT_ROW);
  if (protectedRow.kind === "missing") {
    // Only a plaintext row from an earlier version exists. It needs no fence and can simply be deleted.
    deleteRawRow(db, OAUTH_CHECKPOINT_ROW.key);
    return;
  }
  if (protectedRow.kind !== "ok") {
    throw new Error("Zorbel could not identify the unreadable pending sign-in");
  }
  if (readOAuthFence(db).kind === "missing") {
    const digest = digestStoredText(protectedRow.value);
    writeRawRow(db, RETIRED_OAUTH_CHECKPOINT_KEY, digest, OAUTH_FENCE_DIGEST_BYTES);
  }
  if (!isFenceOf(readOAuthFence(db), protectedRow)) {
    throw new Error("Zorbel could not confirm the pending sign-in retirement");
  }
}
