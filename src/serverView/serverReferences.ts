import type { WebContents } from "electron";
import type { Server } from "../servers/server.shared.ts";
import {
  findServerById,
  findServerByReference,
  getServerId,
  resolveSelectedServer,
  tryNormalizeHttpUrl,
} from "../servers/serverIdentity.shared.ts";
import { getMatchingServerUrl } from "../servers/workspaceUrls.shared.ts";
import { currentViewAtom } from "../state/settings/currentView.shared.ts";
import {
  SERVER_TAB_ACTIVATED,
  SIDE_BAR_SERVER_SELECTED,
  WORKSPACE_VIEW_FOCUS_REQUESTED,
} from "../store/actions.shared.ts";
import { desktopStore, dispatch, getState } from "../store/store.shared.ts";
import { getDocumentUrl } from "../workspaceContents/documentLifetimes.ts";
import {
  getServerReferenceByWebContentsId,
  getServerUrlByWebContentsId,
} from "../workspaceContents/workspaceContents.ts";

/* A reference is a server id or a URL. Only the id distinguishes two accounts in the same workspace. */

export function getKnownServers(): readonly Server[] {
  return getState().servers;
}

export function getKnownServerUrls(): string[] {
  return getKnownServers().map(({ url }) => url);
}

/** For comparison only. The result is lower-cased and must not be loaded. */
function normalizeUrl(url: string): string {
  return url.toLowerCase().replace(/\/$/, "");
}

export function getWorkspaceReference(): string | undefined {
  const view = desktopStore.get(currentViewAtom);
  return view === "add-new-server" ? undefined : view.url;
}

export function resolveServerReferenceToActualUrl(reference: string | undefined): string | undefined {
  if (!reference) return undefined;
  return findServerById(getKnownServers(), reference)?.url ?? tryNormalizeHttpUrl(reference);
}

/**
 * Returns the id of the workspace at this URL. If several accounts are members of it, picks the preferred workspace
 * or that of its account, then the selected one or that of its account, then the first.
 */
export function resolveServerUrlToReference(
  serverUrl: string,
  preferredReference?: string,
): string | undefined {
  const servers = getKnownServers();
  const candidates = servers.filter(({ url }) => normalizeUrl(url) === normalizeUrl(serverUrl));
  const matches = [preferredReference, getWorkspaceReference()].map((reference) => {
    const server = reference ? findServerByReference(servers, reference) : undefined;
    if (!server || candidates.includes(server)) return server;
    return candidates.find((candidate) => isOfSameAccount(candidate, server));
  });
  const match = matches.find((server) => server !== undefined) ?? candidates[0];
  return match && getServerId(match);
}

function isOfSameAccount(left: Server, right: Server): boolean {
  return left.accountUserHash !== undefined && left.accountUserHash === right.accountUserHash;
}

/** Returns the URL of the workspace that a window opened by `opener` belongs to. */
export function resolveServerUrlForWindowOpen(opener: WebContents, targetUrl: string): string | undefined {
  const own = resolveServerReferenceToActualUrl(getServerReferenceByWebContentsId(opener.id));
  if (own) return own;
  const registeredUrl = getServerUrlByWebContentsId(opener.id);
  if (registeredUrl) return resolveServerReferenceToActualUrl(registeredUrl);
  const knownUrls = getKnownServerUrls();
  return (
    getMatchingServerUrl(getDocumentUrl(opener), knownUrls) ??
    getMatchingServerUrl(targetUrl, knownUrls) ??
    resolveServerReferenceToActualUrl(getWorkspaceReference())
  );
}

/** Selects the workspace, and the tab if one is given. Doesn't reveal the window. */
export function selectWorkspaceTab(serverReference: string, tabId?: string): void {
  dispatch({ type: SIDE_BAR_SERVER_SELECTED, payload: serverReference });
  if (tabId) dispatch({ type: SERVER_TAB_ACTIVATED, payload: { serverUrl: serverReference, tabId } });
}

/** Selects the workspace, and the tab if one is given, reveals the window and moves the focus there. */
export function switchToWorkspace(serverReference: string, tabId?: string): void {
  selectWorkspaceTab(serverReference, tabId);
  dispatch({ type: WORKSPACE_VIEW_FOCUS_REQUESTED, payload: { url: serverReference, view: "server" } });
}

/**
 * True if this is the selected workspace. If it is only the fallback for a selection that no longer exists,
 * this also selects it.
 */
export function claimSelectedServerView(serverId: string): boolean {
  const reference = getWorkspaceReference();
  if (reference === undefined) return false;
  if (reference === serverId) return true;
  const selected = resolveSelectedServer(getKnownServers(), reference);
  if (!selected || getServerId(selected.server) !== serverId) return false;
  if (selected.isFallback) dispatch({ type: SIDE_BAR_SERVER_SELECTED, payload: serverId });
  return true;
}
