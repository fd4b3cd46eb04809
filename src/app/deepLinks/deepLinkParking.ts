import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { classifyUrl, type UrlTarget } from "../../servers/tabRouting.shared.ts";
import { getMatchingServerUrl } from "../../servers/workspaceUrls.shared.ts";
import { selectRestorableWorkspaces } from "../../store/accounts/hiddenWorkspaces.shared.ts";
import {
  PALVIX_WORKSPACE_SYNC_REQUESTED,
  SIDE_BAR_ADD_NEW_SERVER_CLICKED,
  SIDE_BAR_RESTORE_SERVER_CLICKED,
} from "../../store/actions.shared.ts";
import { dispatch, getState, select, watch } from "../../store/store.shared.ts";
import { getDeepLinkServerUrls } from "./deepLinkForms.ts";

const logger = createLogger("deepLinks");

const WORKSPACE_SIGN_IN_LINK_TTL_MS = 10 * MS_PER_MINUTE;
const WORKSPACE_SIGN_IN_LINK_SYNC_GRACE_MS = 8000;

let pendingWorkspaceSignInLink: { readonly url: string; readonly forget: Undo } | undefined;

/** Returns the parked link, if there is one. */
export function getParkedLinks(): string[] {
  return pendingWorkspaceSignInLink ? [pendingWorkspaceSignInLink.url] : [];
}

/**
 * Holds a link to an unknown workspace and opens it once that workspace is added. The user may have just been
 * invited, or may need to sign in first. A workspace that the user has hidden is shown again. Only the most recent
 * link is kept.
 */
export function parkWorkspaceSignInLink(url: string, open: (target: UrlTarget) => Promise<unknown>): void {
  pendingWorkspaceSignInLink?.forget();
  const { isAuthenticated, accounts } = getState().palvix;
  const isSignedIn = isAuthenticated && accounts.length > 0;
  const hidden = select(selectRestorableWorkspaces).find(({ chatUrl }) =>
    getMatchingServerUrl(url, [chatUrl]),
  );
  const expiresAt = Date.now() + WORKSPACE_SIGN_IN_LINK_TTL_MS;
  const expiry = setTimeout(forget, WORKSPACE_SIGN_IN_LINK_TTL_MS).unref();
  const grace =
    isSignedIn && !hidden ? setTimeout(showSignIn, WORKSPACE_SIGN_IN_LINK_SYNC_GRACE_MS).unref() : undefined;
  const unwatch = watch(
    ({ servers }) => servers,
    (_servers, previous) => previous && resumeWorkspaceSignInLink(),
  );
  pendingWorkspaceSignInLink = { url, forget };
  if (hidden) dispatch({ type: SIDE_BAR_RESTORE_SERVER_CLICKED, payload: hidden.serverId });
  else if (isSignedIn) requestWorkspaceRefresh();
  else showSignIn();

  function resumeWorkspaceSignInLink(): void {
    // Timers pause while the machine sleeps, so check the wall clock too.
    if (Date.now() >= expiresAt) {
      forget();
      return;
    }
    const target = classifyUrl(url, getDeepLinkServerUrls());
    if (!target.serverUrl) return;
    forget();
    logger.info("[Desktop deep link] Opening the parked link for its workspace");
    open(target).catch((error) => logger.warn("Failed to open a parked workspace link", error));
  }

  function forget(): void {
    clearTimeout(expiry);
    clearTimeout(grace);
    unwatch();
    pendingWorkspaceSignInLink = undefined;
  }
}

function requestWorkspaceRefresh(): void {
  logger.info("[Desktop deep link] Refreshing workspaces before offering sign-in");
  dispatch({ type: PALVIX_WORKSPACE_SYNC_REQUESTED, payload: { reason: "deep-link-unknown-workspace" } });
}

function showSignIn(): void {
  dispatch({ type: SIDE_BAR_ADD_NEW_SERVER_CLICKED });
  logger.info("[Desktop deep link] Showing sign-in for a workspace this install does not hold");
}
