import type { DatabaseSync } from "node:sqlite";
import { tryParseJson } from "../../lang/values.shared.ts";
import { openDatabase } from "../database/database.ts";
import { deleteRawRow, runDurableTransaction } from "../database/rows.ts";
import {
  isFenceOf,
  RETIRED_OAUTH_CHECKPOINT_KEY,
  readOAuthFence,
  retireUnreadableCheckpoints,
} from "./checkpointFence.ts";
import {
  isPersistedPalvixOAuthRequest,
  isPersistedPalvixOAuthRequests,
  mergePalvixOAuthCheckpoint,
  type OAuthCheckpoints,
  type PersistedPalvixOAuthRequest,
  retireCapturedOAuthCheckpoints,
} from "./oauthCheckpoints.ts";
import {
  deleteSecretRow,
  getProtectedRow,
  getSecretRow,
  hasSameJsonEncoding,
  OAUTH_CHECKPOINT_ROW,
  REVOCATION_ROW,
  writeSecretRow,
} from "./protectedValues.ts";
import { isPersistedPalvixRevocationJobs, type RevocationQueue } from "./revocationJobs.ts";

const UNREADABLE_REVOCATION_QUEUE = "Zorbel cannot read its revocation queue on this launch";

/** Saves the checkpoint of a browser sign-in. It is synced to disk when this returns. */
export function persistPalvixOAuthRequest(request: PersistedPalvixOAuthRequest): void {
  if (!isPersistedPalvixOAuthRequest(request)) {
    throw new Error("Refused to persist an invalid Zorbel OAuth checkpoint");
  }
  const db = openDatabase();
  const checkpoints = runDurableTransaction(db, () => {
    const stored = readPersistedPalvixOAuthRequestsFromDatabase(db);
    const merged = mergePalvixOAuthCheckpoint(stored, request, Date.now());
    writePersistedPalvixOAuthRequests(db, merged);
    return merged;
  });
  if (!hasSameJsonEncoding(readCommittedCheckpoints(db), checkpoints)) {
    throw new Error("Zorbel OAuth checkpoint did not remain committed");
  }
}

function readCommittedCheckpoints(db: DatabaseSync): OAuthCheckpoints {
  try {
    return readPersistedPalvixOAuthRequestsFromDatabase(db);
  } catch (cause) {
    throw new Error("Zorbel OAuth checkpoint commit could not be verified", { cause });
  }
}

/** Removes the checkpoint for `expectedState`, or retires all if it is omitted. True if anything changed. */
export function clearPersistedPalvixOAuthRequest(expectedState?: string): boolean {
  const db = openDatabase();
  const checkpoints = readPersistedPalvixOAuthRequestsFromDatabase(db);
  const remaining =
    expectedState === undefined
      ? retireCapturedOAuthCheckpoints(checkpoints, Date.now())
      : checkpoints.filter(({ state }) => state !== expectedState);
  if (hasSameJsonEncoding(remaining, checkpoints)) return false;

  runDurableTransaction(db, () => writePersistedPalvixOAuthRequests(db, remaining));
  if (!hasSameJsonEncoding(readPersistedPalvixOAuthRequestsFromDatabase(db), remaining)) {
    throw new Error("Zorbel OAuth checkpoint deletion was not committed");
  }
  return true;
}

export function readPersistedPalvixOAuthRequests(): OAuthCheckpoints {
  return readPersistedPalvixOAuthRequestsFromDatabase(openDatabase());
}

export function readPersistedPalvixOAuthRequest(expectedState: string): PersistedPalvixOAuthRequest | null {
  return readPersistedPalvixOAuthRequests().find(({ state }) => state === expectedState) ?? null;
}

/**
 * True if a browser sign-in can still be finished, or its tokens revoked. Also true if the saved sign-ins cannot
 * be read on this launch.
 */
export function hasOpenSignIn(): boolean {
  const row = getSecretRow(openDatabase(), OAUTH_CHECKPOINT_ROW);
  if (row.kind !== "ok") return row.kind === "unreadable";
  const checkpoints = tryParseJson(row.value);
  return (
    isPersistedPalvixOAuthRequests(checkpoints) && checkpoints.some(({ expiresAt }) => expiresAt > Date.now())
  );
}

