import type { BrowserWindow, DidCreateWindowDetails, Rectangle, WebContents } from "electron";
import { retirePictureInPicture } from "../../calls/pictureInPicture/pipWindow.ts";
import { markNavigationSelfGuarded } from "../../ipc/pageSecurity.ts";
import { isHttpUrl } from "../../lang/urls.shared.ts";
import { watchForHang } from "../../lang/watchForHang.ts";
import { getBrowserLikeUserAgent } from "../../palvix/signIn/presenters/browserLikeUserAgent.ts";
import { trackWindowPresence } from "../../platform/windowPresence.ts";
import { placeWindow, showInPlace } from "../../rootWindow/placeWindow.ts";
import { revealWindow } from "../../rootWindow/visibility.ts";
import { buildDisruptionPrompt, confirmDisruptionPrompt } from "../../workspaceContents/disruptionPrompts.ts";
import { getDocumentUrl, onDocumentGone } from "../../workspaceContents/documentLifetimes.ts";
import { keepPage } from "../../workspaceContents/keptPages.ts";
import { getServerUrlByWebContentsId } from "../../workspaceContents/workspaceContents.ts";
import { isOAuthPopup } from "./oauthPopups.ts";
import { denyWindowOpen } from "./popupPolicy.ts";

/* An isolated popup is a visible window in its opener's partition. Each hosted page has at most one. */

const OPENER_UNRESPONSIVE_GRACE_MS = 5000;

interface IsolatedPopup {
  readonly window: BrowserWindow;
  readonly requestUrl: string;
  readonly frameName: string;
  readonly isOAuth: boolean;
  /** True if a form opened the popup with a POST request. */
  readonly isPosted: boolean;
}

const popupsByOpener = new Map<WebContents, IsolatedPopup>();

export function getIsolatedPopup(opener: WebContents): IsolatedPopup | undefined {
  const popup = popupsByOpener.get(opener);
  return popup && !popup.window.isDestroyed() ? popup : undefined;
}

export function getIsolatedPopups(): BrowserWindow[] {
  return [...popupsByOpener.values()].map(({ window }) => window);
}

function retireIsolatedPopup(opener: WebContents): void {
  getIsolatedPopup(opener)?.window.destroy();
}

/** Focuses the opener's popup if it was opened for this URL. A popup for another URL makes way instead. */
export function focusExistingIsolatedPopup(opener: WebContents, requestUrl: string): boolean {
  const popup = getIsolatedPopup(opener);
  if (popup?.requestUrl !== requestUrl) {
    retireIsolatedPopup(opener);
    return false;
  }
  revealWindow(popup.window);
  return true;
}

/**
 * Closes the popup of that name, whichever page opened it. Electron would otherwise load the new URL there, with
 * the cookies of that page's partition, and create no window.
 */
export function releasePopupName(frameName: string): void {
  if (!frameName) return;
  for (const { window, frameName: taken } of popupsByOpener.values()) {
    if (taken === frameName && !window.isDestroyed()) window.destroy();
  }
}

export function setUpIsolatedPopupWindow(
  opener: WebContents,
  window: BrowserWindow,
  { url, frameName, options }: Pick<DidCreateWindowDetails, "url" | "frameName" | "options">,
  { isPosted = false } = {},
): void {
  if (!isHttpUrl(url)) {
    window.destroy();
    return;
  }
  const existing = getIsolatedPopup(opener);
  if (existing) {
    window.destroy();
    revealWindow(existing.window);
    return;
  }
  const isOAuth = isOAuthPopup(frameName, url, getServerUrlByWebContentsId(opener.id) ?? "");
  popupsByOpener.set(opener, { window, requestUrl: url, frameName, isOAuth, isPosted });
  window.once("closed", () => {
    if (popupsByOpener.get(opener)?.window === window) popupsByOpener.delete(opener);
  });
  trackWindowPresence(window);
  // On Windows, Electron may have scaled the size for another display.
  const { x, y, width, height } = options as Rectangle;
  placeWindow(window, { x, y, width, height });
  preventUnsafePopupNavigation(window.webContents);
  askIfPageRefusesToClose(window);
  // `userAgentFallback` covers what the popup loads by itself, but not a `loadURL`.
  if (isOAuth) window.webContents.setUserAgent(getBrowserLikeUserAgent());
  window.once("ready-to-show", () => {
    if (window.isDestroyed()) return;
    keepOpener(opener, window);
    showInPlace(window, () => window.show());
  });
}

/** Discarding the opener would close the popup, in which the user may be typing. A crashed one has nothing to lose. */
function keepOpener(opener: WebContents, popup: BrowserWindow): void {
  const release = keepPage(opener);
  popup.once("closed", release);
  popup.webContents.once("render-process-gone", release);
}

/**
 * Call on 'will-download'. If the first load of a popup has become a download, the popup has nothing to show and
 * would stay hidden: Electron emits no 'ready-to-show'. Closes the popup and returns it in that case.
 */
export function closeDownloadedPopup(contents: WebContents): Pick<IsolatedPopup, "isPosted"> | undefined {
  const popup = popupsByOpener
    .values()
    .find(({ window }) => !window.isDestroyed() && window.webContents === contents);
  if (!popup || isHttpUrl(getDocumentUrl(contents))) return undefined;
  // Deferred: Chromium is still turning the navigation into a download.
  setImmediate(() => popup.window.isDestroyed() || popup.window.destroy());
  return popup;
}

/** Allows every web page, because a sign-in passes through the identity provider's own. */
function preventUnsafePopupNavigation(contents: WebContents): void {
  markNavigationSelfGuarded(contents);
  contents.setWindowOpenHandler(denyWindowOpen);
  const refuse = (event: { readonly url: string; readonly isMainFrame: boolean; preventDefault(): void }) => {
    if (event.isMainFrame && !isHttpUrl(event.url)) event.preventDefault();
  };
  contents.on("will-navigate", refuse);
  contents.on("will-redirect", refuse);
}

/** Electron obeys `beforeunload` without a dialog, so a page could keep the user from closing its window. */
function askIfPageRefusesToClose(window: BrowserWindow): void {
  let isClosing = false;
  window.on("close", () => {
    isClosing = true;
  });
  window.webContents.on("will-prevent-unload", async () => {
    if (!isClosing) return;
    isClosing = false;
    const prompt = buildDisruptionPrompt("close-tab", undefined, "unsavedWork")!;
    if ((await confirmDisruptionPrompt(prompt, window)) && !window.isDestroyed()) window.destroy();
  });
}

/** Closes the page's windows once the document that opened them is gone or stays unresponsive. */
export function installWorkspaceChildWindowTracking(opener: WebContents): void {
  const retire = () => {
    retirePictureInPicture(opener);
    retireIsolatedPopup(opener);
  };
  onDocumentGone(opener, retire);
  watchForHang(opener, OPENER_UNRESPONSIVE_GRACE_MS, retire);
}
