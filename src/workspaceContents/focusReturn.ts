import { BrowserWindow, type WebContents, webContents } from "electron";

/** The page that had focus when the overlay opened. Focus returns to it on close. */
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

/** Deferred until the window is focused, so that closing a dialog doesn't steal focus from another one. */
export function restoreFocusAfterOverlay(host: BrowserWindow): void {
  cancelDeferredRestore();
  if (!host.isFocused()) {
    // The window was in the background all along, and puts the focus back itself when it is activated.
    if (!previouslyFocusedContents) return;
    const restore = () => restoreFocusAfterOverlay(host);
    host.once("focus", restore);
    cancelDeferredRestore = () => host.removeListener("focus", restore);
    return;
  }
  const previous = previouslyFocusedContents;
  previouslyFocusedContents = undefined;
  (previous && isPageOf(host, previous) ? previous : host.webContents).focus();
}

/**
 * Call with the page that would have the focus if the overlay did not. The overlay cannot remember it when it
 * opens together with the window, whose 'focus' event comes later.
 */
export function noteFocusBeneathOverlay(host: BrowserWindow, contents: WebContents): void {
  const isKnown = previouslyFocusedContents && previouslyFocusedContents !== host.webContents;
  if (!isKnown) previouslyFocusedContents = contents;
}

export function forgetFocusBeforeOverlay(): void {
  cancelDeferredRestore();
  previouslyFocusedContents = undefined;
}

/** Called when the active view changes, so that an open dialog returns focus to the new one. */
export function retargetFocusRestoreAfterOverlay(contents: WebContents | null): void {
  if (previouslyFocusedContents) previouslyFocusedContents = contents ?? undefined;
}
