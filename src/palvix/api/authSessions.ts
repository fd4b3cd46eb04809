import * as z from "zod/mini";
import { t } from "../../i18n/translate.shared.ts";
import { MS_PER_SECOND } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import {
  type PalvixAccountList,
  parseBootstrapAccounts,
} from "../../palvixProtocol/bootstrapAccounts.shared.ts";
import { PALVIX_CLIENT_ID } from "../../palvixProtocol/clientRegistration.shared.ts";
import { isCompactPalvixJwt, resolveAccessTokenExpiry } from "../../palvixProtocol/jsonWebTokens.shared.ts";
import { isWorkspaceNativeRefreshTokenStructurallyUsable } from "../../palvixProtocol/refreshTokens.shared.ts";
import {
  isValidatedNativeRefreshSession,
  isValidatedPalvixAccessSession,
} from "../../palvixProtocol/sessionValidation.shared.ts";
import type { StoredAccount } from "../../store/accounts/accounts.shared.ts";
import {
  createPalvixApiError,
  getPalvixApiErrorCode,
  getPalvixApiErrorStatus,
  hasAuthRejectionStatus,
} from "./apiErrors.shared.ts";
import {
  createResponseError,
  getPalvixAuthEndpoint,
  JSON_REQUEST_HEADERS,
  type PalvixFetch,
  withPalvixApiResponse,
} from "./apiRequest.ts";
import {
  MAX_AUTH_RESPONSE_LENGTH,
  MAX_BOOTSTRAP_RESPONSE_LENGTH,
  readBoundedPalvixJson,
  readPalvixApiErrorResponse,
} from "./responseBodies.ts";
import { getRemainingTokenMs, getServiceTime, synchronizeServiceTime } from "./serviceTime.ts";

const logger = createLogger("palvix/api");

const OAUTH_TOKEN_API_PATH = "/api/v1/oauth/token";
const REFRESH_FAILED = "Failed to refresh session";

const tokenResponseSchema = z.object({
  access_token: z.string(),
  refresh_token: z.string(),
  user_hash: z.string(),
  expires_in: z.optional(z.number()),
});

const bootstrapSessionSchema = z.object({
  success: z.literal(true),
  data: z.nullish(
    z.object({
      token: z.nullish(
        z.object({
          access_token: z.nullish(z.string()),
          user_hash: z.nullish(z.string()),
          expires_in: z.nullish(z.number()),
        }),
      ),
      me: z.nullish(z.object({ user_hash: z.nullish(z.string()) })),
    }),
  ),
});

const accountListSchema = z.object({
  success: z.literal(true),
  data: z.object({ accounts: z.array(z.unknown()) }),
});

function logRefreshRejection(error: unknown): void {
  const code = getPalvixApiErrorCode(error);
  const isAboutToken = code === undefined || code.startsWith("REFRESH_TOKEN_") || code === "UNAUTHORIZED";
  if (hasAuthRejectionStatus(error) && isAboutToken) {
    logger.warn("Stored refresh token was rejected", { status: getPalvixApiErrorStatus(error), code });
  }
}

function resolveExpiry(accessToken: string, expiresIn: number | undefined): number {
  return expiresIn === undefined
    ? resolveAccessTokenExpiry(accessToken)
    : Date.now() + expiresIn * MS_PER_SECOND;
}

/** Spends the account's refresh token. Returns the account with its next tokens. */
export async function refreshSessionWithRefreshToken(
  account: StoredAccount,
  fetchImpl: PalvixFetch,
): Promise<StoredAccount> {
  const { refreshToken, userHash } = account;
  if (!isWorkspaceNativeRefreshTokenStructurallyUsable(refreshToken, userHash)) {
    throw createPalvixApiError(
      "Stored Zorbel refresh session is not a current native credential.",
      401,
      "LOCAL_REFRESH_TOKEN_UNUSABLE",
    );
  }
  const request = {
    method: "POST",
    headers: { ...JSON_REQUEST_HEADERS, "x-user": userHash },
    body: JSON.stringify({
      client_id: PALVIX_CLIENT_ID,
      grant_type: "refresh_token",
      refresh_token: refreshToken,
    }),
  };
  const endpoint = getPalvixAuthEndpoint(OAUTH_TOKEN_API_PATH);
  return withPalvixApiResponse(endpoint, request, "Session refresh", fetchImpl, async (response) => {
    if (!response.ok) {
      const summary = await readPalvixApiErrorResponse(response);
      const error = createResponseError(REFRESH_FAILED, response.status, summary);
      const isInvalidGrant = !summary.code && summary.oauthError === "invalid_grant";
      throw isInvalidGrant ? createPalvixApiError(error.message, 401, "REFRESH_TOKEN_INVALID") : error;
    }
    const body = await readBoundedPalvixJson(response, MAX_AUTH_RESPONSE_LENGTH);
    const tokens = tokenResponseSchema.safeParse(body).data;
    if (!tokens || !isValidatedNativeRefreshSession(tokens, userHash)) throw new Error(REFRESH_FAILED);
    synchronizeServiceTime(response.headers.get("date"));
    return {
      ...account,
      accessToken: tokens.access_token,
      refreshToken: tokens.refresh_token,
      expiresAt: resolveExpiry(tokens.access_token, tokens.expires_in),
    };
  }).catch((error) => {
    logRefreshRejection(error);
    throw error;
  });
}

