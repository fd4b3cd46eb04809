import type { Session } from "electron";
import { isBlank } from "../../workspaceContents/documentLifetimes.ts";
import { getAllWebContents } from "../../workspaceContents/workspaceContents.ts";

/**
 * Downloads a URL with the session's cookies, through one of its pages: Electron opens the save dialog over the
 * window of the page that made the request. `session.downloadURL` gives it no parent, so a click into our window
 * would hide the dialog.
 */
export function requestDownload(session: Session, url: string): void {
  // A blank page does not count. 'will-download' would take the download for the result of its first load.
  const page = getAllWebContents().find(
    (contents) =>
      !contents.isDestroyed() && contents.session === session && !isBlank(contents) && !contents.isCrashed(),
  );
  (page ?? session).downloadURL(url);
}
