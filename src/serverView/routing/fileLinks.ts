import { findServerById } from "../../servers/serverIdentity.shared.ts";
import { canRequestDownload } from "../../workspaceContents/requestDownload.ts";
import { listWebContentsByServerReference } from "../../workspaceContents/workspaceContents.ts";
import { getKnownServers } from "../serverReferences.ts";

interface FileLink {
  readonly serverId: string;
  readonly url: string;
}

/**
 * Downloads the files that links from outside the workspace point to. A link waits until its workspace shows a
 * page: the workspace may not have been opened since the start, or the user may have to sign in first.
 */
export function createFileLinks() {
  const waiting = new Set<FileLink>();

  function startFileDownloads(): void {
    for (const link of waiting) {
      const page = listWebContentsByServerReference(link.serverId).find(canRequestDownload);
      if (!page || findServerById(getKnownServers(), link.serverId)?.userLoggedIn === false) continue;
      waiting.delete(link);
      page.downloadURL(link.url);
    }
  }

  return {
    /** The caller shows the workspace, which loads one of its pages. */
    downloadFileLink(serverId: string, url: string): void {
      waiting.add({ serverId, url });
      startFileDownloads();
    },
    /** Call when a page has loaded. */
    startFileDownloads,
    getWaitingFileLinks: () => [...waiting].map(({ url }) => url),
  };
}

export const { downloadFileLink, startFileDownloads, getWaitingFileLinks } = createFileLinks();
