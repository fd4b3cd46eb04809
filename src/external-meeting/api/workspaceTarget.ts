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

/** A server id or URL. */
type Reference = string | undefined;

/**
 * Returns the workspace that `preferredServerId` (a server id or URL) refers to, and no other if it is given.
 * Otherwise returns the workspace that the window shows, or the only one that there is.
 */
export function resolveExternalMeetingWorkspaceTarget(
  { palvix: { workspaces, rootDomain }, servers }: RootState,
  preferredServerId?: string,
): WorkspaceTarget | undefined {
  const preferredServer = preferredServerId ? findServerByReference(servers, preferredServerId) : undefined;
  const preferred = preferredServerId
    ? findWorkspaceForReferences(
        workspaces,
        buildServerReferences(preferredServerId, preferredServer),
        preferredServer,
      )
    : undefined;
  if (preferredServerId && !preferred) {
    return preferredServer && buildWorkspaceTargetFromServer(preferredServer, rootDomain);
  }

  const view = desktopStore.get(currentViewAtom);
  const viewUrl = view === "add-new-server" ? undefined : view.url;
  const viewServer = viewUrl ? findServerByReference(servers, viewUrl) : undefined;
  const selected =
    preferred ??
    findWorkspaceForReferences(workspaces, buildServerReferences(viewUrl, viewServer), viewServer);
  if (selected) return buildSelectedWorkspaceTarget(selected, servers, [preferredServer, viewServer]);

  const candidates = [viewServer, ...(workspaces.length <= 1 ? servers : [])];
  for (const server of candidates) {
    const target = server && buildWorkspaceTargetFromServer(server, rootDomain);
    if (target) return target;
  }
  const [workspace, ...others] = workspaces;
  return workspace && others.length === 0
    ? toTarget(workspace, findServerForWorkspace(servers, workspace))
    : undefined;
}

function buildSelectedWorkspaceTarget(
  workspace: WorkspaceEntry,
  servers: readonly Server[],
  likelyServers: readonly (Server | undefined)[],
): WorkspaceTarget | undefined {
  const server =
    likelyServers.find((likely) => likely && doesWorkspaceMatchReference(workspace, getServerId(likely))) ??
    findServerForWorkspace(servers, workspace) ??
    buildWorkspaceServerFallback(workspace);
  return toTarget(workspace, server);
}

function toTarget(workspace: WorkspaceEntry, server: Server | undefined): WorkspaceTarget | undefined {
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
  references: readonly Reference[],
  server: Server | undefined,
): WorkspaceEntry | undefined {
  const candidates = server
    ? workspaces.filter((workspace) => matchesWorkspaceAccount(server, workspace))
    : workspaces;
  for (const reference of references) {
    const exact = reference && candidates.find(({ serverId }) => serverId === reference);
    if (exact) return exact;
  }
  const matches = candidates.filter((workspace) =>
    references.some((reference) => doesWorkspaceMatchReference(workspace, reference)),
  );
  return matches.length === 1 ? matches[0] : undefined;
}

/** Values that the server does not have are not compared. */
function matchesWorkspaceAccount(server: Server, workspace: WorkspaceEntry): boolean {
  const fields = ["accountUserHash", "partition", "workspaceUserId"] as const;
  return fields.every((field) => !server[field] || server[field] === workspace[field]);
}

function buildServerReferences(primary: Reference, server: Server | undefined): readonly Reference[] {
  return server ? [primary, getServerId(server), server.url, server.displayUrl, server.lastPath] : [primary];
}

function doesWorkspaceMatchReference(workspace: WorkspaceEntry, reference: Reference): boolean {
  const wanted = normalizeReference(reference);
  const { serverId, serverUrl, chatUrl, displayUrl } = workspace;
  return (
    Boolean(wanted) && [serverId, serverUrl, chatUrl, displayUrl].map(normalizeReference).includes(wanted)
  );
}

function normalizeReference(reference: Reference): Reference {
  return reference && (tryParseUrl(reference)?.href ?? reference);
}
