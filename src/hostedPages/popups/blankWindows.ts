import type { BrowserWindow, WebContents, WindowOpenHandlerResponse } from "electron";
import { markNavigationSelfGuarded } from "../../ipc/pageSecurity.ts";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { isHttpUrl } from "../../lang/urls.shared.ts";
import {
  captureWorkspaceDocumentLifetime,
  onDocumentGone,
} from "../../workspaceContents/documentLifetimes.ts";
import { createPopupWebPreferences, denyWindowOpen, ORDINARY_WINDOW_OPTIONS } from "./popupPolicy.ts";

/*
 * Web applications open an empty window during a click and give it its URL after an asynchronous step. Such a
 * window is never shown: its first navigation is cancelled and routed like any other new tab.
 */

const BLANK_WINDOW_LIFETIME_MS = MS_PER_MINUTE;

/** A window that was allowed but has not been created yet. */
export interface PendingBlankWindow {
  readonly hasSameDocument: () => boolean;
}

const pendingBlankWindowOpeners = new WeakMap<WebContents, PendingBlankWindow>();
const blankWindowsByOpener = new WeakMap<WebContents, Set<BrowserWindow>>();

export function allowBlankWindow(opener: WebContents): WindowOpenHandlerResponse {
  pendingBlankWindowOpeners.set(opener, { hasSameDocument: captureWorkspaceDocumentLifetime(opener) });
  return {
    action: "allow",
    overrideBrowserWindowOptions: {
      ...ORDINARY_WINDOW_OPTIONS,
      width: 1,
      height: 1,
      show: false,
      focusable: false,
      skipTaskbar: true,
      webPreferences: createPopupWebPreferences(opener.session),
    },
  };
}

export function getPendingBlankWindow(opener: WebContents): PendingBlankWindow | undefined {
  return pendingBlankWindowOpeners.get(opener);
}

/** Does nothing if a later request has replaced `pending`. */
export function forgetPendingBlankWindow(opener: WebContents, pending: PendingBlankWindow | undefined): void {
  if (pendingBlankWindowOpeners.get(opener) === pending) pendingBlankWindowOpeners.delete(opener);
}

export function getBlankWindows(opener: WebContents): BrowserWindow[] {
  return [...(blankWindowsByOpener.get(opener) ?? [])];
}

/** Calls `route` with the first web URL that the window navigates to. */
export function setUpBlankWindow(
  opener: WebContents,
  window: BrowserWindow,
  pending: PendingBlankWindow,
  route: (url: string) => void,
): void {
  const destroy = () => {
    if (!window.isDestroyed()) window.destroy();
  };
  forgetPendingBlankWindow(opener, pending);
  if (!pending.hasSameDocument()) {
    destroy();
    return;
  }
  const windows = blankWindowsByOpener.get(opener) ?? new Set();
  blankWindowsByOpener.set(opener, windows.add(window));
  const expiry = setTimeout(destroy, BLANK_WINDOW_LIFETIME_MS).unref();
  const stopWatchingOpener = onDocumentGone(opener, destroy);
  window.once("closed", () => {
    windows.delete(window);
    clearTimeout(expiry);
    stopWatchingOpener();
  });

  let hasNavigated = false;
  const divert = (event: { readonly url: string; readonly isMainFrame: boolean; preventDefault(): void }) => {
    if (!event.isMainFrame) return;
    event.preventDefault();
    if (hasNavigated) return;
    hasNavigated = true;
    // Deferred: Chromium is still using the contents while it dispatches their navigation event.
    setImmediate(destroy);
    if (pending.hasSameDocument() && isHttpUrl(event.url)) route(event.url);
  };
  const contents = window.webContents;
  markNavigationSelfGuarded(contents);
  contents.setWindowOpenHandler(denyWindowOpen);
  contents.on("will-navigate", divert);
  contents.on("will-redirect", divert);
}
