import { createHash } from "node:crypto";
import type { DatabaseSync } from "node:sqlite";
import { deleteRawRow, getRawRow, type RowRead, writeRawRow } from "../database/rows.ts";
import { getProtectedRow, OAUTH_CHECKPOINT_ROW } from "./protectedValues.ts";

/**
 * A sign-out of all accounts must also retire sign-ins in progress that it cannot unseal. It leaves a fence:
 * the digest of the sealed text. Whoever can unseal that very text later retires what is inside.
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

/** Inside the transaction of the sign-out. */
export function retireUnreadableCheckpoints(db: DatabaseSync): void {
  const protectedRow = getProtectedRow(db, OAUTH_CHECKPOINT_ROW);
  if (protectedRow.kind === "missing") {
    // Left in clear by an earlier version, and not sealed since: nothing hides it, so it goes.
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