function getPalvixBootstrapEndpoint(): string {
  return `${getPalvixAuthEndpoint("/api/v1/user/bootstrap")}?client_id=${PALVIX_CLIENT_ID}`;
}

function buildBootstrapRequest(accessToken: string, userHash: string): RequestInit {
  return {
    method: "GET",
    headers: { Accept: "application/json", Authorization: `Bearer ${accessToken}`, "x-user": userHash },
  };
}

/** Asks the service to confirm the account's access token. The service may answer with a newer one. */
export async function resolveSessionWithAccessToken(
  account: StoredAccount,
  fetchImpl: PalvixFetch,
): Promise<StoredAccount> {
  const { accessToken, userHash } = account;
  if (!accessToken) {
    throw createPalvixApiError(`${REFRESH_FAILED}: missing access token.`, 401, "ACCESS_TOKEN_NOT_DEFINED");
  }
  if (!isCompactPalvixJwt(accessToken, "access")) {
    throw createPalvixApiError("Stored Zorbel access session is invalid.", 409, "AUTH_TOKEN_INVALID");
  }
  if ((getRemainingTokenMs(accessToken) ?? Number.POSITIVE_INFINITY) <= 0) {
    throw createPalvixApiError(`${REFRESH_FAILED}: access token expired.`, 401, "ACCESS_TOKEN_EXPIRED");
  }
  const withToken = (token: string, expiresIn?: number): StoredAccount => ({
    ...account,
    accessToken: token,
    expiresAt: resolveExpiry(token, expiresIn),
  });
  const endpoint = getPalvixBootstrapEndpoint();
  const request = buildBootstrapRequest(accessToken, userHash);
  return withPalvixApiResponse(endpoint, request, "Session validation", fetchImpl, async (response) => {
    if (!response.ok) {
      const summary = await readPalvixApiErrorResponse(response);
      // The service accepted the access token, and only missed the refresh cookie that a browser would send.
      if (response.status === 401 && summary.code === "REFRESH_TOKEN_NOT_DEFINED")
        return withToken(accessToken);
      throw createResponseError(REFRESH_FAILED, response.status, summary);
    }
    const body = await readBoundedPalvixJson(response, MAX_BOOTSTRAP_RESPONSE_LENGTH);
    const answer = bootstrapSessionSchema.safeParse(body).data;
    if (!answer) throw new Error(REFRESH_FAILED);

    const { token, me } = answer.data ?? {};
    const answeredHash = token?.user_hash ?? me?.user_hash;
    if (answeredHash && answeredHash !== userHash) {
      throw createPalvixApiError(
        "Bootstrap returned a session for a different account.",
        409,
        "USER_HASH_MISMATCH",
      );
    }
    const resolvedToken = token?.access_token ?? accessToken;
    const expiresIn = token?.expires_in ?? undefined;
    const validation = { fresh: Boolean(token?.access_token), nowMs: getServiceTime() };
    if (!isValidatedPalvixAccessSession(resolvedToken, userHash, expiresIn, validation)) {
      throw createPalvixApiError("Bootstrap returned an invalid access token.", 409, "AUTH_TOKEN_INVALID");
    }
    return withToken(resolvedToken, expiresIn);
  });
}

export function getAccountsDirect(
  accessToken: string,
  userHash: string,
  fetchImpl: PalvixFetch,
): Promise<PalvixAccountList> {
  const endpoint = getPalvixBootstrapEndpoint();
  const request = buildBootstrapRequest(accessToken, userHash);
  return withPalvixApiResponse(endpoint, request, "Account loading", fetchImpl, async (response) => {
    if (!response.ok) {
      const { message } = await readPalvixApiErrorResponse(response);
      const text = message ? `Failed to fetch accounts: ${message}` : t("login.error.serverMessage");
      throw createPalvixApiError(text, response.status);
    }
    const body = await readBoundedPalvixJson(response, MAX_BOOTSTRAP_RESPONSE_LENGTH);
    const list = accountListSchema.safeParse(body).data;
    if (!list) throw new Error("Account response is malformed");
    return { success: true, data: { accounts: parseBootstrapAccounts(list.data.accounts) } };
  });
}
