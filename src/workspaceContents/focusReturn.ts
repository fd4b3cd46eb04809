import { BrowserWindow, type WebContents, webContents } from "electron";

/** The page that had the focus when a dialog opened, and gets it back. */
let previouslyFocusedContents: WebContents | undefined;
let cancelDeferredRestore = () => {};

function isPageOf(host: BrowserWindow, contents: WebContents): boolean {
  return !contents.isDestroyed() && BrowserWindow.fromWebContents(contents) === host;
}

export function rememberFocusBeforeOverlay(host: BrowserWindow): void {
  cancelDeferredRestore();
  const focused = webContents.getFocusedWebContents();
  if (focused && isPageOf(host, focused)) previouslyFocusedContents ??= focused;
}

/** Waits for the person to come back to the window: closing a dialog must not take them out of another one. */
export function restoreFocusAfterOverlay(host: BrowserWindow): void {
  cancelDeferredRestore();
  if (!host.isFocused()) {
    const restore = () => restoreFocusAfterOverlay(host);
    host.once("focus", restore);
    cancelDeferredRestore = () => host.removeListener("focus", restore);
    return;
  }
  const previous = previouslyFocusedContents;
  previouslyFocusedContents = undefined;
  (previous && isPageOf(host, previous) ? previous : host.webContents).focus();
}

/** Another workspace, or none, was activated under the dialog. */
export function retargetFocusRestoreAfterOverlay(contents: WebContents | null): void {
  if (previouslyFocusedContents) previouslyFocusedContents = contents ?? undefined;
}
