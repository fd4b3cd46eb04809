import * as z from "zod/mini";

export const MAX_PENDING_PALVIX_REVOCATIONS = 100;
/** The id of a sign-out request: 32 random bytes in base64url. */
export const NATIVE_LOGOUT_REQUEST_ID_PATTERN = /^[A-Za-z0-9_-]{43}$/;

const token = z.string().check(z.maxLength(131_072));

const jobSchema = z
  .looseObject({
    version: z.literal(1),
    id: z.string().check(z.regex(NATIVE_LOGOUT_REQUEST_ID_PATTERN)),
    rootDomain: z.string().check(z.minLength(1), z.maxLength(4096)),
    userHash: z.string().check(z.minLength(1), z.maxLength(512)),
    accessToken: token,
    refreshToken: token,
    attemptCount: z.int().check(z.minimum(0)),
    createdAt: z.int(),
    lastAttemptAt: z.optional(z.int()),
    status: z.enum(["pending", "credential-rejected"]),
  })
  .check(z.refine(({ accessToken, refreshToken }) => accessToken !== "" || refreshToken !== ""));

/** A sign-out that the service has not confirmed yet, with the tokens needed to authorize it. */
export type PersistedPalvixRevocationJob = Readonly<z.infer<typeof jobSchema>>;
export type RevocationQueue = readonly PersistedPalvixRevocationJob[];

function isPersistedPalvixRevocationJob(value: unknown): value is PersistedPalvixRevocationJob {
  return jobSchema.safeParse(value).success;
}

export function isPersistedPalvixRevocationJobs(value: unknown): value is RevocationQueue {
  return (
    Array.isArray(value) &&
    value.length <= MAX_PENDING_PALVIX_REVOCATIONS &&
    value.every(isPersistedPalvixRevocationJob) &&
    new Set(value.map(({ id }) => id)).size === value.length
  );
}

/**
 * Appends jobs found only in the plaintext queue to the encrypted one. Returns undefined if either queue is
 * invalid or they conflict.
 */
export function mergeRevocationJobs(sealed: unknown, clear: unknown): RevocationQueue | undefined {
  if (!isPersistedPalvixRevocationJobs(sealed) || !isPersistedPalvixRevocationJobs(clear)) return undefined;
  const merged = [...sealed];
  for (const job of clear) {
    const known = merged.find(({ id }) => id === job.id);
    if (!known) merged.push(job);
    else if (!hasSameRevocationProof(known, job)) return undefined;
  }
  return isPersistedPalvixRevocationJobs(merged) ? merged : undefined;
}

const PROOF_FIELDS = ["rootDomain", "userHash", "accessToken", "refreshToken"] as const;

function hasSameRevocationProof(left: PersistedPalvixRevocationJob, right: PersistedPalvixRevocationJob) {
  return PROOF_FIELDS.every((field) => left[field] === right[field]);
}
