import type { BrowserWindow, Rectangle } from "electron";
import { listenTo } from "../../../lang/listenTo.ts";
import { combineUndos, type Undo } from "../../../lang/undo.shared.ts";
import { getLiveRootWindow } from "../../../rootWindow/rootWindow.ts";
import { leaveFullScreenForPage } from "../../../rootWindow/windowState.ts";
import { runInDocument } from "../../../workspaceContents/documentLifetimes.ts";
import { subscribeActiveWorkspaceChange } from "../../../workspaceContents/workspaceContents.ts";
import { closeWorkspaceFindBar, repositionWorkspaceFindBarFor } from "../../findBar/findInPage.ts";
import { logger, warnOnFailure } from "../log.ts";
import {
  isActiveEntry,
  isLiveEntry,
  isWorkspaceShutdownPending,
  type WorkspaceViewEntry,
} from "../registry.ts";
import { isRailBesideBounds } from "./geometry.ts";
import { setWorkspaceRailBeside } from "./rail.ts";
import { raiseCoversAboveWorkspaces } from "./stacking.ts";
import { getViewBounds, placeView } from "./viewPlacement.ts";

/* A view in HTML full screen covers the whole window, bars included. Its bounds are restored on exit. */

interface HtmlFullScreen {
  restoreBounds: Rectangle;
  readonly stopFollowing: Undo;
}

const fullScreens = new Map<WorkspaceViewEntry, HtmlFullScreen>();

export function attachHtmlFullScreenTracking(entry: WorkspaceViewEntry): Undo {
  const page = listenTo(entry.webContents);
  page.on("enter-html-full-screen", () => enterHtmlFullScreen(entry));
  page.on("leave-html-full-screen", () => leaveHtmlFullScreen(entry));
  return combineUndos(page.stop, () => {
    const wasInFullScreen = fullScreens.has(entry);
    forgetHtmlFullScreen(entry);
    if (wasInFullScreen) endWindowFullScreen();
  });
}

function endWindowFullScreen(): void {
  if (!isWorkspaceShutdownPending()) leaveFullScreenForPage();
}

export function getHtmlFullScreenRestoreBounds(entry: WorkspaceViewEntry): Rectangle | undefined {
  return fullScreens.get(entry)?.restoreBounds;
}

/** Returns false if the page is not in HTML full screen. */
export function deferBoundsUntilHtmlFullScreenEnds(entry: WorkspaceViewEntry, bounds: Rectangle): boolean {
  const fullScreen = fullScreens.get(entry);
  if (fullScreen) fullScreen.restoreBounds = bounds;
  return fullScreen !== undefined;
}

function enterHtmlFullScreen(entry: WorkspaceViewEntry): void {
  const host = getLiveRootWindow();
  if (!host) return;
  if (!fullScreens.has(entry)) {
    const window = listenTo(host);
    window.on("resize", () => coverHost(host, entry));
    window.on("leave-full-screen", () => endPageFullScreen(entry));
    // Otherwise the window would stay in full screen for another tab, which can't end it with Escape.
    const stopFollowingTabs = subscribeActiveWorkspaceChange(() => {
      if (isActiveEntry(entry)) return;
      endPageFullScreen(entry);
      // Not left to the page: if its tab is being closed, it is gone before it can answer.
      endWindowFullScreen();
    });
    fullScreens.set(entry, {
      restoreBounds: getViewBounds(entry.view),
      stopFollowing: combineUndos(window.stop, stopFollowingTabs),
    });
  }
  closeWorkspaceFindBar();
  coverHost(host, entry);
  warnOnFailure("[wcv] failed to raise a fullscreen workspace view", () =>
    host.contentView.addChildView(entry.view),
  );
  raiseCoversAboveWorkspaces();
}

/** Electron itself ends the full screen only of a window's own page, not that of a page in a view. */
function endPageFullScreen(entry: WorkspaceViewEntry): void {
  leaveHtmlFullScreen(entry);
  const exit = "document.fullscreenElement && document.exitFullscreen()";
  runInDocument(entry.webContents, exit).catch((error) =>
    logger.warn("[wcv] could not end the page's full screen", error),
  );
}

function coverHost(host: BrowserWindow, entry: WorkspaceViewEntry): void {
  const { width, height } = host.getContentBounds();
  place(entry, { x: 0, y: 0, width, height });
}

function leaveHtmlFullScreen(entry: WorkspaceViewEntry): void {
  const restoreBounds = getHtmlFullScreenRestoreBounds(entry);
  forgetHtmlFullScreen(entry);
  if (restoreBounds && isLiveEntry(entry)) place(entry, restoreBounds);
}

function forgetHtmlFullScreen(entry: WorkspaceViewEntry): void {
  fullScreens.get(entry)?.stopFollowing();
  fullScreens.delete(entry);
}

function place({ view, webContents }: WorkspaceViewEntry, bounds: Rectangle): void {
  placeView(view, bounds);
  setWorkspaceRailBeside(webContents, isRailBesideBounds(bounds));
  repositionWorkspaceFindBarFor(webContents);
}
