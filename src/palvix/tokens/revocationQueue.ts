/*
 * Stores sign-outs as jobs and works through them one operation at a time. A sign-out merges its
 * accounts into the stored queue synchronously, then chains a drain behind the earlier operations,
 * while a retry chains a drain of whatever is stored. Each call owns a set of rejected proof keys
 * that normalizing and draining fill, because a rejected job leaves the queue and could not be
 * found there afterwards. The exported functions belong to one shared instance, so all their
 * callers use the same chain.
 */
import { randomBytes } from "node:crypto";
import { waitAtMost } from "../../lang/waitAtMost.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import type { RevocationQueue } from "../../state/credentials/revocationJobs.ts";
import {
  persistPalvixRevocationJobs,
  readPersistedPalvixRevocationJobs,
} from "../../state/credentials/signInRows.ts";
import { palvixMainFetch } from "../api/apiRequest.ts";
import { attemptJob } from "./revocationAttempt.ts";
import {
  getRevocationProofKey,
  isRevocationJobBackingOff,
  isRevocationJobTooOld,
  mergeAccountIntoQueue,
  type RevocableAccount,
  type RevocationDependencies,
} from "./revocationRules.ts";

const logger = createLogger("palvix/revocation");

const REVOCATION_ACKNOWLEDGEMENT_TIMEOUT_MS = 4000;

export interface RevocationResult {
  readonly pendingCount: number;
  readonly state: "complete" | "pending" | "credential-rejected";
}

/**
 * A rejection outranks waiting jobs: with one rejected and two still queued, the result is
 * "credential-rejected" with a `pendingCount` of 2.
 */
function toResult(pendingCount: number, isRejected: boolean): RevocationResult {
  if (isRejected) return { pendingCount, state: "credential-rejected" };
  return { pendingCount, state: pendingCount === 0 ? "complete" : "pending" };
}

/**
 * Ends signed-out sessions at the service. A session is saved as a job before any request is sent, so that
 * neither a missing network nor a crash can leave it active.
 */
export function createRevocationQueue(dependencies: RevocationDependencies) {
  const { now, readJobs, persistJobs } = dependencies;
  let lastOperation: Promise<unknown> = Promise.resolve();

  function serializeRevocationOperation<Result>(operation: () => Promise<Result>): Promise<Result> {
    const result = lastOperation.then(operation);
    // The chain continues from a copy that swallows the error, so a failed operation does not
    // block the next one. The caller still gets the original promise with its failure.
    lastOperation = result.catch(() => {});
    return result;
  }

  /** Drops rejected and very old jobs, and adds the proof keys of the rejected ones to `rejectedKeys`. */
  function normalizePersistedJobs(rejectedKeys: Set<string>): RevocationQueue {
    const stored = readJobs();
    for (const job of stored) {
      if (job.status === "credential-rejected") rejectedKeys.add(getRevocationProofKey(job));
    }
    const kept = stored.filter((job) => job.status === "pending" && !isRevocationJobTooOld(job, now()));
    // The write is skipped if nothing was dropped.
    if (kept.length < stored.length) persistJobs(kept);
    return kept;
  }

  /** Attempts each job that is due. Jobs with an admitted proof key ignore their backoff. */
  async function drainPalvixRevocationQueue(rejectedKeys: Set<string>, admittedKeys?: ReadonlySet<string>) {
    // The ids are listed once, so a job that is added during this drain is left to the drain of
    // its own sign-out.
    for (const { id } of normalizePersistedJobs(rejectedKeys)) {
      // Read again for each job, because a sign-out during an earlier attempt may have dropped it
      // or given it a newer access token.
      const job = readJobs().find((stored) => stored.id === id);
      if (!job) continue;
      const proofKey = getRevocationProofKey(job);
      if (isRevocationJobBackingOff(job, now()) && !admittedKeys?.has(proofKey)) continue;

      const outcome = await attemptJob(job, dependencies);
      // Uses the key computed before the attempt, which by now has removed the job from the queue.
      if (outcome === "credential-rejected") rejectedKeys.add(proofKey);
      if (outcome === "rate-limited") {
        logger.warn("Server is throttling native logout; pausing drain", { pendingCount: readJobs().length });
        // The jobs after this one keep their attempt counts, so throttling does not lengthen their
        // backoff.
        return;
      }
    }
  }

  /** Saves the jobs before it returns, or throws. They are attempted in the background. */
  function queuePalvixRevocationsDurably(accounts: readonly RevocableAccount[], rootDomain: string) {
    // An account without a user hash or without both tokens offers nothing to send, so it gets no
    // job.
    const usable = accounts.filter(
      (account) => account.userHash && (account.accessToken || account.refreshToken),
    );
    const admittedKeys = new Set(usable.map((account) => getRevocationProofKey({ ...account, rootDomain })));
    const rejectedKeys = new Set<string>();
    // All accounts go into a single write. If a merge throws, for example over a duplicate id,
    // none of them is saved.
    persistJobs(
      usable.reduce(
        (jobs, account) => mergeAccountIntoQueue(jobs, account, rootDomain, dependencies),
        normalizePersistedJobs(rejectedKeys),
      ),
    );
    // A failed drain is logged here and does not reject `drained`, so a caller may leave that
    // promise unawaited.
    const drained = serializeRevocationOperation(() =>
      drainPalvixRevocationQueue(rejectedKeys, admittedKeys),
    ).catch((error) => logger.warn("Background drain failed", errorLogFields(error)));
    // The set is still being filled while the drain runs, so it has to be read after waiting for
    // `drained`.
    return { drained, rejectedKeys };
  }

  return {
    queuePalvixRevocationsDurably,

    /** Answers for the `reported` sessions after 4 s at the latest, and goes on in the background. */
    async queueAndDrainPalvixRevocations(
      accounts: readonly RevocableAccount[],
      rootDomain: string,
      reported = accounts,
    ): Promise<RevocationResult> {
      const { drained, rejectedKeys } = queuePalvixRevocationsDurably(accounts, rootDomain);
      await waitAtMost(drained, REVOCATION_ACKNOWLEDGEMENT_TIMEOUT_MS);
      const keys = new Set(reported.map((account) => getRevocationProofKey({ ...account, rootDomain })));
      // Counts what is stored at this moment, so jobs that the drain has not finished by the
      // timeout are reported as pending.
      const pendingCount = readJobs().filter((job) => keys.has(getRevocationProofKey(job))).length;
      // Only rejections among the reported sessions count. An older job of another account that is
      // rejected in the same drain does not change this answer.
      return toResult(pendingCount, !keys.isDisjointFrom(rejectedKeys));
    },

    // Covers the whole queue, not chosen sessions, and has no time limit of its own: it also waits
    // for the operations ahead of it.
    retryPendingPalvixRevocations(): Promise<RevocationResult> {
      return serializeRevocationOperation(async () => {
        const rejectedKeys = new Set<string>();
        // Without admitted keys, jobs in their backoff are skipped, but they still count as
        // pending in the result.
        await drainPalvixRevocationQueue(rejectedKeys);
        return toResult(readJobs().length, rejectedKeys.size > 0);
      });
    },
  };
}

export const {
  queueAndDrainPalvixRevocations,
  queuePalvixRevocationsDurably,
  retryPendingPalvixRevocations,
} = createRevocationQueue({
  fetchImpl: palvixMainFetch,
  now: () => Date.now(),
  readJobs: readPersistedPalvixRevocationJobs,
  persistJobs: persistPalvixRevocationJobs,
  // 32 bytes become 43 characters in base64url, without padding.
  randomId: () => randomBytes(32).toString("base64url"),
});
