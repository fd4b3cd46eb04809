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
    /** Also the id of the pending login that the sign-in leads to. */
    state: text(128),
    rootDomain: z.string().check(z.refine(isZorbelAuthRootDomain)),
    codeVerifier: text(256),
    exchangeNonce: text(256),
    refreshDeliveryVerifier: text(256),
    /** The one-time code of the callback, once it has arrived. */
    callbackCode: z.optional(text(4096)),
    createdAt: z.int(),
    /** What a cancelled sign-in still yields is revoked, never adopted. */
    cancelledAt: z.optional(z.int()),
    expiresAt: z.int(),
  })
  .check(
    z.refine(({ createdAt, expiresAt }) => expiresAt > createdAt),
    z.refine(({ createdAt, cancelledAt }) => cancelledAt === undefined || cancelledAt >= createdAt),
  );

/** What a sign-in in the browser needs in order to go on after a crash. */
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

/** Signing out ends every sign-in in progress; one that has its code is kept until its yield is revoked. */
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
 * One list out of the sealed row and a row in clear that an earlier version left beside it; nothing when
 * they contradict each other. A stored value is a list or, from an earlier version, one bare checkpoint.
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
