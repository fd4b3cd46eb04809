import { palvixMainFetch } from "../api/apiRequest.ts";
import { queuePalvixRevocationsDurably } from "../tokens/revocationQueue.ts";
import { createCodeExchange } from "./exchange/codeExchange.ts";
import { AppAuthLoopback } from "./loopback/loopbackServer.ts";
import type { DesktopAppAuthSession } from "./pendingSignIns.ts";
import { createSignInAttempts } from "./signInAttempts.ts";
import { createSignInCallbacks } from "./signInCallbacks.ts";

/*
 * The application's browser sign-in. An attempt saves a checkpoint and opens the service's page. The page
 * returns a one-time code through the app's URL scheme, the loopback server or a macOS presenter. The code is
 * added to the checkpoint and exchanged for a session, which the root window's page then completes.
 */

export type { DesktopAppAuthSession } from "./pendingSignIns.ts";

export const appAuthLoopback = new AppAuthLoopback();

const attempts = createSignInAttempts(appAuthLoopback);

export const {
  authenticateWithOAuthInBrowser,
  cancelPendingPalvixOAuth,
  cancelSignIn,
  failPalvixOAuthRequest,
  getPendingPalvixOAuthSignInUrl,
  hasPalvixOAuthExchangeStarted,
  isPalvixOAuthRequestPending,
  rearmPendingPalvixOAuthTimeouts,
  setPalvixOAuthPresenter,
} = attempts;

export const {
  consumePalvixOAuthCallback,
  consumePalvixOAuthLoopbackCallback,
  resumePendingPalvixOAuthExchange,
} = createSignInCallbacks({
  pending: attempts.pending,
  exchangeCode: createCodeExchange(palvixMainFetch),
  queueRevocations: queuePalvixRevocationsDurably,
});

/** Returns the session without its refresh token, which no page may hold. */
export function toPalvixOAuthRendererResult(session: DesktopAppAuthSession) {
  const { accessToken, email, expiresAt, pendingLoginId, userHash } = session;
  return { accessToken, email, expiresAt, pendingLoginId, userHash };
}
