/*
 * Turns the answer to a code exchange into a session, or into an error that says whether a retry
 * makes sense. The work is split in two so that the caller can note the session before it is
 * judged. `readMintedSession` checks only the form of the answer and its tokens.
 * `acceptMintedSession` then compares the tokens with the account and the lifetime. It does not
 * check signatures, so the caller has to verify those first.
 */
import * as z from "zod/mini";
import { t } from "../../../i18n/translate.shared.ts";
import { MS_PER_SECOND, SECONDS_PER_DAY } from "../../../lang/time.shared.ts";
import { isRecord } from "../../../lang/values.shared.ts";
import {
  decodeJwtPayload,
  hasSafeFreshTokenLifetime,
  isCompactPalvixJwt,
} from "../../../palvixProtocol/jsonWebTokens.shared.ts";
import {
  hasBoundAccessTokenIdentity,
  hasBoundRefreshTokenIdentity,
  hasConsistentTokenIdentities,
} from "../../../palvixProtocol/sessionValidation.shared.ts";
import { nativeAccessClaimsSchema } from "../../../palvixProtocol/tokenClaims.shared.ts";
import { readBoundedJsonResponse } from "../../api/responseBodies.ts";
import {
  createAuthCallbackError,
  getResponseContentType,
  getUnderlyingErrorMetadata,
  isRetryableExchangeStatus,
  type OAuthError,
  type OAuthErrorMetadata,
} from "../signInErrors.ts";

const MAX_APP_AUTH_EXCHANGE_RESPONSE_LENGTH = 65_536;

/** The tokens of a session that now exists at the service, whether or not the app accepts it. */
export interface MintedSession {
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly userHash: string;
}

export interface ExchangedSession extends MintedSession {
  /** The exchange returns no email address. It comes with the account list. */
  readonly email: null;
  /**
   * Milliseconds since the epoch, unlike the service's `expires_in`, which counts seconds.
   */
  readonly expiresAt: number;
}

const presentText = z.string().check(z.minLength(1));

const sessionResponseSchema = z.object({
  success: z.literal(true),
  data: z.object({
    access_token: presentText,
    refresh_token: presentText,
    user_hash: presentText,
    // Checked later: a session with a bad lifetime exists all the same and must be revoked.
    expires_in: z.optional(z.unknown()),
  }),
});

export function createExchangeFailedError(retryable: boolean, metadata: OAuthErrorMetadata): OAuthError {
  return createAuthCallbackError(t("login.error.exchangeFailed"), retryable, metadata);
}

function readExchangeJson(response: Response): Promise<unknown> {
  return readBoundedJsonResponse(
    response,
    MAX_APP_AUTH_EXCHANGE_RESPONSE_LENGTH,
    () => new Error("Zorbel sign-in exchange returned an oversized response."),
  );
}

async function isHandoffExpired(response: Response): Promise<boolean> {
  // A body that can't be read counts as not expired, and the status code alone then decides.
  const body = await readExchangeJson(response).catch(() => undefined);
  const errors = isRecord(body) && Array.isArray(body.errors) ? body.errors : [];
  return errors.some((entry) => isRecord(entry) && entry.key === "APP_AUTH_HANDOFF_EXPIRED");
}

/** Returns the unverified session in an exchange response, or throws an `OAuthError`. */
export async function readMintedSession(
  response: Response,
): Promise<{ session: MintedSession; expiresIn: unknown }> {
  const received = { responseContentType: getResponseContentType(response), responseStatus: response.status };
  if (!response.ok) {
    const metadata = { ...received, exchangeCategory: "http-response" } as const;
    // The error key goes before the status. A 409 would be retried, but with this key it is final,
    // since a new attempt would send the same expired code.
    throw (await isHandoffExpired(response))
      ? createAuthCallbackError(t("login.error.handoffExpired"), false, metadata)
      : createExchangeFailedError(isRetryableExchangeStatus(response.status), metadata);
  }

  const malformed = { ...received, exchangeCategory: "malformed-response" } as const;
  // The service may have created a session although its answer can't be read, so the failure is
  // retryable.
  const body = await readExchangeJson(response).catch((error) => {
    throw createExchangeFailedError(true, { ...malformed, ...getUnderlyingErrorMetadata(error) });
  });
  if (!isRecord(body)) throw createExchangeFailedError(true, malformed);
  const data = sessionResponseSchema.safeParse(body).data?.data;
  // An explicit `success: false` is a refusal and final. With `success: true` and an empty
  // `refresh_token` the answer is merely incomplete, and the request may be repeated.
  if (!data)
    throw createExchangeFailedError(body.success !== false, { exchangeCategory: "incomplete-response" });

  const { access_token: accessToken, refresh_token: refreshToken, user_hash: userHash } = data;
  if (!isCompactPalvixJwt(accessToken, "access") || !isCompactPalvixJwt(refreshToken, "refresh")) {
    throw createAuthCallbackError("Zorbel sign-in exchange returned an oversized session.", false, {
      exchangeCategory: "oversized-response",
    });
  }
  return { session: { accessToken, refreshToken, userHash }, expiresIn: data.expires_in };
}

/**
 * Ties each token to the account hash and then the two tokens to each other, because two tokens
 * can each fit the hash and still not belong together.
 */
function hasBoundExchangedIdentity({ accessToken, refreshToken, userHash }: MintedSession): boolean {
  return (
    hasBoundAccessTokenIdentity(accessToken, userHash) &&
    hasBoundRefreshTokenIdentity(refreshToken, userHash) &&
    hasConsistentTokenIdentities(accessToken, refreshToken)
  );
}

/**
 * The type predicate lets `acceptMintedSession` calculate with `expiresIn`, which has been
 * `unknown` since the answer was parsed. A missing lifetime fails here and not in the schema.
 */
function hasValidExchangedLifetime(accessToken: string, expiresIn: unknown): expiresIn is number {
  const claims = decodeJwtPayload(accessToken, nativeAccessClaimsSchema);
  return (
    typeof expiresIn === "number" &&
    claims !== null &&
    hasSafeFreshTokenLifetime(claims, SECONDS_PER_DAY, expiresIn)
  );
}

/** Throws unless both tokens belong to the session's account and the lifetime is within bounds. */
export function acceptMintedSession(session: MintedSession, expiresIn: unknown): ExchangedSession {
  if (!hasBoundExchangedIdentity(session) || !hasValidExchangedLifetime(session.accessToken, expiresIn)) {
    throw createAuthCallbackError("Zorbel sign-in returned an unbound or mismatched session.", false, {
      exchangeCategory: "identity-mismatch",
    });
  }
  // Counted from the moment of acceptance by the local clock. With the clock at 0, an `expiresIn`
  // of 3660 gives 3,660,000.
  return { ...session, email: null, expiresAt: Date.now() + expiresIn * MS_PER_SECOND };
}
