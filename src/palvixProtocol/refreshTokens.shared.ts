import { sha256Base64Url } from "../lang/sha256.shared.ts";
import { MS_PER_SECOND } from "../lang/time.shared.ts";
import { compareStringsAscending } from "../lang/values.shared.ts";
import { REFRESH_SUCCESSOR_LABEL } from "./clientRegistration.shared.ts";
import { decodeJwtPayload, isCompactPalvixJwt, jwtClaimsRecord } from "./jsonWebTokens.shared.ts";
import { collectRefreshTokenIdentities, type RefreshTokenIdentity } from "./tokenClaims.shared.ts";

const MAX_SAFE_JWT_TIMESTAMP_SECONDS = Math.floor(Number.MAX_SAFE_INTEGER / MS_PER_SECOND);
const SESSION_ID_LENGTH = 31;
const MAX_DETERMINISTIC_REFRESH_SUCCESSOR_HOPS = 16;

/** `native_bearer` tokens are held by this app; `browser_cookie` tokens are in a workspace's session. */
type RefreshDelivery = "browser_cookie" | "native_bearer";

/** Metadata read from a refresh token without verifying its signature. */
export interface WorkspaceRefreshTokenMetadata {
  readonly clientId: string | null;
  readonly expiresAtMs: number | null;
  readonly issuedAtMs: number | null;
  readonly identities: readonly RefreshTokenIdentity[];
  readonly refreshDelivery: RefreshDelivery | null;
  readonly structurallyValid: boolean;
  readonly userHashes: readonly string[];
}

function toMilliseconds(claim: unknown): number | null {
  const isUsable =
    Number.isSafeInteger(claim) &&
    (claim as number) > 0 &&
    (claim as number) <= MAX_SAFE_JWT_TIMESTAMP_SECONDS;
  return isUsable ? (claim as number) * MS_PER_SECOND : null;
}

const isRefreshDelivery = (value: unknown): value is RefreshDelivery =>
  value === "browser_cookie" || value === "native_bearer";

export function decodeWorkspaceRefreshTokenMetadata(refreshToken: string): WorkspaceRefreshTokenMetadata {
  const claims = decodeJwtPayload(refreshToken, jwtClaimsRecord, "refresh") ?? {};
  const { client_id: id, refresh_delivery: delivery } = claims;
  const clientId = typeof id === "string" && id.trim() ? id : null;
  const expiresAtMs = toMilliseconds(claims.exp);
  const issuedAtMs = toMilliseconds(claims.iat);
  const identities = collectRefreshTokenIdentities(claims.jti) ?? [];
  return {
    clientId,
    expiresAtMs,
    issuedAtMs,
    identities,
    refreshDelivery: isRefreshDelivery(delivery) ? delivery : null,
    structurallyValid:
      clientId !== null && expiresAtMs !== null && issuedAtMs !== null && identities.length > 0,
    userHashes: identities.map((identity) => identity.userHash),
  };
}

/** Returns the token's expiry, or null unless it is well-formed and matches `userHash` and `delivery`. */
function getUsableExpiryMs(refreshToken: string, userHash: string, delivery: RefreshDelivery): number | null {
  if (!userHash || !isCompactPalvixJwt(refreshToken, "refresh")) return null;
  const metadata = decodeWorkspaceRefreshTokenMetadata(refreshToken);
  const { expiresAtMs, issuedAtMs } = metadata;
  const isUsable =
    metadata.structurallyValid &&
    metadata.refreshDelivery === delivery &&
    metadata.userHashes.includes(userHash) &&
    expiresAtMs! > issuedAtMs!;
  return isUsable ? expiresAtMs : null;
}

/** Like `isWorkspaceNativeRefreshTokenUsable`, but also accepts an expired token. */
export function isWorkspaceNativeRefreshTokenStructurallyUsable(
  refreshToken: string,
  userHash: string,
): boolean {
  return getUsableExpiryMs(refreshToken, userHash, "native_bearer") !== null;
}

