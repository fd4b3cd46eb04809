import { session, type WebContents } from "electron";
import { getMatchingServerUrl } from "../../servers/workspaceUrls.shared.ts";
import { getDocumentUrl } from "../../workspaceContents/documentLifetimes.ts";

function isInPartition(contents: WebContents, partition: string): boolean {
  try {
    return !contents.isDestroyed() && contents.session === session.fromPartition(partition);
  } catch {
    return false;
  }
}

/**
 * True if the page is in the partition and has not navigated to another workspace or site. The service may redirect
 * a workspace's pages from `origin` to the regional host, where they stay.
 */
export function isExactWorkspaceContents(contents: WebContents, partition: string, origin: string): boolean {
  return (
    isInPartition(contents, partition) &&
    getMatchingServerUrl(getDocumentUrl(contents), [origin]) !== undefined
  );
}
