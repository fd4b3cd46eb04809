/*
 * Makes one attempt to end a signed-out session and turns the service's answer into an outcome for
 * the queue's drain. The attempt is recorded first, then the job's id is polled, and tokens are
 * sent only if the poll answers "unknown". Failed requests travel as values, so each step can
 * choose between trying the next proof, keeping the job and giving it up. Every change to the
 * queue starts from a new `readJobs`, because a sign-out can alter the queue while a request is
 * under way.
 */
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import type { PersistedPalvixRevocationJob } from "../../state/credentials/revocationJobs.ts";
import {
  getPalvixApiErrorCode,
  getPalvixApiErrorStatus,
  hasAuthRejectionStatus,
  isDefinitiveRefreshRejection,
} from "../api/apiErrors.shared.ts";
import {
  type NativeLogoutProof,
  type NativeLogoutStatus,
  requestNativeLogoutDirect,
} from "../api/nativeLogout.ts";
import { createRevocationJobId, type RevocationDependencies } from "./revocationRules.ts";

const logger = createLogger("palvix/revocation");

/**
 * After "complete" and "credential-rejected" the job has left the queue. The other two do not
 * remove it, and "rate-limited" also stops the whole drain.
 */
type AttemptOutcome = "complete" | "pending" | "credential-rejected" | "rate-limited";

type LogoutAnswer =
  { readonly status: NativeLogoutStatus } | { readonly status: "failed"; readonly error: unknown };

/**
 * Polls the job's request id, in case an earlier answer was lost, and then sends the job's proofs. Throws
 * only if the stored queue cannot be read or written.
 */
export async function attemptJob(
  job: PersistedPalvixRevocationJob,
  dependencies: RevocationDependencies,
): Promise<AttemptOutcome> {
  // Saved first, so that an attempt that ends in a crash still counts for the backoff.
  const attempt = {
    attemptCount: job.attemptCount + 1,
    lastAttemptAt: dependencies.now(),
    status: "pending",
  } as const;
  // Only the attempt fields change, and a job that is no longer stored is not added back.
  dependencies.persistJobs(
    dependencies.readJobs().map((stored) => (stored.id === job.id ? { ...stored, ...attempt } : stored)),
  );

  const poll = await attemptNativeLogoutProof(job, undefined, dependencies);
  if (poll.status === "failed") {
    // Throttling concerns all jobs, so it is told apart from other failures, which postpone only
    // this one.
    if (getPalvixApiErrorStatus(poll.error) === 429) return "rate-limited";
    logger.warn("Deferred native logout status poll", errorLogFields(poll.error));
    return "pending";
  }
  return poll.status === "unknown" ? sendProofs(job, dependencies) : poll.status;
}

/** Sends the refresh token, and the access token only if the service rejects the refresh token for good. */
async function sendProofs(
  job: PersistedPalvixRevocationJob,
  dependencies: RevocationDependencies,
): Promise<AttemptOutcome> {
  const { accessToken, refreshToken, userHash } = job;
  // An empty token yields no entry, so a job with just an access token starts with that proof.
  const proofs = [
    ...(refreshToken ? [{ refreshToken, userHash }] : []),
    ...(accessToken ? [{ accessToken }] : []),
  ];
  let rejection: unknown;
  for (const proof of proofs) {
    const isAccessProof = "accessToken" in proof;
    const answer = await attemptNativeLogoutProof(job, proof, dependencies);
    if (answer.status === "unknown") {
      logger.warn(`${isAccessProof ? "Access" : "Refresh"}-proven native logout remained unknown`);
      return "pending";
    }
    if (answer.status !== "failed") return answer.status;

    const httpStatus = getPalvixApiErrorStatus(answer.error);
    // The conflict concerns the request id, so the access token is not tried under the same id.
    if (httpStatus === 409) return rotateConflictedRequestId(job, dependencies);
    if (httpStatus === 429) return "rate-limited";
    // A failure that says nothing final about the token, such as a 503, keeps the job and does not
    // move on to the next proof.
    if (!isDefinitiveCredentialRejection(answer.error)) {
      if (isAccessProof) logger.warn("Deferred remote session invalidation", errorLogFields(answer.error));
      return "pending";
    }
    rejection = answer.error;
  }
  // Reached when the proofs run out, for example after a 401 with REFRESH_TOKEN_REVOKED for the
  // refresh token and a 401 with UNAUTHORIZED for the access token. The last rejection is the one
  // that gets logged.
  return markCredentialRejected(job, rejection, dependencies);
}

async function attemptNativeLogoutProof(
  job: PersistedPalvixRevocationJob,
  proof: NativeLogoutProof | undefined,
  dependencies: RevocationDependencies,
): Promise<LogoutAnswer> {
  // Only a failure of the request becomes an answer. The write that follows stays outside these
  // handlers, so an error while saving the queue still reaches the caller.
  const answer = await requestNativeLogoutDirect(job.id, proof, dependencies.fetchImpl, job.rootDomain).then(
    (status): LogoutAnswer => ({ status }),
    (error): LogoutAnswer => ({ status: "failed", error }),
  );
  if (answer.status === "complete") {
    // Removal happens here for the poll and both proofs alike, so callers just pass "complete" on.
    dependencies.persistJobs(dependencies.readJobs().filter(({ id }) => id !== job.id));
  }
  return answer;
}

function isDefinitiveCredentialRejection(error: unknown): boolean {
  const code = getPalvixApiErrorCode(error);
  if (code === "NATIVE_LOGOUT_PROOF_INVALID" || isDefinitiveRefreshRejection(error)) return true;
  // An auth status counts only together with one of these codes. A 401 without them leaves the job
  // pending.
  return hasAuthRejectionStatus(error) && (code === "UNAUTHORIZED" || code === "ACCESS_TOKEN_EXPIRED");
}

function rotateConflictedRequestId(
  job: PersistedPalvixRevocationJob,
  dependencies: RevocationDependencies,
): "pending" {
  const jobs = dependencies.readJobs();
  const stored = jobs.find(({ id }) => id === job.id);
  if (!stored) return "pending";
  // The attempt count and time are carried over, so the new id does not escape the backoff.
  const renamed = { ...stored, id: createRevocationJobId(jobs, dependencies), status: "pending" } as const;
  // The running drain works through ids that it listed at its start, so the renamed job waits for
  // a later drain.
  dependencies.persistJobs([...jobs.filter((other) => other !== stored), renamed]);
  logger.warn("Rotated conflicted native logout request");
  return "pending";
}

function markCredentialRejected(
  job: PersistedPalvixRevocationJob,
  rejection: unknown,
  dependencies: RevocationDependencies,
): AttemptOutcome {
  const jobs = dependencies.readJobs();
  const stored = jobs.find(({ id }) => id === job.id);
  // A later sign-out gave the job a token that has not been tried yet.
  if (stored && (stored.accessToken !== job.accessToken || stored.refreshToken !== job.refreshToken)) {
    return "pending";
  }
  // If the job has already gone, `stored` is undefined and the filter removes nothing.
  dependencies.persistJobs(jobs.filter((other) => other !== stored));
  logger.warn("Server rejected retained authority", {
    code: getPalvixApiErrorCode(rejection),
    status: getPalvixApiErrorStatus(rejection),
  });
  return "credential-rejected";
}
