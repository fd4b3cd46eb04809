import type { BrowserWindow } from "electron";
import type { Undo } from "../../lang/undo.shared.ts";
import { getWorkspaceOnboardingPage } from "../../palvix/onboarding/onboardingView.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import type { ZoomChange } from "../../serverView/input/shortcutKeys.ts";
import { zoomPage } from "../../serverView/input/zoom.ts";
import { getWorkspaceReference } from "../../serverView/serverReferences.ts";
import { currentViewAtom } from "../../state/settings/currentView.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { isWorkspaceSelected, logger } from "./menuItems.ts";
import { getSelectedWorkspacePage } from "./pageCommands.ts";

/** Zooms the selected workspace. On the sign-in view, zooms the root page or the onboarding page that covers it. */
export function adjustActiveSurfaceZoom(window: BrowserWindow, change: ZoomChange): void {
  const workspaceReference = getWorkspaceReference();
  const page = workspaceReference
    ? getSelectedWorkspacePage()
    : (getWorkspaceOnboardingPage() ?? window.webContents);
  if (!page || page.isDestroyed()) {
    logger.debug("zoom: no active surface", { workspaceReference });
    return;
  }
  zoomPage(page, change);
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
