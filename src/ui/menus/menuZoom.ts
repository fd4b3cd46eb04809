import type { BrowserWindow } from "electron";
import type { Undo } from "../../lang/undo.shared.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { getWorkspaceZoomLevel, setWorkspaceZoomLevel } from "../../serverView/input/zoom.ts";
import { getSelectedReference } from "../../serverView/serverReferences.ts";
import { currentViewAtom } from "../../state/settings/currentView.shared.ts";
import { clampZoomLevel } from "../../state/settings/workspaceSettings.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { isServerTabContents } from "../../workspaceContents/workspaceContents.ts";
import { isWorkspaceSelected, logger } from "./menuItems.ts";
import { getSelectedWorkspacePage } from "./pageCommands.ts";

/** Zooms the selected workspace, or the root page on the sign-in view. An adjustment of 0 resets. */
export function adjustActiveSurfaceZoom(window: BrowserWindow, adjustment: -1 | 0 | 1): void {
  const workspaceReference = getSelectedReference();
  const page = workspaceReference ? getSelectedWorkspacePage() : window.webContents;
  if (!page || page.isDestroyed()) {
    logger.debug("zoom: no active surface", { workspaceReference });
    return;
  }
  const isServerTab = isServerTabContents(page);
  const currentLevel = isServerTab ? getWorkspaceZoomLevel(page) : page.getZoomLevel();
  const nextLevel = adjustment === 0 ? 0 : clampZoomLevel(currentLevel + adjustment);
  logger.debug("zoom", { workspaceReference, isServerTab, currentLevel, nextLevel });
  if (nextLevel === currentLevel) return;
  if (isServerTab) setWorkspaceZoomLevel(page, nextLevel);
  else page.setZoomLevel(nextLevel);
}

/**
 * Holds the root page at zoom 0 while a workspace is shown, because the views are placed by its CSS pixels.
 * The sign-in view gets its own zoom back when it returns.
 */
export function syncRootWindowZoomForCurrentView(): Undo {
  let shellZoomLevel = 0;
  let wasWorkspace = false;

  function sync(): void {
    try {
      const page = getLiveRootWindow()?.webContents;
      if (!page || page.isDestroyed()) return;
      const isWorkspace = isWorkspaceSelected();
      if (!isWorkspace && !wasWorkspace) return;
      const level = page.getZoomLevel();
      if (!wasWorkspace) shellZoomLevel = level;
      wasWorkspace = isWorkspace;
      const wantedLevel = isWorkspace ? 0 : shellZoomLevel;
      if (level !== wantedLevel) page.setZoomLevel(wantedLevel);
    } catch (error) {
      logger.warn("Could not sync app-shell zoom for the current view", error);
    }
  }

  sync();
  return desktopStore.sub(currentViewAtom, sync);
}
