import type { BrowserWindow, WebContents } from "electron";
import { listenTo } from "../../lang/listenTo.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { createLogger, limitRepeats } from "../../logging/logger.shared.ts";
import { sanitizeUrlForLog } from "../../logging/scrubbing.shared.ts";
import { isFileDownloadUrl } from "../../servers/tabRouting.shared.ts";
import { isWorkspaceNavigationUrlAllowed } from "../../servers/workspaceUrls.shared.ts";
import {
  isActiveTrustedWorkspaceOpener,
  isKnownWorkspaceUrl,
} from "../../serverView/routing/trustedOpener.ts";
import { routeInternalWorkspaceUrl } from "../../serverView/routing/workspaceRouting.ts";
import { resolveServerReferenceToActualUrl } from "../../serverView/serverReferences.ts";
import { endInitialLoadRecoveryForRefusedRedirect } from "../../serverView/views/loading/initialLoad.ts";
import { restoreWhenShownAgain } from "../../serverView/views/loading/reload.ts";
import { consumeWorkspaceUserGesture } from "../../workspaceContents/userGestures.ts";
import { isSafeExternalPopupUrl } from "../popups/popupPolicy.ts";
import type { WorkspaceLoginFallback } from "./loginFallback.ts";
import { downloadWithWorkspaceSession } from "./newTabRouting.ts";
import { handleExternalNavigation } from "./outsideLinks.ts";

/*
 * Keeps a view's main frame on its own workspace. These are a view's only navigation guards: the pre-ready
 * guard until the first 'dom-ready', and the full guard from then on. Subframes may navigate freely.
 */

const logIgnoredNavigation = limitRepeats(createLogger("serverView").info);

export interface GuardContext {
  readonly rootWindow: BrowserWindow;
  readonly serverId: string;
  /** The workspace's URL when the view was mounted. */
  readonly serverUrl: string;
  readonly loginFallback: WorkspaceLoginFallback;
}

/** Only an "allowed" navigation goes ahead. A "refused" one may have been opened somewhere else. */
type Outcome = "allowed" | "sign-in" | "refused";

/** The user cannot have asked for anything yet, so nothing is opened elsewhere. */
export function installPreReadyNavigationGuard(page: WebContents, context: GuardContext): void {
  const stop = guardMainFrame(page, (url) => {
    if (divertToSignIn(page, context, url, context.serverUrl)) return "sign-in";
    return isWorkspaceNavigationUrlAllowed(url, context.serverUrl) ? "allowed" : "refused";
  });
  page.once("dom-ready", stop);
}

export function installWorkspaceNavigationGuard(page: WebContents, context: GuardContext): void {
  guardMainFrame(page, (url) => handleWorkspaceNavigation(page, context, url));
}

/**
 * Shows the sign-in view when a script changes the document's path to a sign-in page, as the web application does. A
 * page that was opened there on purpose stays, even if its script then removes a token from the URL.
 */
export function watchInPageNavigation(page: WebContents, context: GuardContext): void {
  let path = tryParseUrl(page.mainFrame.url)?.pathname;
  page.on("did-navigate", (_event, url) => {
    path = tryParseUrl(url)?.pathname;
  });
  page.on("did-navigate-in-page", (_event, url, isMainFrame) => {
    const newPath = tryParseUrl(url)?.pathname;
    if (!isMainFrame || newPath === path) return;
    path = newPath;
    divertToSignIn(page, context, url, getCurrentServerUrl(context));
  });
}

function guardMainFrame(page: WebContents, decide: (url: string) => Outcome): Undo {
  const guard = (event: { readonly url: string; preventDefault(): void }): Outcome => {
    // Stays "refused" if `decide` throws, so that a failure never lets a foreign document in.
    let outcome: Outcome = "refused";
    try {
      outcome = decide(event.url);
    } finally {
      if (outcome !== "allowed") event.preventDefault();
    }
    return outcome;
  };
  const listeners = listenTo(page);
  listeners.on("will-navigate", guard);
  listeners.on("will-redirect", (event) => {
    const outcome = event.isMainFrame ? guard(event) : "allowed";
    if (outcome === "allowed") return;
    endInitialLoadRecoveryForRefusedRedirect(page, { reportFailure: outcome === "refused" });
  });
  return listeners.stop;
}

/** Decides one main-frame navigation or redirect, and opens a target that belongs somewhere else there. */
export function handleWorkspaceNavigation(page: WebContents, context: GuardContext, url: string): Outcome {
  if (!isSafeExternalPopupUrl(url)) return "refused";
  const serverUrl = getCurrentServerUrl(context);
  if (divertToSignIn(page, context, url, serverUrl)) return "sign-in";

  if (!isKnownWorkspaceUrl(url, serverUrl)) handleExternalNavigation(context.rootWindow, page, url);
  else if (isFileDownloadUrl(url)) downloadIfClicked(page, context, url);
  else if (isWorkspaceNavigationUrlAllowed(url, serverUrl)) return "allowed";
  else handleCrossWorkspaceNavigation(page, context, url);
  return "refused";
}

/** The workspace may have moved to another host since the view was mounted. */
function getCurrentServerUrl({ serverId, serverUrl }: GuardContext): string {
  return resolveServerReferenceToActualUrl(serverId) ?? serverUrl;
}

/** Shows the application's own sign-in view if the URL is one of the service's sign-in pages. */
function divertToSignIn(page: WebContents, context: GuardContext, url: string, serverUrl: string): boolean {
  const { loginFallback, serverId } = context;
  if (!loginFallback.isTrustedDesktopLoginNavigation(url, serverUrl)) return false;
  restoreWhenShownAgain(page);
  loginFallback.markWorkspaceLoggedOut(serverId);
  loginFallback.showDesktopLoginForWorkspace(serverId, "auth-navigation", page);
  return true;
}

function downloadIfClicked(page: WebContents, { rootWindow }: GuardContext, url: string): void {
  if (isActiveTrustedWorkspaceOpener(page) && consumeWorkspaceUserGesture(page)) {
    downloadWithWorkspaceSession(rootWindow, page, url, "guestWebContents.navigation");
  }
}

function handleCrossWorkspaceNavigation(page: WebContents, context: GuardContext, url: string): void {
  if (!isActiveTrustedWorkspaceOpener(page) && !consumeWorkspaceUserGesture(page)) {
    const message = `Ignored a background cross-workspace navigation to ${sanitizeUrlForLog(url)}`;
    logIgnoredNavigation(message, "background navigation");
    return;
  }
  routeInternalWorkspaceUrl(context.rootWindow, url, {
    preferredServerReference: context.serverId,
    reason: "guestWebContents.navigation",
    openInTab: true,
  });
}
