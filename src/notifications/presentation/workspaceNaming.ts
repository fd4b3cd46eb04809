/*
 * Works out which workspace a notification belongs to and how its subtitle names it. The source's
 * own URL and reference come first, and the target URL's origin fills in when the source has no
 * URL. The server found this way then decides the subtitle, which names the workspace only when
 * several are known.
 */
import { t } from "../../i18n/translate.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { findServerById, findServerByUrl, getServerId } from "../../servers/serverIdentity.shared.ts";
import { getKnownServers } from "../../serverView/serverReferences.ts";
import {
  getSourceServerReference,
  getSourceServerUrl,
  type NotificationSource,
} from "../notificationSource.ts";

export interface NotificationWorkspace {
  readonly serverUrl: string | undefined;
  readonly serverReference: string | undefined;
  /** The request's subtitle, preceded by the workspace's name if there are several workspaces. */
  readonly subtitle: string | undefined;
}

/**
 * Uses `||` so that an empty name falls through to the next one.
 */
function getName({ workspaceName, title, displayUrl }: Server): string | undefined {
  return workspaceName || title || displayUrl;
}

/** Adds the account's e-mail address if another workspace has the same name. */
function getDisplayName(server: Server): string | undefined {
  const name = getName(server) || tryParseUrl(server.url)?.hostname;
  // `server` is told apart by object identity, so it must come from the known servers, or it would
  // count as its own namesake.
  const isShared = getKnownServers().some((other) => other !== server && getName(other) === name);
  return name && isShared && server.accountEmail ? `${name} (${server.accountEmail})` : name;
}

function buildSubtitle(server: Server | undefined, subtitle: string | undefined): string | undefined {
  const workspace = server && getKnownServers().length > 1 ? getDisplayName(server) : undefined;
  // With only one of the two there is nothing to combine, so that one is returned as it is.
  if (!workspace || !subtitle) return workspace || subtitle;
  return t("notifications.workspaceSubtitle", { workspace, subtitle });
}

export function resolveNotificationWorkspace(
  source: NotificationSource,
  { targetUrl, subtitle }: { readonly targetUrl?: string; readonly subtitle?: string },
): NotificationWorkspace {
  const servers = getKnownServers();
  // A page that has just closed is no longer registered, but its notification may still name the workspace.
  const url = getSourceServerUrl(source) ?? (targetUrl && tryParseUrl(targetUrl)?.origin);
  const serverAtUrl = url ? findServerByUrl(servers, url) : undefined;
  // The source's reference goes first because two accounts can share a URL, which alone would not
  // tell them apart.
  const serverReference = getSourceServerReference(source) ?? (serverAtUrl && getServerId(serverAtUrl));
  // A reference that matches no known server falls back to the server at the URL, yet is still
  // returned as `serverReference`.
  const server = (serverReference && findServerById(servers, serverReference)) || serverAtUrl;
  return {
    serverUrl: getSourceServerUrl(source) ?? serverAtUrl?.url,
    serverReference,
    subtitle: buildSubtitle(server, subtitle),
  };
}
