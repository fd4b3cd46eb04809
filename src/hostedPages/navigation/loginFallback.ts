/*
 * Swaps a workspace for the sign-in view and back, driven by store actions and by calls from the
 * navigation guards. A logged-out report from a page waits for a grace period, while a sign-in
 * navigation or the selection of a logged-out workspace acts at once. These paths meet in
 * `showDesktopLoginForWorkspace`, which reads the current state again just before it shows
 * anything. `signInViewOpenedFor` links the two directions: opening the view adds a server, and a
 * repair returns only to a server still in the set.
 */
import { type BrowserWindow, type WebContents, webContents } from "electron";
import { combineUndos } from "../../lang/undo.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { captureWorkspaceSeedAuthority } from "../../palvix/tokens/seedAuthority.ts";
import {
  findSelectedLoggedOutWorkspace,
  isWorkspaceAuthSurfaceNavigation,
} from "../../servers/authSurfaces.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { findServerByReference, getServerId } from "../../servers/serverIdentity.shared.ts";
import {
  getRootDomain,
  isZorbelAuthAuthorityHostname,
  KNOWN_ROOT_DOMAINS,
} from "../../servers/serviceHosts.shared.ts";
import { isInternalWorkspaceUrl } from "../../servers/workspaceUrls.shared.ts";
import {
  getKnownServers,
  getKnownServerUrls,
  getWorkspaceReference,
} from "../../serverView/serverReferences.ts";
import { hideAllServerWebContentsViews } from "../../serverView/views/activation.ts";
import { currentViewAtom } from "../../state/settings/currentView.shared.ts";
import type { ActionOf } from "../../store/actionPayloads.shared.ts";
import {
  MENU_BAR_ADD_NEW_SERVER_CLICKED,
  SIDE_BAR_ADD_NEW_SERVER_CLICKED,
  SIDE_BAR_SERVER_SELECTED,
  WORKSPACE_VIEW_USER_LOGGED_IN,
} from "../../store/actions.shared.ts";
import { desktopStore, dispatch, getState, listen } from "../../store/store.shared.ts";
import {
  getServerReferenceByWebContentsId,
  isActiveWorkspaceTabContents,
} from "../../workspaceContents/workspaceContents.ts";

const logger = createLogger("serverView");

/** How long a page's logged-out report waits for the session to be repaired. */
const WORKSPACE_AUTH_RECOVERY_GRACE_MS = 12_000;

/**
 * "auth-state" is the one reason that waits for the grace period.
 */
type LoginFallbackReason = "auth-state" | "auth-navigation" | "logged-out-selection";

export interface WorkspaceLoginFallback {
  markWorkspaceLoggedOut(reference: string): void;
  showDesktopLoginForWorkspace(reference: string, reason: LoginFallbackReason, source?: WebContents): void;
  isTrustedDesktopLoginNavigation(targetUrl: string, currentServerUrl: string | undefined): boolean;
}

/**
 * Shows Zorbel's own sign-in view when the visible workspace loses its session, and returns to the workspace
 * if the session is repaired. Lives until the window closes.
 */
