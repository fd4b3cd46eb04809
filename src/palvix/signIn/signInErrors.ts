import { t } from "../../i18n/translate.shared.ts";
import { createAbortError, createNamedError } from "../../lang/errors.shared.ts";
import { omitUndefined } from "../../lang/records.shared.ts";
import { getErrorCode } from "../../lang/values.shared.ts";

export const SIGN_IN_CANCELLED_MESSAGE = "Zorbel sign-in was cancelled.";

const SAFE_DIAGNOSTIC_ERROR_NAMES: ReadonlySet<string> = new Set([
  "AbortError",
  "Error",
  "FetchError",
  "NetworkError",
  "SyntaxError",
  "TimeoutError",
  "TypeError",
]);

const SAFE_DIAGNOSTIC_CAUSE_CODES: ReadonlySet<string> = new Set([
  "ECONNABORTED",
  "ECONNREFUSED",
  "ECONNRESET",
  "EHOSTUNREACH",
  "ENETDOWN",
  "ENETUNREACH",
  "ENOTFOUND",
  "ETIMEDOUT",
  "ERR_CONNECTION_CLOSED",
  "ERR_CONNECTION_REFUSED",
  "ERR_CONNECTION_RESET",
  "ERR_FAILED",
  "ERR_INTERNET_DISCONNECTED",
  "ERR_NAME_NOT_RESOLVED",
  "ERR_NETWORK_CHANGED",
  "ERR_PROXY_CONNECTION_FAILED",
  "UND_ERR_CONNECT_TIMEOUT",
  "UND_ERR_HEADERS_TIMEOUT",
  "UND_ERR_SOCKET",
]);

const RECOVERY_ELIGIBLE_EXCHANGE_STATUSES: readonly number[] = [408, 409, 425];

type ExchangeCategory =
  | "transport"
  | "http-response"
  | "malformed-response"
  | "incomplete-response"
  | "oversized-response"
  | "protocol"
  | "timeout"
  | "identity-mismatch";

type ResponseContentType = "missing" | "json" | "html" | "text" | "other";

/** Diagnostics from fixed vocabularies, which cannot contain a code, a token or a URL. */
export interface OAuthErrorMetadata {
  readonly exchangeCategory?: ExchangeCategory;
  readonly responseStatus?: number;
  readonly responseContentType?: ResponseContentType;
  readonly causeCode?: string;
  readonly diagnosticErrorName?: string;
}

class AuthCallbackError extends Error {
  override readonly name = "OAuthError";
  /** True if the same operation may succeed when it is tried again. */
  readonly retryable: boolean;

  constructor(message: string, retryable: boolean) {
    super(message);
    this.retryable = retryable;
  }
}

/** A failed sign-in. It never holds the underlying error, so it is safe to log whole. */
export type OAuthError = AuthCallbackError & OAuthErrorMetadata;

export function createAuthCallbackError(
  message: string,
  retryable = false,
  metadata: OAuthErrorMetadata = {},
): OAuthError {
  return Object.assign(new AuthCallbackError(message, retryable), metadata);
}

export function isAuthCallbackError(error: unknown): error is OAuthError {
  return error instanceof AuthCallbackError;
}

export function isRetryableAuthCallbackError(error: unknown): boolean {
  return isAuthCallbackError(error) && error.retryable;
}

export function createTimeoutError(message: string): Error {
  return createNamedError("TimeoutError", message);
}

/** True if the user did not finish the sign-in in the browser in time. */
export function isSignInTimeout(error: unknown): boolean {
  return error instanceof Error && error.name === "TimeoutError";
}

/** Returns the error for the `error` parameter of a sign-in callback. */
export function createProviderOutcomeError(outcome: string): Error {
  if (outcome === "access_denied") return createAbortError(SIGN_IN_CANCELLED_MESSAGE);
  const isUnlinked = outcome === "oauth_link_requires_signin";
  return createAuthCallbackError(
    t(isUnlinked ? "login.error.microsoftNotLinked" : "login.error.providerFailed"),
  );
}

export function isRetryableExchangeStatus(status: number): boolean {
  return RECOVERY_ELIGIBLE_EXCHANGE_STATUSES.includes(status) || status === 429 || status >= 500;
}

/** True if the service may have created the session although no usable answer arrived. */
export function canUseExchangeRecoveryWindow(error: unknown): boolean {
  if (!isAuthCallbackError(error)) return false;
  const { exchangeCategory: category, responseStatus = 0 } = error;
  if (category === "http-response") return RECOVERY_ELIGIBLE_EXCHANGE_STATUSES.includes(responseStatus);
  return category === "malformed-response" || category === "timeout" || category === "transport";
}

function getSafeErrorName(error: unknown): string {
  return error instanceof Error && SAFE_DIAGNOSTIC_ERROR_NAMES.has(error.name) ? error.name : "Error";
}

/** Electron's `net.fetch` gives its errors no `cause`, and names the code in the message. */
function getCauseCode(error: Error): string | undefined {
  return /^net::(ERR_\w+)$/.exec(error.message)?.[1] ?? getErrorCode(error.cause);
}

export function getUnderlyingErrorMetadata(error: unknown): OAuthErrorMetadata {
  const diagnosticErrorName = getSafeErrorName(error);
  const causeCode = error instanceof Error ? getCauseCode(error) : undefined;
  const isSafe = causeCode !== undefined && SAFE_DIAGNOSTIC_CAUSE_CODES.has(causeCode);
  return isSafe ? { causeCode, diagnosticErrorName } : { diagnosticErrorName };
}

export function getResponseContentType(response: Response): ResponseContentType {
  const type = response.headers.get("content-type")?.toLowerCase();
  if (!type) return "missing";
  if (type.includes("json")) return "json";
  if (type.includes("html")) return "html";
  return type.startsWith("text/") ? "text" : "other";
}

/** Returns the fields to log for a failed exchange attempt. */
export function getExchangeErrorMetadata(error: unknown) {
  const metadata: OAuthErrorMetadata = isAuthCallbackError(error) ? error : {};
  const { causeCode, diagnosticErrorName, exchangeCategory, responseContentType, responseStatus } = metadata;
  const errorName = diagnosticErrorName ?? getSafeErrorName(error);
  return omitUndefined({ causeCode, errorName, exchangeCategory, responseContentType, responseStatus });
}
