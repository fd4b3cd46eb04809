/*
 * Connects the renderer's account and sign-in requests to the modules that carry them out, and
 * repeats overdue background work when a window gains focus. Each request channel here is
 * registered through one wrapper that adds the root-window check, and the groups of registrations
 * are folded into a single undo. Most handlers only reshape a result. The browser sign-in handlers
 * also share an attempt counter and the id of the last answered login, both of which live as long
 * as one registration.
 */
import { app, clipboard } from "electron";
import type { DesktopIpcChannel } from "../../ipc/contracts.shared.ts";
import type { IpcHandler } from "../../ipc/gate.ts";
import { handle } from "../../ipc/handle.ts";
import { listenTo } from "../../lang/listenTo.ts";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { isRootWindowInTerminalDrain } from "../../lifecycle/closeGate.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { isWindowHidden } from "../../platform/windowPresence.ts";
import {
  askToDisconnectAccount,
  askToSignOutAllAccounts,
  warnAboutIncompleteRemoteSignOut,
  warnAboutSignOutFailure,
} from "../../rootWindow/messageBoxes.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { rootWindowOnly } from "../../rootWindow/rootWindowSender.ts";
import { revealWindow } from "../../rootWindow/visibility.ts";
import { getState } from "../../store/store.shared.ts";
import { closeWorkspaceOnboardingView } from "../onboarding/onboardingView.ts";
import {
  authenticateWithOAuthInBrowser,
  cancelPendingPalvixOAuth,
  getPendingPalvixOAuthSignInUrl,
  rearmPendingPalvixOAuthTimeouts,
  resumePendingPalvixOAuthExchange,
  toPalvixOAuthRendererResult,
} from "../signIn/browserSignIn.ts";
import { isSignInTimeout } from "../signIn/signInErrors.ts";
import { retryPendingPalvixRevocations } from "../tokens/revocationQueue.ts";
import { discoverLinkedAccounts } from "./accountDiscovery.ts";
import { hasRefreshAuthority } from "./mainCredentials.ts";
import { changeNetworkLease } from "./networkLease.ts";
import { openOnboardingInBrowser, prewarmOnboarding, startOnboarding } from "./onboardingRequests.ts";
import { commitPageAction } from "./pageActions.ts";
import { cancelPendingLogin, commitPendingLogin, updatePendingLoginFromPage } from "./pendingLogin.ts";
import { seedRequestedWorkspaces } from "./seedRequests.ts";
import { resolveAuthSession } from "./sessionResolution.ts";
import { disconnectAccount, logoutAllAccounts } from "./signOut.ts";

const logger = createLogger("palvix/ipc");

/**
 * This limits only the retries that focus triggers. The "palvix/retry-session-revocations" channel
 * calls the same function without waiting.
 */
const FOCUS_REVOCATION_RETRY_MIN_INTERVAL_MS = MS_PER_MINUTE;

/** Registers the account and sign-in channels, and finishes a sign-in that an earlier run left open. */
export function startPalvixAuthHandler(): Undo {
  const stopWatchingFocus = catchUpOnFocus();
  resumePendingPalvixOAuthExchange();
  return combineUndos(
    stopWatchingFocus,
    registerSignInHandlers(),
    registerPalvixSessionHandlers(),
    registerPalvixAccountHandlers(),
  );
}

/** Timers stand still while the computer sleeps, so overdue work is picked up when the user comes back. */
function catchUpOnFocus(): Undo {
  // Negative infinity lets the first focus through, because the elapsed time is then infinite.
  // Starting at 0 would suppress a focus in the first minute of the process, since
  // performance.now() counts from about its start.
  let lastFocusRevocationRetryAt = Number.NEGATIVE_INFINITY;
  const events = listenTo(app);
  events.on("browser-window-focus", () => {
    // These two calls run on every focus, ahead of the interval check, so a sign-in that waits for
    // the browser is not held back by the revocation limit.
    rearmPendingPalvixOAuthTimeouts();
    resumePendingPalvixOAuthExchange();
    // With a retry at 10,000 ms, a focus at 50,000 ms is 40,000 ms later and returns here, while
    // one at 75,000 ms goes on. The clock is monotonic, so changing the system time does not
    // disturb the interval.
    if (performance.now() - lastFocusRevocationRetryAt < FOCUS_REVOCATION_RETRY_MIN_INTERVAL_MS) return;
    // The time is stored before the retry starts, so a failed attempt uses up the interval too,
    // and quick window switches cannot start several retries at once.
    lastFocusRevocationRetryAt = performance.now();
    // The jobs stay queued after a failure, and a later focus retries them.
    retryPendingPalvixRevocations().catch(() => {});
  });
  return events.stop;
}

/**
 * The type parameter ties the handler's arguments and result to its channel. Register new channels
 * through this function as well, or they lack the root-window check.
 */
function handleRoot<Channel extends DesktopIpcChannel>(channel: Channel, handler: IpcHandler<Channel>): Undo {
  return handle(channel, handler, rootWindowOnly);
}

