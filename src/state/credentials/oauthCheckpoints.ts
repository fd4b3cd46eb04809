import * as z from "zod/mini";
import { DESKTOP_APP_AUTH_HANDLER } from "../../palvixProtocol/appLinks.shared.ts";
import { isZorbelAuthRootDomain } from "../../servers/serviceHosts.shared.ts";

const MAX_PENDING_PALVIX_OAUTH_CHECKPOINTS = 4;

const text = (maxLength: number) => z.string().check(z.minLength(1), z.maxLength(maxLength));

const checkpointSchema = z
  .looseObject({
    version: z.literal(2),
    provider: z.enum(["apple", "zorbel", "google", "microsoft", "passkey"]),
    appHandler: z.literal(DESKTOP_APP_AUTH_HANDLER),
    /** The OAuth `state`. Also used as the `pendingLoginId` of the resulting login. */
    state: text(128),
    rootDomain: z.string().check(z.refine(isZorbelAuthRootDomain)),
    codeVerifier: text(256),
    exchangeNonce: text(256),
    refreshDeliveryVerifier: text(256),
    /** The authorization code, once the callback has delivered it. */
    callbackCode: z.optional(text(4096)),
    createdAt: z.int(),
    /** Tokens that a cancelled sign-in still produces are revoked instead of used. */
    cancelledAt: z.optional(z.int()),
    expiresAt: z.int(),
  })
  .check(
    z.refine(({ createdAt, expiresAt }) => expiresAt > createdAt),
    z.refine(({ createdAt, cancelledAt }) => cancelledAt === undefined || cancelledAt >= createdAt),
  );

/** The data needed to resume a browser sign-in after a crash. */
export type PersistedPalvixOAuthRequest = Readonly<z.infer<typeof checkpointSchema>>;
/** Oldest first. */
export type OAuthCheckpoints = readonly PersistedPalvixOAuthRequest[];

export function isPersistedPalvixOAuthRequest(value: unknown): value is PersistedPalvixOAuthRequest {
  return checkpointSchema.safeParse(value).success;
}

export function isPersistedPalvixOAuthRequests(value: unknown): value is OAuthCheckpoints {
  return (
    Array.isArray(value) &&
    value.length > 0 &&
    value.length <= MAX_PENDING_PALVIX_OAUTH_CHECKPOINTS &&
    value.every(isPersistedPalvixOAuthRequest) &&
    new Set(value.map(({ state }) => state)).size === value.length
  );
}

export function mergePalvixOAuthCheckpoint(
  checkpoints: OAuthCheckpoints,
  added: PersistedPalvixOAuthRequest,
  now: number,
): OAuthCheckpoints {
  const others = checkpoints.filter(({ state, expiresAt }) => state !== added.state && expiresAt > now);
  return [...others, added].slice(-MAX_PENDING_PALVIX_OAUTH_CHECKPOINTS);
}

/**
 * Called on sign-out. Drops all checkpoints except unexpired ones that already have a callback code: those
 * are marked cancelled and kept until their tokens are revoked.
 */
export function retireCapturedOAuthCheckpoints(checkpoints: OAuthCheckpoints, now: number): OAuthCheckpoints {
  return checkpoints
    .filter((checkpoint) => isCaptured(checkpoint, now))
    .map((checkpoint) => cancel(checkpoint, now));
}

function isCaptured({ callbackCode, expiresAt }: PersistedPalvixOAuthRequest, now: number): boolean {
  return callbackCode !== undefined && expiresAt > now;
}

function cancel(checkpoint: PersistedPalvixOAuthRequest, now: number): PersistedPalvixOAuthRequest {
  return { ...checkpoint, cancelledAt: checkpoint.cancelledAt ?? Math.max(checkpoint.createdAt, now) };
}

/**
 * Merges the checkpoints of the encrypted row (`primary`) with those of a plaintext row from an earlier
 * version (`duplicate`). Returns undefined if either is invalid or they conflict. Each value is a list or, in
 * the older format, a single checkpoint.
 */
export function migrateOAuthCheckpoints(
  primary: unknown,
  duplicate: unknown,
  { retire, now }: { retire: boolean; now: number },
): OAuthCheckpoints | undefined {
  const kept = toCheckpoints(primary);
  const duplicates = toCheckpoints(duplicate);
  if (!kept || !duplicates) return undefined;

  const merged = [...(retire ? retireCapturedOAuthCheckpoints(kept, now) : kept)];
  for (const carried of retireCapturedOAuthCheckpoints(duplicates, now)) {
    const index = merged.findIndex(({ state }) => state === carried.state);
    const known = merged[index];
    if (!known) {
      merged.push(carried);
      continue;
    }
    if (!hasSameOAuthProof(known, carried)) return undefined;
    merged[index] = {
      ...known,
      callbackCode: carried.callbackCode,
      cancelledAt: Math.min(known.cancelledAt ?? Number.POSITIVE_INFINITY, carried.cancelledAt!),
    };
  }
  return merged.length === 0 || isPersistedPalvixOAuthRequests(merged) ? merged : undefined;
}

function toCheckpoints(value: unknown): OAuthCheckpoints | undefined {
  if (isPersistedPalvixOAuthRequest(value)) return [value];
  const isAbsent = Array.isArray(value) && value.length === 0;
  return isAbsent || isPersistedPalvixOAuthRequests(value) ? value : undefined;
}

const PROOF_FIELDS = [
  "appHandler",
  "rootDomain",
  "provider",
  "codeVerifier",
  "exchangeNonce",
  "refreshDeliveryVerifier",
  "createdAt",
  "expiresAt",
] as const;

function hasSameOAuthProof(
  known: PersistedPalvixOAuthRequest,
  carried: PersistedPalvixOAuthRequest,
): boolean {
  return (
    PROOF_FIELDS.every((field) => known[field] === carried[field]) &&
    (known.callbackCode === undefined || known.callbackCode === carried.callbackCode)
  );
}
