/*
 * Starts browser sign-ins and ends those that are cancelled or cannot be shown. An attempt first
 * finds a way back for the callback, then saves its checkpoint, joins `pending` and is handed to
 * the presenter, in that order. Its promise is settled later through the request's `resolve` or
 * `reject`, which also inform the presenter. `startingCount` and `pending` together keep the
 * loopback server alive, and the cancellation generation reaches attempts that are not in
 * `pending` yet.
 */
import { randomBytes, randomUUID } from "node:crypto";
import { app } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { createAbortError } from "../../lang/errors.shared.ts";
import { sha256Base64Url } from "../../lang/sha256.shared.ts";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { DESKTOP_APP_AUTH_HANDLER } from "../../palvixProtocol/appLinks.shared.ts";
import { isDesktopAppAuthProtocolRegistered } from "../../platform/protocolRegistration.ts";
import { isCredentialStoreUsable } from "../../state/credentials/protectedValues.ts";
import { openExternal } from "../../state/settings/externalProtocols.ts";
import type { AppAuthLoopback } from "./loopback/loopbackServer.ts";
import { type DesktopAppAuthSession, type PalvixOAuthRequest, PendingSignIns } from "./pendingSignIns.ts";
import { createSignInSaveError, type SignInCheckpoint, writeOAuthCheckpoint } from "./signInCheckpoints.ts";
import { SIGN_IN_CANCELLED_MESSAGE } from "./signInErrors.ts";
import {
  buildPalvixOAuthUrl,
  type PalvixOAuthProvider,
  resolvePalvixOAuthRootDomain,
} from "./signInUrls.shared.ts";

const logger = createLogger("palvix/oauth");

export const DESKTOP_APP_AUTH_TIMEOUT_MS = 25 * MS_PER_MINUTE;

/** Shows a sign-in URL to the user. */
export interface PalvixOAuthPresenter {
  /**
   * The promise covers showing the URL, not signing in. A rejection ends the sign-in unless its
   * exchange has begun.
   */
  present(
    url: string,
    signIn: { readonly provider: PalvixOAuthProvider; readonly state: string },
  ): Promise<void>;
  /** Called when the sign-in has ended, in any way. */
  onSettled?(state: string): void;
}

/** Starts and cancels browser sign-ins. Their callbacks are handled in `signInCallbacks.ts`. */
export function createSignInAttempts(loopback: AppAuthLoopback) {
  // The callback must not run inside this constructor: `pending` and `startingCount` are not
  // initialised yet, and reading them would throw.
  const pending = new PendingSignIns(releaseIdleLoopback);
  let palvixOAuthPresenter: PalvixOAuthPresenter = { present: (url) => openExternal(url) };
  let oauthCancellationGeneration = 0;
  /** Attempts that need the loopback server but are not in `pending` yet. */
  let startingCount = 0;

  function releaseIdleLoopback(): void {
    // The count covers the gap between starting the server and `pending.add`. Without it, another
    // attempt that ends in that gap would release the server.
    if (startingCount === 0 && pending.list().length === 0) loopback.releaseWindowsAppAuthLoopback();
  }

  function notifyPresenter(state: string): void {
    // A throwing hook must not escape, because `resolve` and `reject` call it before they settle
    // the promise, which would then stay open for good.
    try {
      palvixOAuthPresenter.onSettled?.(state);
    } catch (error) {
      logger.warn("Presenter settle hook failed", error);
    }
  }

  /** Settles when the user has signed in, or when the attempt fails, times out or is cancelled. */
  async function authenticateWithOAuthInBrowser(
    rootDomain: string,
    provider: PalvixOAuthProvider,
    isGuest = false,
  ): Promise<DesktopAppAuthSession> {
    if (!isCredentialStoreUsable()) throw createSignInSaveError();
    const authRoot = resolvePalvixOAuthRootDomain(rootDomain);
    const generation = oauthCancellationGeneration;
    startingCount += 1;
    try {
      const port =
        loopback.port ??
        (loopback.isWindowsAppAuthLoopbackInstalled
          ? await loopback.ensureWindowsAppAuthLoopback()
          : undefined);
      // `cancelAll` sees only requests in `pending`, so an attempt that waited for the server
      // checks for itself. If it read generation 3 and a cancel made it 4, it stops here.
      if (generation !== oauthCancellationGeneration) throw createAbortError(SIGN_IN_CANCELLED_MESSAGE);
      // The loopback is installed but gave no port, so the URL scheme is the only way back and
      // must be usable before anything is opened.
      if (port === undefined && loopback.isWindowsAppAuthLoopbackInstalled) assertSchemeCallbackAvailable();
      const state =
        port === undefined ? randomUUID() : loopback.createWindowsAppAuthLoopbackState(randomUUID(), port);
      // Not awaited, so that `finally` runs as soon as the request is in `pending`.
      return startAttempt(createCheckpoint(authRoot, provider, state), isGuest);
    } finally {
      // `startAttempt` adds the request synchronously, so a successful attempt is already in
      // `pending` when the release check runs.
      startingCount -= 1;
      releaseIdleLoopback();
    }
  }

  function startAttempt(checkpoint: SignInCheckpoint, isGuest: boolean): Promise<DesktopAppAuthSession> {
    const { state } = checkpoint;
    try {
      writeOAuthCheckpoint(checkpoint);
    } catch (error) {
      logger.error("Failed to checkpoint the sign-in attempt", error);
      // No request exists yet whose `reject` would inform the presenter, so this path does it
      // directly.
      notifyPresenter(state);
      throw createSignInSaveError();
    }
    const signInUrl = buildSignInUrl(checkpoint, isGuest);
    const { promise, resolve, reject } = Promise.withResolvers<DesktopAppAuthSession>();
    const request: PalvixOAuthRequest = {
      ...checkpoint,
      signInUrl,
      resolve(session) {
        notifyPresenter(state);
        resolve(session);
      },
      reject(error) {
        notifyPresenter(state);
        reject(error);
      },
    };
    // The request is added before it is presented, since a presenter may deliver the callback
    // while `present` is still running and the lookup by state must find it.
    pending.add(request);
    void present(request, signInUrl);
    return promise;
  }

  async function present(request: PalvixOAuthRequest, signInUrl: string): Promise<void> {
    const { provider, state } = request;
    try {
      await palvixOAuthPresenter.present(signInUrl, { provider, state });
    } catch (error) {
      // The request may have ended while the surface was opening, or its code may have arrived. In
      // both cases the presenter's error no longer decides the outcome.
      if (!pending.holds(request) || request.exchangeAbortController) return;
      logger.error("Failed to open the sign-in surface", { provider });
      const failure = error instanceof Error ? error : new Error("Failed to open Zorbel sign-in.");
      pending.fail(request, failure, "Failed to clear sign-in launch checkpoint");
    }
  }

  return {
    pending,
    authenticateWithOAuthInBrowser,

    /** Returns true if anything was cancelled. Throws if a restart might resume a cancelled sign-in. */
    cancelPendingPalvixOAuth(message = SIGN_IN_CANCELLED_MESSAGE): boolean {
      // The generation is raised first because `cancelAll` may throw, and attempts still waiting
      // for the server must be stopped even then.
      oauthCancellationGeneration += 1;
      return pending.cancelAll(createAbortError(message));
    },

    cancelSignIn: (state: string) => pending.cancel(state, createAbortError(SIGN_IN_CANCELLED_MESSAGE)),
    failPalvixOAuthRequest: (state: string, message: string) => pending.cancel(state, new Error(message)),
    isPalvixOAuthRequestPending: (state: string) => pending.get(state) !== undefined,
    hasPalvixOAuthExchangeStarted: (state: string) => pending.hasExchangeStarted(state),
    rearmPendingPalvixOAuthTimeouts: () => pending.rearmTimeouts(),

    /** Returns the URL of the newest sign-in that can still be finished in another browser. */
    getPendingPalvixOAuthSignInUrl: () => pending.list().findLast(canContinueInAnyBrowser)?.signInUrl ?? null,

    setPalvixOAuthPresenter(replacement: PalvixOAuthPresenter): void {
      // The variable is read at each call, so a sign-in shown by the previous presenter reports
      // its end to the replacement.
      palvixOAuthPresenter = replacement;
    },
  };
}

