import { tryParseUrl } from "../../lang/urls.shared.ts";
import {
  getExternalMeetingWorkspaceApiOrigin,
  toWebSocketOrigin,
} from "../../palvix/api/workspaceApiOrigin.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { getServerId } from "../../servers/serverIdentity.shared.ts";
import { ZORBEL_WORKSPACE_SUBDOMAIN_PATTERN } from "../../servers/serviceHosts.shared.ts";
import type { WorkspaceEntry } from "../../store/accounts/accounts.shared.ts";

/** Files behind this path need the page's session, so they cannot be used as notification icons. */
const PROTECTED_FILE_PATH = "/api/v1/file/";

/** One workspace of one account, as the notifiers address it. */
export interface NotifierTarget {
  readonly serverId: string;
  /** The base of all links into the workspace. */
  readonly serverUrl: string;
  readonly partition: string;
  readonly accountUserHash: string;
  readonly workspaceId: number;
  readonly workspaceUserId: number;
  readonly subdomain: string;
  readonly workspaceName: string;
  readonly apiOrigin: string;
  readonly socketUrl: string;
}

/** Returns an access token of the workspace's account, and another one if given one that was refused. */
export type TokenSource = (rejectedToken?: string) => Promise<string>;

/** Returns undefined if the workspace belongs to no signed-in account, or if its address is not trusted. */
export function buildNotifierTarget(
  server: Server,
  workspaces: readonly WorkspaceEntry[],
): NotifierTarget | undefined {
  const serverId = getServerId(server);
  const workspace = workspaces.find(
    (entry) =>
      entry.serverId === serverId &&
      (!server.partition || entry.partition === server.partition) &&
      (!server.accountUserHash || entry.accountUserHash === server.accountUserHash),
  );
  const subdomain = workspace?.subdomain.trim().toLowerCase() ?? "";
  if (!workspace || !ZORBEL_WORKSPACE_SUBDOMAIN_PATTERN.test(subdomain)) return undefined;
  const apiOrigin = getExternalMeetingWorkspaceApiOrigin(workspace);
  const { partition, accountUserHash } = workspace;
  if (!apiOrigin || !partition || !accountUserHash) return undefined;
  return {
    serverId,
    serverUrl: server.url,
    partition,
    accountUserHash,
    workspaceId: workspace.workspaceId,
    workspaceUserId: workspace.workspaceUserId,
    subdomain,
    workspaceName: workspace.workspaceName || server.workspaceName || server.title || subdomain,
    apiOrigin,
    socketUrl: `${toWebSocketOrigin(apiOrigin)}/ws?subdomain=${subdomain}`,
  };
}

const IDENTIFYING_FIELDS = [
  "serverId",
  "partition",
  "accountUserHash",
  "workspaceId",
  "workspaceUserId",
  "socketUrl",
  "apiOrigin",
  "serverUrl",
] as const satisfies readonly (keyof NotifierTarget)[];

/** False if a notifier of `left` cannot serve `right`. A new workspace name does not matter. */
export function isSameNotifierTarget(left: NotifierTarget, right: NotifierTarget): boolean {
  return IDENTIFYING_FIELDS.every((field) => left[field] === right[field]);
}

/** Returns the URL of an avatar that can be loaded as a notification icon. */
export function resolveNotifierIconUrl(
  { apiOrigin }: NotifierTarget,
  avatarUrl: string | undefined,
): string | undefined {
  const url = avatarUrl ? tryParseUrl(avatarUrl, apiOrigin) : undefined;
  return url?.protocol === "https:" && !url.pathname.startsWith(PROTECTED_FILE_PATH) ? url.href : undefined;
}