const createUsableCheck =
  (delivery: RefreshDelivery) =>
  (refreshToken: string, userHash: string, nowMs = Date.now()): boolean =>
    Number.isFinite(nowMs) && (getUsableExpiryMs(refreshToken, userHash, delivery) ?? 0) > nowMs;

export const isWorkspaceNativeRefreshTokenUsable = createUsableCheck("native_bearer");
export const isWorkspaceBrowserRefreshTokenUsable = createUsableCheck("browser_cookie");

type JtiOrder = (left: string, right: string) => number;

// Installations of the service sort session ids in one of these two orders. `localeCompare` is used because
// creating an `Intl.Collator` would add 10 ms to every start.
const JTI_FINGERPRINT_ORDERS: readonly JtiOrder[] = [
  (left, right) => left.localeCompare(right, "en"),
  compareStringsAscending,
];

const hashParts = (...parts: readonly (string | number)[]) => sha256Base64Url(parts.join("\0"));

/**
 * On rotation, the service derives each account's new session id from the previous ids. Repeating that
 * derivation from `source` identifies a later token in the same chain without a network request.
 */
function provesDeterministicSuccessor(
  candidate: WorkspaceRefreshTokenMetadata,
  source: WorkspaceRefreshTokenMetadata,
  order: JtiOrder,
): boolean {
  const candidates = new Map(candidate.identities.map((identity) => [identity.jti, identity]));
  let sessionIds = source.identities.map((identity) => identity.jti);
  for (let hop = 0; hop < MAX_DETERMINISTIC_REFRESH_SUCCESSOR_HOPS; hop += 1) {
    const fingerprint = hashParts(...sessionIds.toSorted(order));
    sessionIds = source.identities.map(({ userId, userHash }) =>
      hashParts(REFRESH_SUCCESSOR_LABEL, fingerprint, source.clientId!, userId, userHash).slice(
        0,
        SESSION_ID_LENGTH,
      ),
    );
    const successors = source.identities.map(({ userId, userHash }, index) => {
      const successor = candidates.get(sessionIds[index]!);
      return successor?.userId === userId && successor.userHash === userHash ? successor : undefined;
    });
    const hasForeignRoot = successors.some(
      (successor, index) =>
        successor && successor.lineageRootJti !== source.identities[index]!.lineageRootJti,
    );
    if (hasForeignRoot) return false;
    if (successors.every((successor) => successor !== undefined)) return true;
  }
  return false;
}

/** Whether the candidate is provably a later rotation of the source. */
export function isWorkspaceRefreshTokenSuccessor(candidateToken: string, sourceToken: string): boolean {
  if (!candidateToken || !sourceToken || candidateToken === sourceToken) return false;
  const candidate = decodeWorkspaceRefreshTokenMetadata(candidateToken);
  const source = decodeWorkspaceRefreshTokenMetadata(sourceToken);
  return (
    candidate.structurallyValid &&
    source.structurallyValid &&
    candidate.clientId === source.clientId &&
    candidate.identities.length === source.identities.length &&
    JTI_FINGERPRINT_ORDERS.some((order) => provesDeterministicSuccessor(candidate, source, order))
  );
}

/** Returns 1 if `left` is a later rotation of `right`, -1 for the reverse, and 0 if neither is provable. */
export function compareWorkspaceRefreshTokenFreshness(left: string, right: string): 1 | -1 | 0 {
  if (isWorkspaceRefreshTokenSuccessor(left, right)) return 1;
  return isWorkspaceRefreshTokenSuccessor(right, left) ? -1 : 0;
}

/** Returns a key shared by all tokens in a rotation chain. Never log it: it may contain the token itself. */
export function buildAccountRefreshLineageKey(refreshToken: string): string {
  const { identities } = decodeWorkspaceRefreshTokenMetadata(refreshToken);
  if (identities.length === 0) return `token:${refreshToken}`;
  const roots = new Set(identities.map((identity) => identity.lineageRootJti));
  return `lineage:${[...roots].sort(compareStringsAscending).join(",")}`;
}