export function createWorkspaceLoginFallback(window: BrowserWindow): WorkspaceLoginFallback {
  // Keyed by `getRecoveryKey`, with at most one timer per key, so repeated reports do not prolong
  // the wait.
  const graceTimers = new Map<string, NodeJS.Timeout>();
  /** The ids of the servers that the user was taken away from, and may be returned to. */
  const signInViewOpenedFor = new Set<string>();
  // True while `openSignInView` dispatches, which tells its own action from the same action caused
  // by a click.
  let isOpeningSignInView = false;

  function cancelGraceTimer(key: string): void {
    clearTimeout(graceTimers.get(key));
    graceTimers.delete(key);
  }

  function showDesktopLoginForWorkspace(
    reference: string,
    reason: LoginFallbackReason,
    source?: WebContents,
  ) {
    if (window.isDestroyed()) return;
    // Read now, because the page may have navigated or closed when the timer fires. Serves the log
    // entry alone.
    const page = source && !source.isDestroyed() ? tryParseUrl(source.getURL()) : undefined;
    const key = getRecoveryKey(reference);
    // May run 12 s after the report, so it looks up the server again. Removing the timer first
    // lets an immediate reason replace a pending wait, and lets a later report start a new one.
    const showIfStillNeeded = () => {
      cancelGraceTimer(key);
      const server = findServer(key);
      // An unknown login state does not count as logged out, so a caller with an immediate reason
      // must first mark the workspace as logged out.
      if (window.isDestroyed() || server?.userLoggedIn !== false || !isInFront(server, source)) return;
      if (isBeingSignedOut(server)) return;
      openSignInView(server);
      logger.info("[serverView] Showing desktop login for logged-out workspace", {
        reason,
        hostname: page?.hostname,
        pathname: page?.pathname,
      });
    };
    if (reason !== "auth-state") {
      showIfStillNeeded();
    } else if (!graceTimers.has(key)) {
      graceTimers.set(key, setTimeout(showIfStillNeeded, WORKSPACE_AUTH_RECOVERY_GRACE_MS));
      logger.info("[serverView] Waiting for workspace auth repair", { reason });
    }
  }

  function openSignInView(server: Server): void {
    // Read before the dispatch, which makes the view show. If it was already open, the user was
    // not taken away from anything.
    const wasShowing = isSignInViewShowing();
    hideAllServerWebContentsViews();
    isOpeningSignInView = true;
    try {
      dispatch({ type: SIDE_BAR_ADD_NEW_SERVER_CLICKED });
    } finally {
      // Reset even if a listener throws, or later clicks would be mistaken for this function's own
      // action.
      isOpeningSignInView = false;
    }
    if (!wasShowing) signInViewOpenedFor.add(getServerId(server));
  }

  function returnAfterRepair(reference: string): void {
    const server = findServer(reference);
    if (!server) return;
    const id = getServerId(server);
    // `delete` both tests and uses up the entry, so one opening leads to at most one return, even
    // if a check below fails.
    if (!signInViewOpenedFor.delete(id) || window.isDestroyed()) return;
    if (server.userLoggedIn !== true || !isSignInViewShowing()) return;
    if (getState().palvix.hiddenWorkspaceIds.includes(id)) return;
    logger.info("[serverView] Workspace session recovered; returning to it");
    dispatch({ type: SIDE_BAR_SERVER_SELECTED, payload: id });
  }

  function onViewChanged(): void {
    // Once the user has left the sign-in view, a later repair must not move them.
    if (!isSignInViewShowing()) signInViewOpenedFor.clear();
    const id = getSelectedLoggedOutId();
    if (id === undefined) return;
    // Deferred, because the action that selected the workspace is still being dispatched.
    queueMicrotask(() => {
      // The selection may have moved on or the session may be repaired by now. If A and then B are
      // selected in one turn, the check for A no longer finds A and does nothing.
      if (getSelectedLoggedOutId() === id) showDesktopLoginForWorkspace(id, "logged-out-selection");
    });
  }

  function onSignInViewRequested(): void {
    if (!isOpeningSignInView) signInViewOpenedFor.clear();
  }

  // A repair counts from any sender. A logged-out report needs the id of a live page that belongs
  // to the reported workspace, so the action from `markWorkspaceLoggedOut`, which has no
  // `ipcMeta`, starts no timer here.
  function onSessionReported({ payload, ipcMeta }: ActionOf<typeof WORKSPACE_VIEW_USER_LOGGED_IN>): void {
    const { url: reference, userLoggedIn } = payload;
    if (userLoggedIn === true) {
      cancelGraceTimer(getRecoveryKey(reference));
      returnAfterRepair(reference);
    } else if (userLoggedIn === false && ipcMeta?.webContentsId !== undefined) {
      const source = webContents.fromId(ipcMeta.webContentsId);
      if (!source || source.isDestroyed() || getServerReferenceByWebContentsId(source.id) !== reference)
        return;
      showDesktopLoginForWorkspace(reference, "auth-state", source);
    }
  }

  const unsubscribe = combineUndos(
    desktopStore.sub(currentViewAtom, onViewChanged),
    listen(MENU_BAR_ADD_NEW_SERVER_CLICKED, onSignInViewRequested),
    listen(SIDE_BAR_ADD_NEW_SERVER_CLICKED, onSignInViewRequested),
    listen(WORKSPACE_VIEW_USER_LOGGED_IN, onSessionReported),
  );
  window.once("closed", () => {
    unsubscribe();
    signInViewOpenedFor.clear();
    // A Map allows deleting the current key during iteration.
    for (const key of graceTimers.keys()) cancelGraceTimer(key);
  });

  return { markWorkspaceLoggedOut, showDesktopLoginForWorkspace, isTrustedDesktopLoginNavigation };
}

/**
 * Does nothing for an unknown server or one already marked, so repeated sign-in navigations
 * dispatch once.
 */
function markWorkspaceLoggedOut(reference: string): void {
  const server = findServer(reference);
  if (!server || server.userLoggedIn === false) return;
  dispatch({
    type: WORKSPACE_VIEW_USER_LOGGED_IN,
    payload: { url: getServerId(server), userLoggedIn: false },
  });
}

/** True for a sign-in page of the service itself, as opposed to "/login" on some other site. */
function isTrustedDesktopLoginNavigation(targetUrl: string, currentServerUrl: string | undefined): boolean {
  if (!isWorkspaceAuthSurfaceNavigation(targetUrl)) return false;
  const { protocol, hostname } = new URL(targetUrl);
  // An authority host needs HTTPS here. Any other URL must belong to the current workspace or a
  // known one.
  if (protocol === "https:" && isZorbelAuthAuthorityHostname(hostname)) return true;
  return isInternalWorkspaceUrl(
    targetUrl,
    [currentServerUrl, ...getKnownServerUrls()],
    [getRootDomain(), ...KNOWN_ROOT_DOMAINS],
  );
}

function findServer(reference: string | undefined): Server | undefined {
  return reference === undefined ? undefined : findServerByReference(getKnownServers(), reference);
}

/**
 * Different references to one server share a timer this way. An unknown reference stands for
 * itself.
 */
function getRecoveryKey(reference: string): string {
  const server = findServer(reference);
  return server ? getServerId(server) : reference;
}

/**
 * Returns the id and not the record, so that a comparison still holds after the store has replaced
 * the record.
 */
function getSelectedLoggedOutId(): string | undefined {
  const server = findSelectedLoggedOutWorkspace(getKnownServers(), desktopStore.get(currentViewAtom));
  return server && getServerId(server);
}

function isSignInViewShowing(): boolean {
  return desktopStore.get(currentViewAtom) === "add-new-server";
}

/** The sign-out will remove the workspace and show the next one, but not if the sign-in view is open. */
function isBeingSignedOut({ accountUserHash = "" }: Server): boolean {
  // The captured check is called at once, so it tells about this moment.
  return !captureWorkspaceSeedAuthority(accountUserHash)();
}

/**
 * The page may also be in front as the active tab while another workspace is the current one. The
 * first test compares records by identity, so both lookups must yield the same object.
 */
function isInFront(server: Server, source: WebContents | undefined): boolean {
  if (findServer(getWorkspaceReference()) === server) return true;
  return source !== undefined && !source.isDestroyed() && isActiveWorkspaceTabContents(source);
}