function registerSignInHandlers(): Undo {
  // Tells overlapping attempts apart. If a second attempt starts while the first is waiting, the
  // counter is 2, and the first, holding 1, no longer reveals the window when it settles.
  let oauthAttemptGeneration = 0;
  /** The last sign-in that the browser answered. It may still be pending when the user starts another attempt. */
  let exchangedLoginId: string | undefined;
  return combineUndos(
    handleRoot("palvix/oauth-auth", async (_page, _rootDomain, provider) => {
      // The number is taken before the first await, so attempts are numbered in the order in which
      // their requests arrive.
      const attempt = ++oauthAttemptGeneration;
      const window = getLiveRootWindow();
      if (window && isWindowHidden(window)) window.show();
      let isAbandoned = false;
      try {
        // The domain is read from the store, and the one that the page sends is ignored.
        const { rootDomain } = getState().palvix;
        // This must come before the new attempt begins, because the cancellation applies to
        // whichever sign-in is pending at that moment.
        cancelPendingPalvixOAuth("A newer sign-in attempt has replaced the previous one.");
        const session = await authenticateWithOAuthInBrowser(rootDomain, provider);
        // Set only once the browser has answered. Until then a cancel request can reach this
        // attempt only through the pending OAuth flow.
        exchangedLoginId = session.pendingLoginId;
        return toPalvixOAuthRendererResult(session);
      } catch (error) {
        // By then the user has long been doing something else, which the window must not interrupt.
        isAbandoned = isSignInTimeout(error);
        // Rethrowing keeps the page's request failing with the original error. The finally block
        // still runs first.
        throw error;
      } finally {
        // The window is looked up again because the earlier one may have closed during the wait
        // for the browser.
        const window = getLiveRootWindow();
        // Success and failures other than a timeout both bring the window back, provided that no
        // newer attempt has started.
        if (window && !isAbandoned && attempt === oauthAttemptGeneration) revealWindow(window);
      }
    }),
    handleRoot("palvix/oauth-auth-cancel", () => {
      // The sign-in screen also cancels when a quit unloads it, but the next start should finish the sign-in.
      if (isRootWindowInTerminalDrain()) return { success: false };
      // Both cancellations run before their results are combined. Written directly into the ||
      // expression, a dropped login would skip the second call, and a newer attempt still waiting
      // in the browser would carry on.
      const isDropped = exchangedLoginId !== undefined && cancelPendingLogin(exchangedLoginId);
      const isCancelled = cancelPendingPalvixOAuth();
      return { success: isDropped || isCancelled };
    }),
    handleRoot("palvix/oauth-copy-sign-in-link", async () => {
      // Without a pending sign-in there is no link, so the clipboard keeps its content and the
      // page gets success: false.
      const url = getPendingPalvixOAuthSignInUrl();
      if (url) await clipboard.writeText(url);
      return { success: Boolean(url) };
    }),
    handleRoot("palvix/set-workspace-auth-network-suspended", async (page, request) => ({
      success: await changeNetworkLease(page, request),
    })),
  );
}

/**
 * The answer about refresh authority is a bare boolean, so the page learns that a refresh token
 * exists without receiving it.
 */
function registerPalvixSessionHandlers(): Undo {
  return combineUndos(
    handleRoot("palvix/pending-login-update", (page, request) => ({
      success: updatePendingLoginFromPage(page, request),
    })),
    handleRoot("palvix/pending-login-commit", (page, request) => ({
      success: commitPendingLogin(page, request),
    })),
    handleRoot("palvix/commit-auth-action", commitPageAction),
    handleRoot("palvix/has-refresh-authority", () => ({
      hasRefreshAuthority: hasRefreshAuthority(getState().palvix),
    })),
    handleRoot("palvix/api-resolve-auth-session", resolveAuthSession),
    handleRoot("palvix/api-get-accounts", discoverLinkedAccounts),
  );
}

function registerPalvixAccountHandlers(): Undo {
  // Logs and then rethrows, so the page's request still rejects. The never return type keeps the
  // result type of the promise it is attached to unchanged.
  const logFailure = (error: unknown): never => {
    logger.error("Sign-out failed:", error);
    throw error;
  };
  return combineUndos(
    handleRoot("palvix/report-sign-out-failure", () => warnAboutSignOutFailure(getLiveRootWindow())),
    handleRoot("palvix/report-remote-sign-out-incomplete", (_page, { reason }) =>
      warnAboutIncompleteRemoteSignOut(reason, getLiveRootWindow()),
    ),
    handleRoot("palvix/confirm-sign-out", async (_page, request) => ({
      confirmed: await (request.scope === "all"
        ? askToSignOutAllAccounts(getLiveRootWindow())
        : askToDisconnectAccount(request.email, getLiveRootWindow())),
    })),
    handleRoot("palvix/open-workspace-onboarding", async (_page, { page }) => ({
      success: await openOnboardingInBrowser(page),
    })),
    handleRoot("palvix/start-workspace-onboarding", (_page, { page }) => startOnboarding(page)),
    handleRoot("palvix/stop-workspace-onboarding", () => {
      closeWorkspaceOnboardingView();
      return { success: true };
    }),
    handleRoot("palvix/prewarm-workspace-onboarding", () => ({ success: prewarmOnboarding() })),
    handleRoot("palvix/disconnect-account", (page, request) =>
      disconnectAccount(page, request).catch(logFailure),
    ),
    handleRoot("palvix/logout-all", (page) => logoutAllAccounts(page).catch(logFailure)),
    handleRoot("palvix/retry-session-revocations", () => retryPendingPalvixRevocations()),
    handleRoot("palvix/seed-workspace-auth", (_page, request) => seedRequestedWorkspaces(request)),
  );
}
