/*
 * Redeems the one-time code of a desktop sign-in for a session, and repeats the request when the
 * failure may be temporary or the answer may have been lost. One attempt sends the code, reads the
 * new session, reports it through `onMinted`, and then verifies its signatures, identity and
 * lifetime. `retryExchange` decides from the error whether another attempt follows. A session that
 * was created but will not be adopted is filed under the error that ends the exchange, and the
 * caller collects it with `takeUnadoptedAppAuthExchangeSession` in order to revoke it.
 */
import { createAbortError } from "../../../lang/errors.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { DESKTOP_APP_AUTH_HANDLER } from "../../../palvixProtocol/appLinks.shared.ts";
import { isRedirectedResponse, JSON_REQUEST_HEADERS, type PalvixFetch } from "../../api/apiRequest.ts";
import {
  canUseExchangeRecoveryWindow,
  createAuthCallbackError,
  getExchangeErrorMetadata,
  getUnderlyingErrorMetadata,
  isAuthCallbackError,
  isRetryableAuthCallbackError,
} from "../signInErrors.ts";
import {
  acceptMintedSession,
  createExchangeFailedError,
  type ExchangedSession,
  type MintedSession,
  readMintedSession,
} from "./exchangeResponse.ts";
import { createAuthKeyLoader } from "./signingKeys.ts";
import { verifyDesktopAppAuthTokenSignatures } from "./tokenSignatures.ts";

const logger = createLogger("palvix/oauth");

const APP_AUTH_EXCHANGE_PATH = "/api/v1/oauth/app-auth-session/exchange";
const APP_AUTH_EXCHANGE_TIMEOUT_MS = 15_000;
const APP_AUTH_EXCHANGE_PRIMARY_ATTEMPTS = 4;
/** Extra attempts after a lost answer. The service answers the same request with the same session. */
const APP_AUTH_EXCHANGE_RECOVERY_ATTEMPTS = 3;
const APP_AUTH_EXCHANGE_MAX_ATTEMPTS =
  APP_AUTH_EXCHANGE_PRIMARY_ATTEMPTS + APP_AUTH_EXCHANGE_RECOVERY_ATTEMPTS;
/**
 * Entry n - 1 is the wait after attempt n, so seven attempts need six entries. If each attempt
 * fails at once, they start at 0, 500, 2000, 6000, 14,000, 22,000 and again 22,000 ms.
 */
const APP_AUTH_EXCHANGE_RETRY_DELAYS_MS = [500, 1500, 4000, 8000, 8000, 0];

export interface ExchangeRequest {
  readonly appHandler: string;
  readonly codeVerifier: string;
  readonly exchangeNonce: string;
  readonly provider: string;
  readonly refreshDeliveryVerifier: string;
  readonly rootDomain: string;
  readonly state: string;
  /** May be set while the exchange runs. The current attempt then finishes, and no further one starts. */
  readonly cancelledAt?: number;
}

export type ExchangeCode = (
  request: ExchangeRequest,
  code: string,
  signal: AbortSignal,
) => Promise<ExchangedSession>;

/** Kept beside the error and not on it, so that logging the error cannot leak the tokens. */
const unadoptedExchangeSessions = new WeakMap<Error, MintedSession>();

/** Returns, once, the session that a failed exchange left at the service. The caller must revoke it. */
export function takeUnadoptedAppAuthExchangeSession(error: unknown): MintedSession | undefined {
  if (!(error instanceof Error)) return undefined;
  const session = unadoptedExchangeSessions.get(error);
  unadoptedExchangeSessions.delete(error);
  return session;
}

const createExchangeCancelledError = () => createAbortError("Zorbel sign-in exchange was cancelled.");