/** An unpackaged build never registers the URL scheme, which belongs to the installed app. */
function assertSchemeCallbackAvailable(): void {
  if (!app.isPackaged) {
    throw new Error(
      "Zorbel Dev could not start its secure sign-in callback. Restart the dev app and try again.",
    );
  }
  if (!isDesktopAppAuthProtocolRegistered()) throw new Error(t("login.error.secureCallbackUnavailable"));
}

function createCheckpoint(
  rootDomain: string,
  provider: PalvixOAuthProvider,
  state: string,
): SignInCheckpoint {
  // Each call gives a separate secret of 32 random bytes, which is 43 characters in base64url.
  const createSecret = () => randomBytes(32).toString("base64url");
  // One clock reading serves both fields, so they differ by exactly 1,500,000 ms.
  const createdAt = Date.now();
  return {
    appHandler: DESKTOP_APP_AUTH_HANDLER,
    codeVerifier: createSecret(),
    createdAt,
    exchangeNonce: createSecret(),
    expiresAt: createdAt + DESKTOP_APP_AUTH_TIMEOUT_MS,
    provider,
    refreshDeliveryVerifier: createSecret(),
    rootDomain,
    state,
  };
}

function buildSignInUrl(checkpoint: SignInCheckpoint, isGuest: boolean): string {
  // The URL carries only SHA-256 hashes of the two verifiers. The verifiers themselves stay in the
  // checkpoint.
  const binding = {
    codeChallenge: sha256Base64Url(checkpoint.codeVerifier),
    refreshDeliveryChallenge: sha256Base64Url(checkpoint.refreshDeliveryVerifier),
    state: checkpoint.state,
  };
  return buildPalvixOAuthUrl(checkpoint.rootDomain, checkpoint.provider, binding, isGuest);
}

/**
 * A request restored after a restart is given no `signInUrl`, and one with a code has already come
 * back from the browser. Apple sign-ins on macOS are tied to the app's own window.
 */
function canContinueInAnyBrowser({ signInUrl, callbackCode, provider }: PalvixOAuthRequest): boolean {
  const runsInAppWindow = provider === "apple" && process.platform === "darwin";
  return signInUrl !== undefined && callbackCode === undefined && !runsInAppWindow;
}
