import { isRecent, MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { findServerById } from "../../servers/serverIdentity.shared.ts";
import { withServerOrigin } from "../../servers/workspaceUrls.shared.ts";
import { canRequestDownload } from "../../workspaceContents/requestDownload.ts";
import { listWebContentsByServerReference } from "../../workspaceContents/workspaceContents.ts";
import { getKnownServers } from "../serverReferences.ts";

/** Long enough to sign in, and short enough that the user still expects the save dialog. */
const FILE_LINK_TTL_MS = 10 * MS_PER_MINUTE;
const MAX_WAITING_LINKS = 32;

interface FileLink {
  readonly serverId: string;
  readonly url: string;
  readonly clickedAt: number;
}

/**
 * Downloads the files that links from outside a workspace point to. A link waits until its workspace shows a
 * page: the workspace may not have been opened since the start, or the user may have to sign in first.
 */
export function createFileLinks() {
  /** Keyed by workspace and URL, because the user may click again while the workspace loads. */
  const waiting = new Map<string, FileLink>();

  /** Compares times instead of setting a timer, which would pause while the machine sleeps. */
  function dropExpiredLinks(): void {
    for (const [key, { clickedAt }] of waiting) {
      if (!isRecent(clickedAt, FILE_LINK_TTL_MS)) waiting.delete(key);
    }
  }

  function startFileDownloads(): void {
    dropExpiredLinks();
    for (const [key, { serverId, url }] of waiting) {
      const page = listWebContentsByServerReference(serverId).find(canRequestDownload);
      if (!page || findServerById(getKnownServers(), serverId)?.userLoggedIn === false) continue;
      waiting.delete(key);
      // A regional workspace is signed in only on its regional host, which the page shows.
      page.downloadURL(withServerOrigin(page.getURL(), url));
    }
  }

  return {
    /** The caller shows the workspace, which loads one of its pages. */
    downloadFileLink(serverId: string, url: string): void {
      waiting.set(`${serverId} ${url}`, { serverId, url, clickedAt: Date.now() });
      if (waiting.size > MAX_WAITING_LINKS) waiting.delete(waiting.keys().next().value!);
      startFileDownloads();
    },
    /** Call when a page has loaded. */
    startFileDownloads,
    getWaitingFileLinks(): string[] {
      dropExpiredLinks();
      return [...waiting.values()].map(({ url }) => url);
    },
  };
}

export const { downloadFileLink, startFileDownloads, getWaitingFileLinks } = createFileLinks();
