import { tryParseUrl } from "../../lang/urls.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import {
  findServerById,
  findServerByReference,
  findServerByUrl,
  getServerId,
} from "../../servers/serverIdentity.shared.ts";
import { currentViewAtom } from "../../state/settings/currentView.shared.ts";
import type { WorkspaceEntry } from "../../store/accounts/accounts.shared.ts";
import type { RootState } from "../../store/rootState.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { buildWorkspaceServerFallback, buildWorkspaceTargetFromServer } from "./derivedWorkspaces.ts";

/** The workspace that a meeting is transcribed in. */
export interface WorkspaceTarget {
  readonly workspace: WorkspaceEntry;
  readonly server: Server;
  readonly serverId: string;
}

/**
 * Returns the workspace that `preferredServerId` (a server id or URL) refers to, and no other if it is given.
 * Otherwise returns the workspace that the window shows, or the only one that there is.
 */
export function resolveExternalMeetingWorkspaceTarget(
  state: RootState,
  preferredServerId?: string,
): WorkspaceTarget | undefined {
  if (preferredServerId) return findTarget(state, preferredServerId);
  const view = desktopStore.get(currentViewAtom);
  const shown = view === "add-new-server" ? undefined : findTarget(state, view.url);
  return shown ?? findOnlyTarget(state);
}

/** `reference` is a server id or URL. */
function findTarget(
  { palvix: { workspaces, rootDomain }, servers }: RootState,
  reference: string,
): WorkspaceTarget | undefined {
  const server = findServerByReference(servers, reference);
  const workspace = findWorkspaceForReferences(workspaces, reference, server);
  if (workspace) return buildSelectedWorkspaceTarget(workspace, servers, server);
  return server && buildWorkspaceTargetFromServer(server, rootDomain);
}

function findOnlyTarget({ palvix: { workspaces, rootDomain }, servers }: RootState) {
  const server = workspaces.length <= 1 ? servers[0] : undefined;
  return server && buildWorkspaceTargetFromServer(server, rootDomain);
}

function buildSelectedWorkspaceTarget(
  workspace: WorkspaceEntry,
  servers: readonly Server[],
  likelyServer: Server | undefined,
): WorkspaceTarget | undefined {
  const isLikelyServer = likelyServer && doesWorkspaceMatchReference(workspace, getServerId(likelyServer));
  const server = isLikelyServer
    ? likelyServer
    : (findServerForWorkspace(servers, workspace) ?? buildWorkspaceServerFallback(workspace));
  return server && { workspace, server, serverId: getServerId(server) };
}

function findServerForWorkspace(servers: readonly Server[], workspace: WorkspaceEntry): Server | undefined {
  const candidates = servers.filter((server) => matchesWorkspaceAccount(server, workspace));
  return (
    findServerById(candidates, workspace.serverId) ??
    findServerByUrl(candidates, workspace.chatUrl) ??
    findServerByUrl(candidates, workspace.displayUrl)
  );
}

/**
 * With a server, only workspaces of its account are considered. A server id decides at once; any other
 * reference only if it fits a single workspace.
 */
function findWorkspaceForReferences(
  workspaces: readonly WorkspaceEntry[],
  reference: string,
  server: Server | undefined,
): WorkspaceEntry | undefined {
  const candidates = server
    ? workspaces.filter((workspace) => matchesWorkspaceAccount(server, workspace))
    : workspaces;
  const references = server
    ? [reference, getServerId(server), server.url, server.displayUrl, server.lastPath]
    : [reference];
  for (const id of references) {
    const exact = candidates.find(({ serverId }) => serverId === id);
    if (exact) return exact;
  }
  const matches = candidates.filter((workspace) =>
    references.some((url) => url && doesWorkspaceMatchReference(workspace, url)),
  );
  return matches.length === 1 ? matches[0] : undefined;
}

/** Values that the server does not have are not compared. */
function matchesWorkspaceAccount(server: Server, workspace: WorkspaceEntry): boolean {
  const fields = ["accountUserHash", "partition", "workspaceUserId"] as const;
  return fields.every((field) => !server[field] || server[field] === workspace[field]);
}

function doesWorkspaceMatchReference(workspace: WorkspaceEntry, reference: string): boolean {
  const { serverId, serverUrl, chatUrl, displayUrl } = workspace;
  return [serverId, serverUrl, chatUrl, displayUrl]
    .map(normalizeReference)
    .includes(normalizeReference(reference));
}

function normalizeReference(reference: string): string {
  return tryParseUrl(reference)?.href ?? reference;
}