/** Must be called inside the durable transaction that signs out all accounts. */
export function retireOAuthCheckpointsForLogout(db: DatabaseSync): void {
  if (getSecretRow(db, OAUTH_CHECKPOINT_ROW).kind === "unreadable") retireUnreadableCheckpoints(db);
  else
    writePersistedPalvixOAuthRequests(
      db,
      retireCapturedOAuthCheckpoints(readPersistedPalvixOAuthRequestsFromDatabase(db), Date.now()),
    );
}

function readPersistedPalvixOAuthRequestsFromDatabase(db: DatabaseSync): OAuthCheckpoints {
  const row = getSecretRow(db, OAUTH_CHECKPOINT_ROW);
  if (row.kind === "missing" || row.kind === "unreadable") return [];
  const checkpoints = row.kind === "ok" ? tryParseJson(row.value) : undefined;
  if (!isPersistedPalvixOAuthRequests(checkpoints)) {
    deleteSecretRow(db, OAUTH_CHECKPOINT_ROW);
    return [];
  }
  // A matching fence means that all accounts were signed out while the credential store was locked.
  const isRetired = isFenceOf(readOAuthFence(db), getProtectedRow(db, OAUTH_CHECKPOINT_ROW));
  return isRetired ? retireCapturedOAuthCheckpoints(checkpoints, Date.now()) : checkpoints;
}

/** Must be called inside a durable transaction. */
function writePersistedPalvixOAuthRequests(db: DatabaseSync, checkpoints: OAuthCheckpoints): void {
  if (checkpoints.length === 0) deleteSecretRow(db, OAUTH_CHECKPOINT_ROW);
  else writeSecretRow(db, OAUTH_CHECKPOINT_ROW, JSON.stringify(checkpoints));
  // Delete the fence: it refers to the ciphertext that was just replaced.
  if (getSecretRow(db, OAUTH_CHECKPOINT_ROW).kind !== "unreadable") {
    deleteRawRow(db, RETIRED_OAUTH_CHECKPOINT_KEY);
  }
  // Proves that the ciphertext can be decrypted, while the write can still be rolled back.
  if (!hasSameJsonEncoding(readPersistedPalvixOAuthRequestsFromDatabase(db), checkpoints)) {
    throw new Error("Zorbel OAuth checkpoint did not round-trip exactly");
  }
}

export function readPersistedPalvixRevocationJobs(): RevocationQueue {
  return readPersistedPalvixRevocationJobsFromDatabase(openDatabase());
}

/** Replaces the whole queue. It is synced to disk when this returns. */
export function persistPalvixRevocationJobs(jobs: RevocationQueue): void {
  if (!isPersistedPalvixRevocationJobs(jobs)) {
    throw new Error("Refused to persist an invalid Zorbel revocation queue");
  }
  const db = openDatabase();
  // The row may hold the only tokens that can end its sessions, and may be readable again later.
  if (getSecretRow(db, REVOCATION_ROW).kind === "unreadable") throw new Error(UNREADABLE_REVOCATION_QUEUE);
  runDurableTransaction(db, () => {
    if (jobs.length === 0) deleteSecretRow(db, REVOCATION_ROW);
    else writeSecretRow(db, REVOCATION_ROW, JSON.stringify(jobs));
    if (!hasSameJsonEncoding(readPersistedPalvixRevocationJobsFromDatabase(db), jobs)) {
      throw new Error("Zorbel revocation queue did not round-trip exactly");
    }
  });
  if (!hasSameJsonEncoding(readPersistedPalvixRevocationJobsFromDatabase(db), jobs)) {
    throw new Error("Zorbel revocation queue did not remain committed");
  }
}

/** Throws on a malformed queue instead of deleting it like malformed checkpoints: it holds live tokens. */
function readPersistedPalvixRevocationJobsFromDatabase(db: DatabaseSync): RevocationQueue {
  const row = getSecretRow(db, REVOCATION_ROW);
  if (row.kind === "missing") return [];
  if (row.kind === "unreadable") throw new Error(UNREADABLE_REVOCATION_QUEUE);
  if (row.kind === "oversized") throw new Error("Persisted Zorbel revocation queue is oversized");
  const jobs = tryParseJson(row.value);
  if (!isPersistedPalvixRevocationJobs(jobs)) throw new Error("Zorbel revocation queue is malformed");
  return jobs;
}
