/*
 * Runs a sign-in through the macOS authentication sheet without making the caller wait for it. The
 * session's later answer goes to `takeCallback` or `handleFailure`, and a watchdog covers the case
 * where no answer comes. All of them decide by the session's `phase`, which must be changed as
 * soon as another surface takes over or the sign-in ends. A fallback to the browser keeps the same
 * URL and state, so either surface can still complete the request.
 */
import { createLogger, errorLogFields } from "../../../logging/logger.shared.ts";
import { parseCurrentDesktopAppAuthCallback } from "../../../palvixProtocol/appAuthCallback.shared.ts";
import { DESKTOP_APP_AUTH_PROTOCOL } from "../../../palvixProtocol/appLinks.shared.ts";
import {
  cancelAsWebAuthSession,
  isAsWebAuthSessionCancellation,
  startAsWebAuthSession,
} from "../../../platform/nativeHelpers/asWebAuthSession.ts";
import {
  cancelSignIn,
  consumePalvixOAuthCallback,
  failPalvixOAuthRequest,
  hasPalvixOAuthExchangeStarted,
} from "../browserSignIn.ts";
import { handOffToBrowser } from "./browserHandoff.ts";

const logger = createLogger("palvix/oauthPresenter");

const SYSTEM_SESSION_PRESENTATION_TIMEOUT_MS = 12_000;

/** These sign-ins gain nothing from the browser's cookies, so macOS need not ask to share them. */
const EPHEMERAL_PROVIDERS: readonly string[] = ["zorbel", "passkey"];

interface SignIn {
  readonly provider: string;
  readonly state: string;
}

interface SystemSession extends SignIn {
  readonly url: string;
  /** Fires if macOS never shows the sheet, which it does not report as an error. */
  readonly watchdog: NodeJS.Timeout;
  /** "abandoned" once the sign-in has ended, so that the session's late answer is ignored. */
  phase: "running" | "in-browser" | "abandoned";
}

/** Shows sign-ins in macOS's `ASWebAuthenticationSession`, and falls back to the browser if that fails. */
export class SystemAuthSessions {
  readonly #byState = new Map<string, SystemSession>();
  /** The addon runs one session at a time and can cancel only that one. */
  #newest: SystemSession | undefined;

  presentThroughSystemAuthSession(url: string, { provider, state }: SignIn): void {
    // If the same state is presented again, the earlier session loses its timer and its late
    // answer is ignored.
    this.#abandon(state);
    const watchdog = setTimeout(() => {
      logger.warn("System session did not present; handing off to the browser", { provider });
      // This moves the phase to "in-browser", so the cancellation error that the next line may
      // cause is not mistaken for the user closing the sheet.
      openOAuthInBrowser(session);
      // An older session's watchdog must not cancel the sheet of a newer sign-in.
      if (this.#newest === session) cancelAsWebAuthSession();
    }, SYSTEM_SESSION_PRESENTATION_TIMEOUT_MS).unref();
    const session: SystemSession = { url, provider, state, watchdog, phase: "running" };
    this.#byState.set(state, session);
    this.#newest = session;

    const isEphemeral = EPHEMERAL_PROVIDERS.includes(provider);
    const stopWatchdog = () => clearTimeout(watchdog);
    // `Promise.try` turns a synchronous throw into a rejection, so it also reaches
    // `handleFailure`. Errors thrown by either handler go to the final `catch` instead.
    Promise.try(startAsWebAuthSession, url, DESKTOP_APP_AUTH_PROTOCOL, isEphemeral, stopWatchdog)
      .finally(stopWatchdog)
      .then(
        (callbackUrl) => takeCallback(session, callbackUrl),
        (error) => handleFailure(session, error),
      )
      .catch((error) => logger.error("Could not handle the system session's answer", errorLogFields(error)));
  }

  /** Called when a sign-in has ended, on whichever surface. */
  settle(state: string): void {
    this.#abandon(state);
    // If A was presented before B, settling A abandons A but leaves B's session running.
    if (this.#newest?.state !== state) return;
    this.#newest = undefined;
    cancelAsWebAuthSession();
  }

  #abandon(state: string): void {
    const session = this.#byState.get(state);
    if (!session) return;
    this.#byState.delete(state);
    clearTimeout(session.watchdog);
    session.phase = "abandoned";
  }
}

function takeCallback({ phase, state }: SystemSession, callbackUrl: string): void {
  // An "in-browser" session may still deliver a matching callback here. An unusable one fails the
  // request only while "running", because the browser may yet finish the sign-in.
  if (phase === "abandoned") return;
  const params = parseCurrentDesktopAppAuthCallback(callbackUrl);
  if (params?.get("state") === state) {
    if (!consumePalvixOAuthCallback(params)) logger.warn("System session callback had no pending request");
  } else if (phase === "running" && !hasPalvixOAuthExchangeStarted(state)) {
    logger.error("System session returned an unusable callback");
    failPalvixOAuthRequest(state, "Zorbel sign-in did not return a valid response. Please try again.");
  }
}

function handleFailure(session: SystemSession, error: unknown): void {
  const { phase, provider, state } = session;
  if (phase !== "running" || hasPalvixOAuthExchangeStarted(state)) return;
  if (isAsWebAuthSessionCancellation(error)) {
    cancelSignIn(state);
    return;
  }
  logger.error("System session failed; handing off to the browser", { provider, ...errorLogFields(error) });
  openOAuthInBrowser(session);
}

function openOAuthInBrowser(session: SystemSession): void {
  const { url, provider, state } = session;
  session.phase = "in-browser";
  handOffToBrowser(url, state).catch((error) => {
    // A code that has already arrived outranks the failure to open the browser, so the request is
    // left to its exchange.
    if (hasPalvixOAuthExchangeStarted(state)) return;
    logger.error("Browser handoff failed", { provider, ...errorLogFields(error) });
    failPalvixOAuthRequest(state, "Zorbel could not open sign-in. Please try again.");
  });
}
