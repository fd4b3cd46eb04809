import type { WebContents } from "electron";
import { isWorkspaceAuthSurfaceNavigation } from "../../../servers/authSurfaces.shared.ts";
import { buildViewKey, type ViewIdentity } from "../../../servers/viewKey.shared.ts";
import { isWorkspaceNavigationUrlAllowed } from "../../../servers/workspaceUrls.shared.ts";
import { leaveDocument } from "../../../workspaceContents/pageConsent.ts";
import { hasCommittedDocument, isBlank, isFormAnswer } from "../../../workspaceContents/pageState.ts";
import {
  getWebContentsByServerUrl,
  isActiveWorkspaceTabContents,
  subscribeActiveWorkspaceChange,
} from "../../../workspaceContents/workspaceContents.ts";
import { resolveServerReferenceToActualUrl } from "../../serverReferences.ts";
import {
  findLiveEntryByContentsId,
  getLiveEntry,
  getServerWebContents,
  rememberPageUrl,
  type WorkspaceViewEntry,
} from "../registry.ts";
import { reloadIfRendererHung } from "./hungRenderer.ts";
import { startInitialLoad } from "./initialLoad.ts";
import {
  recoverBlockedUnexpectedlyDestroyedView,
  recoverUnexpectedlyDestroyedServerViews,
} from "./unexpectedDestroy.ts";

interface ReloadOptions {
  readonly ignoreCache?: boolean;
}

/** Also recreates a destroyed view whose automatic recovery is blocked. */
export function reloadServerWebContentsView(request: ViewIdentity & ReloadOptions): void {
  const entry = getLiveEntry(request);
  if (entry) reloadWebContents(entry, request);
  else recoverBlockedUnexpectedlyDestroyedView(buildViewKey(request));
}

/** Returns false if the id doesn't belong to a live view. */
export function reloadServerWebContentsViewById(
  request: { readonly webContentsId: number } & ReloadOptions,
): boolean {
  const entry = findLiveEntryByContentsId(request.webContentsId);
  if (entry) reloadWebContents(entry, request);
  return entry !== undefined;
}

/**
 * For a view that gave way to the sign-in screen. After the user has signed in, it would still show the service's
 * sign-in page, or stay blank if its first load was redirected there.
 */
export function restoreWhenShownAgain(contents: WebContents): void {
  const entry = findLiveEntryByContentsId(contents.id);
  if (!entry) return;
  const stop = subscribeActiveWorkspaceChange(() => {
    if (!isActiveWorkspaceTabContents(contents)) return;
    stop();
    const isOnSignInPage = isWorkspaceAuthSurfaceNavigation(contents.getURL());
    const isEmpty = isBlank(contents) && !contents.isLoading();
    if (!isOnSignInPage && !isEmpty) return;
    // The tab may have been opened with the URL of a sign-in page.
    if (isWorkspaceAuthSurfaceNavigation(entry.lastSeenUrl)) entry.lastSeenUrl = entry.serverUrl;
    leaveDocument(contents, "navigate", () => startInitialLoad(entry));
  });
  entry.listeners.push(stop);
}

/** Handles the load error screen's reload button. Needs no confirmation, as there is nothing to lose. */
export function reloadFailedWorkspace(serverReference: string): void {
  const serverUrl = resolveServerReferenceToActualUrl(serverReference);
  if (!serverUrl || recoverUnexpectedlyDestroyedServerViews(serverReference)) return;
  // Don't look up by URL when given an id: that could find another account's page.
  const contents =
    serverReference === serverUrl
      ? getWebContentsByServerUrl(serverUrl)
      : getServerWebContents(serverReference);
  if (contents) reloadServerWebContentsViewById({ webContentsId: contents.id });
}

function reloadWebContents(entry: WorkspaceViewEntry, { ignoreCache }: ReloadOptions): void {
  const { webContents, serverUrl } = entry;
  rememberPageUrl(entry, webContents.getURL());
  if (reloadIfRendererHung(webContents)) return;
  // A page that never committed has nothing to reload, so restart the initial load.
  if (!hasCommittedDocument(webContents)) {
    startInitialLoad(entry);
    return;
  }
  const isInWorkspace = isWorkspaceNavigationUrlAllowed(webContents.getURL(), serverUrl);
  const hasFailed = isBlank(webContents) || webContents.isCrashed();
  leaveDocument(webContents, "reload", () => {
    // A failure reaches the root page through the view's forwarded events.
    const load = (url: string) => webContents.loadURL(url).catch(() => {});
    // `reload()` would send the form again, and `loadURL` would only scroll to a fragment.
    if (isFormAnswer(webContents)) load(entry.lastSeenUrl.split("#")[0]!);
    else if (hasFailed || !isInWorkspace) load(entry.lastSeenUrl);
    else webContents[ignoreCache ? "reloadIgnoringCache" : "reload"]();
  });
}
