import * as z from "zod/mini";
import { MS_PER_MINUTE, MS_PER_SECOND, SECONDS_PER_DAY } from "../lang/time.shared.ts";
import { isBoundedString } from "../lang/values.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";

// This module decodes tokens without verifying them. Signatures are checked once, in the sign-in exchange.

const logger = createLogger("palvix/jwt");

export const MAX_PALVIX_ACCESS_TOKEN_LENGTH = 4096;
export const MAX_PALVIX_REFRESH_TOKEN_LENGTH = 3500;
const COMPACT_JWT_PATTERN = /^[\w-]+\.[\w-]+\.[\w-]+$/;
const DEFAULT_ACCESS_TOKEN_TTL_MS = 30 * MS_PER_MINUTE;
/** How far the lifetime reported by the service (`expires_in`) may exceed the token's own. */
const REPORTED_LIFETIME_TOLERANCE_SECONDS = 60;

export type TokenKind = "access" | "refresh";

/** Schema for reading the claims without validating them. */
export const jwtClaimsRecord = z.record(z.string(), z.unknown());

export function isBoundedPalvixAuthToken(value: unknown, kind: TokenKind): value is string {
  const maxLength = kind === "access" ? MAX_PALVIX_ACCESS_TOKEN_LENGTH : MAX_PALVIX_REFRESH_TOKEN_LENGTH;
  return isBoundedString(value, maxLength, false);
}

export function isCompactPalvixJwt(value: unknown, kind: TokenKind): value is string {
  return isBoundedPalvixAuthToken(value, kind) && COMPACT_JWT_PATTERN.test(value);
}

function decodeBase64UrlText(text: string): string {
  const binary = atob(text.replaceAll("-", "+").replaceAll("_", "/"));
  // A start decodes about a hundred tokens. `Uint8Array.from` would take several times as long.
  const bytes = new Uint8Array(binary.length);
  for (let index = 0; index < binary.length; index += 1) bytes[index] = binary.charCodeAt(index);
  return new TextDecoder().decode(bytes);
}

export function decodeJwtPayload<Schema extends z.ZodMiniType>(
  token: unknown,
  schema: Schema,
  kind: TokenKind = "access",
): z.output<Schema> | null {
  if (!isCompactPalvixJwt(token, kind)) return null;
  try {
    return schema.parse(JSON.parse(decodeBase64UrlText(token.split(".")[1]!)));
  } catch {
    // Do not log the error: its message may contain claims.
    logger.warn("Failed to decode JWT payload");
    return null;
  }
}

export function decodeJwtExpiryMs(token: unknown): number | null {
  const expiry = decodeJwtPayload(token, jwtClaimsRecord)?.exp;
  return typeof expiry === "number" && Number.isFinite(expiry) ? expiry * MS_PER_SECOND : null;
}

export function resolveAccessTokenExpiry(accessToken: string, nowMs = Date.now()): number {
  return decodeJwtExpiryMs(accessToken) ?? nowMs + DEFAULT_ACCESS_TOKEN_TTL_MS;
}

export interface TokenLifetime {
  readonly iat: number;
  readonly exp: number;
}

/** Ignores the local clock, so that a newly issued token is accepted even if the clock is wrong. */
export function hasSafeFreshTokenLifetime(
  { iat, exp }: TokenLifetime,
  maxTtlSeconds: number,
  reportedTtlSeconds?: number,
): boolean {
  const ttl = exp - iat;
  if (ttl <= 0 || ttl > maxTtlSeconds) return false;
  return (
    reportedTtlSeconds === undefined ||
    (Number.isSafeInteger(reportedTtlSeconds) &&
      reportedTtlSeconds > 0 &&
      reportedTtlSeconds <= SECONDS_PER_DAY &&
      reportedTtlSeconds <= ttl + REPORTED_LIFETIME_TOLERANCE_SECONDS)
  );
}

export function hasSafeTokenLifetime(
  lifetime: TokenLifetime,
  maxTtlSeconds: number,
  reportedTtlSeconds?: number,
  nowMs = Date.now(),
): boolean {
  const remaining = lifetime.exp - Math.floor(nowMs / MS_PER_SECOND);
  return (
    hasSafeFreshTokenLifetime(lifetime, maxTtlSeconds, reportedTtlSeconds) &&
    remaining > 0 &&
    (reportedTtlSeconds ?? 0) <= remaining + REPORTED_LIFETIME_TOLERANCE_SECONDS
  );
}
