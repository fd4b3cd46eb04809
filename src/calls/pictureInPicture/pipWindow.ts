import type { BrowserWindow, Referrer, WebContents } from "electron";
import { markNavigationSelfGuarded } from "../../ipc/pageSecurity.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { sanitizeErrorForLog } from "../../logging/scrubbing.shared.ts";
import { floatAboveAll, showFloating } from "../../rootWindow/floatingWindow/floatAbove.ts";
import { placeWindow, showInPlace } from "../../rootWindow/placeWindow.ts";
import { isActiveTrustedWorkspaceOpener } from "../../serverView/routing/trustedOpener.ts";
import { bindPipMediaInput } from "../../workspaceContents/mediaControlInput.ts";
import {
  consumeWorkspaceUserGesture,
  markWorkspaceUserGesture,
} from "../../workspaceContents/userGestures.ts";
import { isUnexpired, revokePipAuthorization } from "./pipAuthorization.ts";
import { getNewPipWorkArea, getPipInitialBounds } from "./pipBounds.ts";
import { isEligibleForAutoPip, isPendingPipStillAuthorized } from "./pipEligibility.ts";
import { PIP_WINDOW_URL } from "./pipProtocol.shared.ts";
import {
  endPendingPipOpen,
  getPendingPipOpen,
  hasAutomaticPipWindow,
  markPipWindowShown,
  registerPipWindow,
  releasePipWindow,
} from "./pipRegistry.ts";
import { injectPipWindowChrome } from "./pipWindowChrome.ts";

const logger = createLogger("serverView");

const PIP_SHOW_FALLBACK_MS = 1200;
const PIP_CLOSE_GRACE_MS = 1500;

/** A minimised window could not be restored on Linux, where it is not in the taskbar. */
export const isPipMinimizeRestorable = () => process.platform !== "linux";

/**
 * Sets up a window that the opener's pending open has allowed, or closes it if the opener may no longer have
 * one.
 */
export function setUpPendingPipWindow(opener: WebContents, window: BrowserWindow, referrer: Referrer): void {
  const pending = getPendingPipOpen(opener);
  lockPipWindowNavigation(window);
  if (!pending || !isUnexpired(pending) || !isPendingPipStillAuthorized(opener, pending, referrer)) {
    endPendingPipOpen(opener);
    // The opener may have moved its picture into the window, and takes it back on 'pagehide'. `destroy` does not
    // promise that event, and neither does `close` before Electron knows of the listener, which is after this task.
    setImmediate(retirePipWindow, window);
    return;
  }
  registerPipWindow(opener, window, pending.allowBackground);
  bindPipMediaInput(opener, window, () => markWorkspaceUserGesture(opener));
  restoreOnRequest(opener, window);
  placePipWindow(window);
  window.webContents.on("dom-ready", () => {
    injectPipWindowChrome(window.webContents, isPipMinimizeRestorable()).catch((error) =>
      logger.error("[serverView] Failed to inject PiP window chrome:", sanitizeErrorForLog(error)),
    );
  });
  installPipWindowShowLogic(opener, window, pending.allowBackground);
}

/** The window only ever shows the blank document that its opener fills. */
function lockPipWindowNavigation(window: BrowserWindow): void {
  const { webContents } = window;
  window.on("page-title-updated", (event) => event.preventDefault());
  markNavigationSelfGuarded(webContents);
  webContents.setWindowOpenHandler(() => ({ action: "deny" }));
  const preventPipEscape = (event: {
    readonly url: string;
    readonly isMainFrame: boolean;
    preventDefault(): void;
  }) => {
    if (event.isMainFrame && event.url !== PIP_WINDOW_URL) event.preventDefault();
  };
  webContents.on("will-navigate", preventPipEscape);
  webContents.on("will-redirect", preventPipEscape);
  // Electron shows no dialog when a `beforeunload` handler refuses, so the user could not close the window.
  webContents.on("will-prevent-unload", (event) => event.preventDefault());
  webContents.on("render-process-gone", () => {
    if (!window.isDestroyed()) window.destroy();
  });
}

/** `requestWindow` resizes and focuses the window that the page has, which leaves it minimised. */
function restoreOnRequest(opener: WebContents, window: BrowserWindow): void {
  window.webContents.on("content-bounds-updated", () => {
    if (!window.isMinimized() || !isActiveTrustedWorkspaceOpener(opener)) return;
    if (consumeWorkspaceUserGesture(opener)) window.restore();
  });
}

function placePipWindow(window: BrowserWindow): void {
  floatAboveAll(window, "floating");
  placeWindow(window, getPipInitialBounds(window.getBounds(), getNewPipWorkArea()));
}

function installPipWindowShowLogic(opener: WebContents, window: BrowserWindow, isAutomatic: boolean): void {
  const show = () => {
    stop();
    if (window.isDestroyed() || window.isVisible()) return;
    if (opener.isDestroyed() || (isAutomatic && !isEligibleForAutoPip(opener))) {
      retirePipWindow(window);
      return;
    }
    if (isAutomatic) showFloating(window);
    else showInPlace(window, () => window.show());
    markPipWindowShown(window);
  };
  const stop = () => {
    clearTimeout(fallback);
    window.removeListener("ready-to-show", show);
    window.removeListener("close", stop);
    window.removeListener("closed", stop);
  };
  // Chromium does not always report the first paint of a blank document.
  const fallback = setTimeout(show, PIP_SHOW_FALLBACK_MS).unref();
  window.once("ready-to-show", show);
  window.once("close", stop);
  window.once("closed", stop);
}

/** Lets the page close its window properly, but not keep it open. */
export function retirePipWindow(window: BrowserWindow | undefined): void {
  if (!window || window.isDestroyed()) return;
  const timer = setTimeout(() => {
    if (!window.isDestroyed()) window.destroy();
  }, PIP_CLOSE_GRACE_MS).unref();
  window.once("closed", () => clearTimeout(timer));
  window.hide();
  window.close();
}

export function retireAutomaticPipWindowOf(opener: WebContents): void {
  if (hasAutomaticPipWindow(opener)) retirePipWindow(releasePipWindow(opener));
}

/** Call when the opener's document is gone. */
export function retirePictureInPicture(opener: WebContents): void {
  endPendingPipOpen(opener);
  revokePipAuthorization(opener);
  retirePipWindow(releasePipWindow(opener));
}
