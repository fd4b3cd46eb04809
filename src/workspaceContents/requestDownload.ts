import type { Session, WebContents } from "electron";
import { isBlank } from "./pageState.ts";
import { getAllWebContents } from "./workspaceContents.ts";

/** False for a blank page: 'will-download' would take the download for the result of its first load. */
export function canRequestDownload(contents: WebContents): boolean {
  return !contents.isDestroyed() && !isBlank(contents) && !contents.isCrashed();
}

/**
 * Downloads a URL with the session's cookies, through one of its pages: Electron opens the save dialog over the
 * window of the page that made the request. `session.downloadURL` gives it no parent, so a click into our window
 * would hide the dialog.
 */
export function requestDownload(session: Session, url: string): void {
  const page = getAllWebContents().find(
    (contents) => canRequestDownload(contents) && contents.session === session,
  );
  (page ?? session).downloadURL(url);
}
