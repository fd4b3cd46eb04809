import { session, type WebContents, webContents } from "electron";
import { createLogger } from "../../logging/logger.shared.ts";
import { getExternalMeetingCanonicalWorkspaceOrigin } from "../../palvix/api/workspaceApiOrigin.shared.ts";
import { getMatchingServerUrl } from "../../servers/workspaceUrls.shared.ts";
import { getDocumentUrl } from "../../workspaceContents/documentLifetimes.ts";
import {
  getAllWebContents,
  getWebContentsByServerReference,
} from "../../workspaceContents/workspaceContents.ts";
import type { WorkspaceTarget } from "./workspaceTarget.ts";

const logger = createLogger("external-meeting");

export interface WorkspacePage {
  readonly contents: WebContents;
  readonly origin: string;
  readonly partition: string;
}

function isInPartition(contents: WebContents, partition: string): boolean {
  try {
    return !contents.isDestroyed() && contents.session === session.fromPartition(partition);
  } catch {
    return false;
  }
}

/** The service may redirect a workspace's pages from `origin` to the regional host, where they stay. */
function isOnWorkspaceHost(url: string, origin: string): boolean {
  return getMatchingServerUrl(url, [origin]) !== undefined;
}

/** True if the page is in the partition and has not navigated to another workspace or site. */
export function isExactWorkspaceContents(contents: WebContents, partition: string, origin: string): boolean {
  return isInPartition(contents, partition) && isOnWorkspaceHost(getDocumentUrl(contents), origin);
}

/** Returns a live hosted page of the workspace, preferably its home page. It may still be loading. */
export function resolveWorkspacePage({
  workspace,
  server,
  serverId,
}: WorkspaceTarget): WorkspacePage | undefined {
  const partition = server.partition || workspace.partition;
  const origin = getExternalMeetingCanonicalWorkspaceOrigin(workspace);
  if (!partition || !origin) {
    logger.error("The workspace to transcribe in has no partition or origin");
    return undefined;
  }
  const registered = getAllWebContents();
  const candidates = [
    getWebContentsByServerReference(serverId),
    server.webContentsId === undefined ? undefined : webContents.fromId(server.webContentsId),
    ...registered,
  ];
  const contents = candidates.find(
    (candidate) =>
      candidate && isInPartition(candidate, partition) && isOnWorkspaceHost(candidate.getURL(), origin),
  );
  if (contents) return { contents, origin, partition };
  logger.error(`No open page belongs to the workspace to transcribe in; pages=${registered.length}`);
  return undefined;
}
