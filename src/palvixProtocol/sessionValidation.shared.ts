import { SECONDS_PER_DAY } from "../lang/time.shared.ts";
import { PALVIX_CLIENT_ID } from "./clientRegistration.shared.ts";
import {
  decodeJwtPayload,
  hasSafeFreshTokenLifetime,
  hasSafeTokenLifetime,
  isCompactPalvixJwt,
} from "./jsonWebTokens.shared.ts";
import { decodeWorkspaceRefreshTokenMetadata } from "./refreshTokens.shared.ts";
import {
  type ClaimIdentity,
  haveSameIdentities,
  nativeAccessClaimsSchema,
  nativeRefreshClaimsSchema,
  USER_HASH_PATTERN,
} from "./tokenClaims.shared.ts";

const MAX_ACCESS_TOKEN_TTL_SECONDS = SECONDS_PER_DAY;
const MAX_REFRESH_TOKEN_TTL_SECONDS = 370 * SECONDS_PER_DAY;

function decodeOwnRefreshClaims(refreshToken: string) {
  const claims = decodeJwtPayload(refreshToken, nativeRefreshClaimsSchema, "refresh");
  const isOwn =
    claims?.client_id === PALVIX_CLIENT_ID &&
    hasSafeFreshTokenLifetime(claims, MAX_REFRESH_TOKEN_TTL_SECONDS);
  return isOwn ? claims : null;
}

const includesUser = (identities: readonly ClaimIdentity[], userHash: string) =>
  identities.some((identity) => identity.user_hash === userHash);

/** Parses `sub` as a canonical decimal user id. Returns undefined for anything else, such as "042". */
function parseSubject(subject: unknown): number | undefined {
  if (typeof subject !== "string" || !/^(?:0|[1-9]\d*)$/.test(subject)) return undefined;
  return Number.isSafeInteger(Number(subject)) ? Number(subject) : undefined;
}

/** Whether an access token was issued to this application for the expected account. */
export function hasBoundAccessTokenIdentity(accessToken: string, userHash: string): boolean {
  const claims = decodeJwtPayload(accessToken, nativeAccessClaimsSchema);
  if (claims?.client_id !== PALVIX_CLIENT_ID) return false;
  if (!hasSafeFreshTokenLifetime(claims, MAX_ACCESS_TOKEN_TTL_SECONDS)) return false;

  const directHashes = [claims.user_hash, claims.userHash].filter((hash) => hash !== undefined);
  if (directHashes.some((hash) => hash !== userHash) || !USER_HASH_PATTERN.test(userHash)) return false;

  const identities = claims.users ?? claims.jti ?? [];
  const subject = parseSubject(claims.sub);
  if (subject === undefined) return directHashes.length > 0 || includesUser(identities, userHash);
  const subjects = identities.filter((identity) => identity.user_id === subject);
  return subjects.length > 0 && subjects.every((identity) => identity.user_hash === userHash);
}

export function hasBoundRefreshTokenIdentity(refreshToken: string, userHash: string): boolean {
  const claims = decodeOwnRefreshClaims(refreshToken);
  return claims !== null && includesUser(Object.values(claims.jti), userHash);
}

/** True if both tokens list exactly the same accounts. */
export function hasConsistentTokenIdentities(accessToken: string, refreshToken: string): boolean {
  const access = decodeJwtPayload(accessToken, nativeAccessClaimsSchema);
  const refresh = decodeJwtPayload(refreshToken, nativeRefreshClaimsSchema, "refresh");
  if (!access || !refresh) return false;
  return haveSameIdentities(access.users ?? access.jti ?? [], Object.values(refresh.jti));
}

export interface AccessSessionOptions {
  /** Set for a token that was just issued, to skip the check against the local clock. */
  readonly fresh?: boolean;
  readonly nowMs?: number;
}

export function isValidatedPalvixAccessSession(
  accessToken: string,
  userHash: string,
  expiresIn?: number,
  { fresh = false, nowMs }: AccessSessionOptions = {},
): boolean {
  const claims = decodeJwtPayload(accessToken, nativeAccessClaimsSchema);
  // A session requires the `users` claim; identities in `jti` alone are not enough.
  if (!claims?.users || claims.client_id !== PALVIX_CLIENT_ID || !USER_HASH_PATTERN.test(userHash))
    return false;
  const hasSafeLifetime = fresh
    ? hasSafeFreshTokenLifetime(claims, MAX_ACCESS_TOKEN_TTL_SECONDS, expiresIn)
    : hasSafeTokenLifetime(claims, MAX_ACCESS_TOKEN_TTL_SECONDS, expiresIn, nowMs);
  return hasSafeLifetime && includesUser(claims.users, userHash);
}

/** The service's response to a token refresh. */
export interface TokenResponse {
  readonly access_token: string;
  readonly refresh_token: string;
  readonly user_hash: string;
  readonly expires_in?: number;
}

export function isValidatedNativeRefreshSession(response: TokenResponse, userHash: string): boolean {
  const { access_token: accessToken, refresh_token: refreshToken, expires_in: expiresIn } = response;
  return (
    response.user_hash === userHash &&
    isValidatedPalvixAccessSession(accessToken, userHash, expiresIn, { fresh: true }) &&
    isCompactPalvixJwt(refreshToken, "refresh") &&
    hasBoundRefreshTokenIdentity(refreshToken, userHash) &&
    decodeWorkspaceRefreshTokenMetadata(refreshToken).structurallyValid &&
    hasConsistentTokenIdentities(accessToken, refreshToken)
  );
}
