import { buildViewKey, type ViewIdentity } from "../../servers/viewKey.shared.ts";
import { getWebContentsByServerUrl } from "../../workspaceContents/workspaceContents.ts";
import { resolveServerReferenceToActualUrl } from "../serverReferences.ts";
import { reloadIfRendererHung } from "./hungRenderer.ts";
import { startInitialLoad } from "./initialLoad.ts";
import {
  findLiveEntryByContentsId,
  getLiveEntry,
  getServerWebContents,
  type WorkspaceViewEntry,
} from "./registry.ts";
import {
  recoverBlockedUnexpectedlyDestroyedView,
  recoverUnexpectedlyDestroyedServerViews,
} from "./unexpectedDestroy.ts";

interface ReloadOptions {
  readonly ignoreCache?: boolean;
}

/** Also brings back a view that was lost too often to come back by itself. */
export function reloadServerWebContentsView(request: ViewIdentity & ReloadOptions): void {
  const entry = getLiveEntry(request);
  if (entry) reloadWebContents(entry, request);
  else recoverBlockedUnexpectedlyDestroyedView(buildViewKey(request));
}

/** False for a page that isn't a view's. */
export function reloadServerWebContentsViewById(
  request: { readonly webContentsId: number } & ReloadOptions,
): boolean {
  const entry = findLiveEntryByContentsId(request.webContentsId);
  if (entry) reloadWebContents(entry, request);
  return entry !== undefined;
}

/** For the page that says that a workspace has failed. Nobody is asked: there is nothing to lose. */
export function reloadFailedWorkspace(serverReference: string): void {
  const serverUrl = resolveServerReferenceToActualUrl(serverReference);
  if (!serverUrl || recoverUnexpectedlyDestroyedServerViews(serverReference)) return;
  // Not by its URL when it was named by its id: that could be the page of another account.
  const contents =
    serverReference === serverUrl
      ? getWebContentsByServerUrl(serverUrl)
      : getServerWebContents(serverReference);
  if (contents) reloadServerWebContentsViewById({ webContentsId: contents.id });
}

function reloadWebContents(entry: WorkspaceViewEntry, { ignoreCache }: ReloadOptions): void {
  const { webContents } = entry;
  const url = webContents.getURL();
  if (url) entry.lastSeenUrl = url;
  if (reloadIfRendererHung(webContents)) return;
  // A page that never loaded has nothing to load again: it starts over.
  if (!url) startInitialLoad(entry);
  else if (ignoreCache) webContents.reloadIgnoringCache();
  else webContents.reload();
}