/** Returns the function that redeems a sign-in's one-time code for a verified session. */
export function createCodeExchange(fetchImpl: PalvixFetch): ExchangeCode {
  // Created once per returned function, so that its exchanges share one key cache.
  const loadAuthKeys = createAuthKeyLoader(fetchImpl);

  async function exchangeDesktopAppAuthCodeOnce(
    request: ExchangeRequest,
    code: string,
    cancellation: AbortSignal,
    onMinted: (session: MintedSession) => void,
  ): Promise<ExchangedSession> {
    if (request.appHandler !== DESKTOP_APP_AUTH_HANDLER) {
      throw createProtocolError("Zorbel sign-in rejected a mismatched desktop callback binding.");
    }
    // Kept apart from `cancellation` so that the `catch` block can tell a timeout from a cancelled
    // sign-in. The deadline covers the whole attempt, including the loading of keys.
    const attempt = new AbortController();
    const signal = AbortSignal.any([cancellation, attempt.signal]);
    const deadline = setTimeout(() => attempt.abort(), APP_AUTH_EXCHANGE_TIMEOUT_MS);
    try {
      const { session, expiresIn } = await readMintedSession(
        await sendCode(request, code, signal, fetchImpl),
      );
      // Must come before the checks below. The session exists at the service by now, so if a check
      // fails it still has to be revoked.
      onMinted(session);
      const tokens = { ...session, rootDomain: request.rootDomain, signal };
      await verifyDesktopAppAuthTokenSignatures(tokens, loadAuthKeys).catch((error) => {
        // Keys that did not arrive say nothing about the token, so that error keeps its own retry
        // flag. Anything else counts as a bad signature and is final.
        if (isAuthCallbackError(error)) throw error;
        throw createAuthCallbackError("Zorbel sign-in returned a session with an invalid signature.", false, {
          exchangeCategory: "protocol",
          ...getUnderlyingErrorMetadata(error),
        });
      });
      return acceptMintedSession(session, expiresIn);
    } catch (error) {
      // The order matters. An abort also surfaces as a failed request, possibly already wrapped as
      // a retryable transport error, so both signals are consulted before the error itself.
      if (cancellation.aborted) throw createExchangeCancelledError();
      if (attempt.signal.aborted) throw createExchangeFailedError(true, { exchangeCategory: "timeout" });
      if (isAuthCallbackError(error)) throw error;
      throw createExchangeFailedError(true, {
        exchangeCategory: "transport",
        ...getUnderlyingErrorMetadata(error),
      });
    } finally {
      clearTimeout(deadline);
      // Cancels whatever still uses the signal, such as a response body that was left unread. It
      // runs after the `catch` block, so it is not mistaken for a timeout.
      attempt.abort();
    }
  }

  return async function exchangeDesktopAppAuthCode(request, code, cancellation) {
    // Survives across attempts. If the first attempt creates a session and the last one fails with
    // a 503, the session from the first is still known.
    let minted: MintedSession | undefined;
    const rememberMinted = (session: MintedSession) => {
      minted = session;
    };
    try {
      return await retryExchange(request, cancellation, () =>
        exchangeDesktopAppAuthCodeOnce(request, code, cancellation, rememberMinted),
      );
    } catch (error) {
      // After a retryable failure the session may still be adopted, when the exchange is resumed.
      const isAbandoned = request.cancelledAt !== undefined || !isRetryableAuthCallbackError(error);
      if (minted && isAbandoned && error instanceof Error) unadoptedExchangeSessions.set(error, minted);
      throw error;
    }
  };
}

function createProtocolError(message: string): Error {
  return createAuthCallbackError(message, false, { exchangeCategory: "protocol" });
}

async function sendCode(
  request: ExchangeRequest,
  code: string,
  signal: AbortSignal,
  fetchImpl: PalvixFetch,
): Promise<Response> {
  const url = `https://${request.rootDomain}${APP_AUTH_EXCHANGE_PATH}`;
  const response = await fetchImpl(url, {
    method: "POST",
    headers: JSON_REQUEST_HEADERS,
    body: JSON.stringify({
      app_handler: request.appHandler,
      code,
      code_verifier: request.codeVerifier,
      exchange_nonce: request.exchangeNonce,
      refresh_delivery_verifier: request.refreshDeliveryVerifier,
      state: request.state,
    }),
    credentials: "omit",
    redirect: "error",
    signal,
  });
  if (isRedirectedResponse(response, url)) {
    throw createProtocolError("Zorbel sign-in blocked a redirected code exchange.");
  }
  return response;
}

async function retryExchange(
  request: ExchangeRequest,
  cancellation: AbortSignal,
  runAttempt: () => Promise<ExchangedSession>,
): Promise<ExchangedSession> {
  // Already set if the exchange was cancelled in an earlier run and is resumed to revoke its session.
  const { cancelledAt } = request;
  let maxAttempts = APP_AUTH_EXCHANGE_PRIMARY_ATTEMPTS;
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await runAttempt();
    } catch (error) {
      if (cancellation.aborted) throw error;
      // The limit rises from 4 to 7 and is not lowered again. A timeout on attempt 2 therefore
      // allows attempt 7 even if the others end in 503.
      if (canUseExchangeRecoveryWindow(error)) maxAttempts = APP_AUTH_EXCHANGE_MAX_ATTEMPTS;
      const willRetry = isRetryableAuthCallbackError(error) && attempt < maxAttempts;
      logger.warn("Native session exchange attempt failed", {
        ...getExchangeErrorMetadata(error),
        attempt,
        phase: attempt <= APP_AUTH_EXCHANGE_PRIMARY_ATTEMPTS ? "primary" : "recovery",
        provider: request.provider,
        willRetry,
      });
      if (!willRetry) throw error;
      const delay = APP_AUTH_EXCHANGE_RETRY_DELAYS_MS[attempt - 1];
      if (delay) await waitBeforeRetry(delay, cancellation);
      // Compared with the value at the start and not with `undefined`, so that a resumed exchange
      // that was cancelled earlier can still retry. A change during the attempt or the wait ends
      // the loop here.
      if (request.cancelledAt !== cancelledAt) throw error;
    }
  }
}

function waitBeforeRetry(delayMs: number, cancellation: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const cancel = () => {
      clearTimeout(timer);
      reject(createExchangeCancelledError());
    };
    const timer = setTimeout(() => {
      // The signal outlives the wait, so without this each retry would leave a listener behind.
      cancellation.removeEventListener("abort", cancel);
      resolve();
    }, delayMs).unref();
    // An already aborted signal would not fire this event. `retryExchange` checks `aborted` just
    // before, with no `await` in between.
    cancellation.addEventListener("abort", cancel, { once: true });
  });
}
