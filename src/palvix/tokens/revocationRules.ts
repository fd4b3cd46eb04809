import { MS_PER_DAY, MS_PER_HOUR, MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { decodeJwtExpiryMs } from "../../palvixProtocol/jsonWebTokens.shared.ts";
import { decodeWorkspaceRefreshTokenMetadata } from "../../palvixProtocol/refreshTokens.shared.ts";
import {
  MAX_PENDING_PALVIX_REVOCATIONS,
  NATIVE_LOGOUT_REQUEST_ID_PATTERN,
  type PersistedPalvixRevocationJob as RevocationJob,
  type RevocationQueue,
} from "../../state/credentials/revocationJobs.ts";
import type { StoredAccount } from "../../store/accounts/accounts.shared.ts";
import type { PalvixFetch } from "../api/apiRequest.ts";

const logger = createLogger("palvix/revocation");

/** Longer than two lifetimes of a refresh token, after which no session can be left to end. */
const REVOCATION_JOB_RETENTION_MS = 741 * MS_PER_DAY;
const FIRST_REVOCATION_RETRY_BACKOFF_MS = MS_PER_MINUTE;
const MAX_REVOCATION_RETRY_BACKOFF_MS = MS_PER_HOUR;

export interface RevocationDependencies {
  readonly fetchImpl: PalvixFetch;
  now(): number;
  readJobs(): RevocationQueue;
  persistJobs(jobs: RevocationQueue): void;
  randomId(): string;
}

export type RevocableAccount = Pick<StoredAccount, "userHash" | "accessToken" | "refreshToken">;

/** Equal keys end the same session with the same proof. Never log a key: it contains a token. */
export function getRevocationProofKey(proof: RevocableAccount & { readonly rootDomain: string }): string {
  const { rootDomain, userHash, accessToken, refreshToken } = proof;
  return [rootDomain, userHash, `refresh:${refreshToken}`, refreshToken ? "" : `access:${accessToken}`].join(
    "\0",
  );
}

/** An attempt that is dated in the future, because the clock was set back, does not hold the job back. */
export function isRevocationJobBackingOff(
  { attemptCount, lastAttemptAt }: RevocationJob,
  now: number,
): boolean {
  if (attemptCount === 0 || lastAttemptAt === undefined || lastAttemptAt > now) return false;
  const pause = FIRST_REVOCATION_RETRY_BACKOFF_MS * 2 ** (attemptCount - 1);
  return now - lastAttemptAt < Math.min(pause, MAX_REVOCATION_RETRY_BACKOFF_MS);
}

export function isRevocationJobTooOld({ createdAt }: RevocationJob, now: number): boolean {
  return createdAt > 0 && now - createdAt > REVOCATION_JOB_RETENTION_MS;
}

/** True if both tokens are known to have expired. */
function isRevocationJobSpent({ accessToken, refreshToken }: RevocationJob, now: number): boolean {
  const expiries = [
    refreshToken ? decodeWorkspaceRefreshTokenMetadata(refreshToken).expiresAtMs : 0,
    accessToken ? decodeJwtExpiryMs(accessToken) : 0,
  ];
  return expiries.every((expiry) => expiry !== null && expiry <= now);
}

export function createRevocationJobId(jobs: RevocationQueue, dependencies: RevocationDependencies): string {
  const id = dependencies.randomId();
  if (!NATIVE_LOGOUT_REQUEST_ID_PATTERN.test(id)) {
    throw new Error("Zorbel revocation queue generated an invalid job id");
  }
  if (jobs.some((job) => job.id === id))
    throw new Error("Zorbel revocation queue generated a duplicate job id");
  return id;
}

function evictOneRevocationJob(jobs: RevocationQueue, now: number): RevocationQueue {
  const oldestFirst = jobs.toSorted((left, right) => left.createdAt - right.createdAt);
  const spent = oldestFirst.find((job) => isRevocationJobSpent(job, now));
  if (spent) logger.info("Dropped an expired queued logout to make room");
  else
    logger.error(
      "Revocation queue is full; dropped the oldest pending logout, whose session may stay signed in",
    );
  return jobs.filter((job) => job !== (spent ?? oldestFirst[0]));
}

/** Returns the queue with a job for the account's session. An existing job only gets the new access token. */
export function mergeAccountIntoQueue(
  jobs: RevocationQueue,
  { userHash, accessToken, refreshToken }: RevocableAccount,
  rootDomain: string,
  dependencies: RevocationDependencies,
): RevocationQueue {
  const proof = { rootDomain, userHash, accessToken, refreshToken };
  const proofKey = getRevocationProofKey(proof);
  const duplicate = jobs.find((job) => getRevocationProofKey(job) === proofKey);
  if (duplicate) return jobs.map((job) => (job === duplicate && accessToken ? { ...job, accessToken } : job));

  const id = createRevocationJobId(jobs, dependencies);
  const createdAt = dependencies.now();
  const kept = jobs.length < MAX_PENDING_PALVIX_REVOCATIONS ? jobs : evictOneRevocationJob(jobs, createdAt);
  return [...kept, { ...proof, version: 1, id, attemptCount: 0, createdAt, status: "pending" }];
}
