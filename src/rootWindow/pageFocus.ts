import { BrowserWindow, type WebContents, type WebContentsView } from "electron";
import { listenTo } from "../lang/listenTo.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import {
  isActiveWorkspaceTabContents,
  isServerTabContents,
  subscribeActiveWorkspaceChange,
} from "../workspaceContents/workspaceContents.ts";
import { CHROME_BAR_HEIGHT, FOCUS_CHROME_BAR_CHANNEL } from "./chromeBar.shared.ts";
import { getLiveRootWindow } from "./rootWindow.ts";

/*
 * Returns the focus to the page of the root window that the user works in. A dialog takes it until it closes,
 * and Electron moves it to the root page whenever the window is activated.
 */

const logger = createLogger("rootWindow");

/** The page in a view that the user works in. Undefined while that is the root page. */
let focusedPage: WebContents | undefined;
let isDialogOpen = false;
/** True from the window's 'focus' event, which comes later than `isFocused()`, to its 'blur' event. */
let isActivated = false;

export function followPageFocus(window: BrowserWindow): Undo {
  isActivated = window.isFocused();
  const events = listenTo(window);
  events.on("focus", () => {
    isActivated = true;
    returnPageFocus();
  });
  events.on("blur", () => {
    isActivated = false;
  });
  // The root page requests the focus for the new view.
  const forget = () => {
    focusedPage = undefined;
  };
  return combineUndos(events.stop, subscribeActiveWorkspaceChange(forget));
}

/** Call on each 'focus' event of a page in the window. */
export function noteFocusedPage(page: WebContents): void {
  const isHiddenTab = isServerTabContents(page) && !isActiveWorkspaceTabContents(page);
  if (isDialogOpen || isHiddenTab) return;
  if (page !== getLiveRootWindow()?.webContents) focusedPage = page;
  else if (isActivated) focusedPage = undefined;
}

/** Focuses the page in the next task, or as soon as the window is activated and no dialog is open. */
export function requestPageFocus(page: WebContents): void {
  focusedPage = page;
  setImmediate(() => {
    if (focusedPage === page) returnPageFocus();
  });
}

/**
 * Moves the focus to the next part of the window: the root page, or the page of a visible view. Tab never leaves a
 * page. Does nothing while a view covers the tab bar, as the launch splash and HTML full screen do.
 */
export function focusNextPart(): void {
  const host = getLiveRootWindow();
  if (!host?.isFocused()) return;
  const views = (host.contentView.children as WebContentsView[]).filter(
    (view) => view.webContents && view.getVisible(),
  );
  if (views.some((view) => view.getBounds().y < CHROME_BAR_HEIGHT)) return;
  const pages = [host.webContents, ...views.map(({ webContents }) => webContents)];
  const next = pages.at(pages.findIndex((page) => page.isFocused()) - 1) ?? host.webContents;
  requestPageFocus(next);
  if (next === host.webContents) next.send(FOCUS_CHROME_BAR_CHANNEL);
}

/** Does nothing while the window is in the background, because focusing a page also activates its window. */
export function returnPageFocus(): void {
  const host = getLiveRootWindow();
  // `isFocused()` as well, because the user may have left the window before its 'focus' or 'blur' event arrives.
  if (!isActivated || isDialogOpen || !host?.isFocused()) return;
  const isPresent =
    focusedPage && !focusedPage.isDestroyed() && BrowserWindow.fromWebContents(focusedPage) === host;
  try {
    (isPresent ? focusedPage : host.webContents)?.focus();
  } catch (error) {
    logger.warn("[wcv] failed to restore workspace focus", error);
  }
}

/** Removes a view from the window. Electron leaves no page focused if the view's page had the focus. */
export function removePageView(host: BrowserWindow, view: WebContentsView, page: WebContents): void {
  const hadFocus = !page.isDestroyed() && page.isFocused();
  host.contentView.removeChildView(view);
  if (focusedPage === page) focusedPage = undefined;
  if (hadFocus) returnPageFocus();
}

export function holdFocusForDialog(): void {
  isDialogOpen = true;
}

export function returnFocusAfterDialog(): void {
  isDialogOpen = false;
  returnPageFocus();
}
