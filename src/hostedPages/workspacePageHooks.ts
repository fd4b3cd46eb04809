import type { BrowserWindow, WebContents } from "electron";
import { createLogger } from "../logging/logger.shared.ts";
import { isModalOverlayBlockingInput, yieldInputToOverlay } from "../rootWindow/overlay/overlayView.ts";
import { HOME_TAB_ID } from "../servers/server.shared.ts";
import { findServerById } from "../servers/serverIdentity.shared.ts";
import { installWorkspaceFocusRestoreOnActivation } from "../serverView/input/keyboardReturn.ts";
import { handleTabShortcutInput } from "../serverView/input/shortcuts.ts";
import { initializeWorkspaceZoom } from "../serverView/input/zoom.ts";
import { getKnownServers } from "../serverView/serverReferences.ts";
import {
  setWebContentsViewAttachHandler,
  setWebContentsViewReadyHandler,
} from "../serverView/views/mount.ts";
import { registerWorkspaceRendererActionScope } from "../store/actionBus.ts";
import {
  WORKSPACE_VIEW_ATTACHED,
  WORKSPACE_VIEW_PAGE_TITLE_CHANGED,
  WORKSPACE_VIEW_READY,
} from "../store/actions.shared.ts";
import { dispatch } from "../store/store.shared.ts";
import {
  invalidateWorkspaceDocumentPermissions,
  onMainFrameDocumentCommitted,
} from "../workspaceContents/documentLifetimes.ts";
import {
  getActiveWorkspaceTabContents,
  getServerReferenceByWebContentsId,
  getTabIdByWebContentsId,
  isActiveWorkspaceTabContents,
} from "../workspaceContents/workspaceContents.ts";
import { guardWorkspaceNavigation } from "./workspaceNavigation.ts";

/* What each workspace page is given: before it loads anything, and when its first document is ready. */

const logger = createLogger("serverView");

const readyPages = new WeakSet<WebContents>();

export function installWorkspaceAttachHandling(window: BrowserWindow): void {
  const noteKeyboardHolder = installWorkspaceFocusRestoreOnActivation(window);
  setWebContentsViewAttachHandler((page, serverId, serverUrl) => {
    const { id } = page;
    registerWorkspaceRendererActionScope(page, serverUrl, serverId);
    guardWorkspaceNavigation(page, { window, serverId, serverUrl });
    page.on("preload-error", (_event, file, error) => {
      logger.error("[serverView] workspace bridge script failed to load", { webContentsId: id, file }, error);
    });

    const endDocument = () => invalidateWorkspaceDocumentPermissions(page);
    onMainFrameDocumentCommitted(page, endDocument);
    page.on("render-process-gone", endDocument);

    // A view is shown, and takes keys, before its first document is ready.
    initializeWorkspaceZoom(page, serverId);
    yieldInputToOverlay(page);
    takeShortcutsFrom(page, id);
    page.on("focus", () => {
      if (isModalOverlayBlockingInput()) return;
      if (isActiveWorkspaceTabContents(page)) noteKeyboardHolder(page);
      // Nobody must write into a page that they don't see.
      else if (!window.isDestroyed()) (getActiveWorkspaceTabContents() ?? window.webContents).focus();
    });

    if (isHomePage(page)) {
      dispatch({ type: WORKSPACE_VIEW_ATTACHED, payload: { url: serverId, webContentsId: id } });
    }
  });
}

/** Without an id, the page is the window's own, and the keys act on the selected workspace. */
export function takeShortcutsFrom(page: WebContents, workspacePageId?: number): void {
  page.on("before-input-event", (event, input) => {
    if (!isModalOverlayBlockingInput()) handleTabShortcutInput(event, input, workspacePageId);
  });
}

export function installWorkspaceReadyHandling(): void {
  setWebContentsViewReadyHandler((page, serverId) => {
    // A workspace's record forgets its page whenever the list of workspaces is loaded anew.
    if (isHomePage(page) && findServerById(getKnownServers(), serverId)?.webContentsId !== page.id) {
      dispatch({ type: WORKSPACE_VIEW_READY, payload: { url: serverId, webContentsId: page.id } });
    }
    if (readyPages.has(page)) return;
    readyPages.add(page);
    initializeServerWebContentsAfterReady(page);
  });
}

function initializeServerWebContentsAfterReady(page: WebContents): void {
  const reportIfShown = () => {
    if (isActiveWorkspaceTabContents(page)) reportShownTitle();
  };
  page.on("page-title-updated", reportIfShown);
  reportIfShown();
}

/** The window is named after the page that it shows. */
export function reportShownTitle(): void {
  const page = getActiveWorkspaceTabContents();
  const serverId = page && getServerReferenceByWebContentsId(page.id);
  if (!serverId) return;
  // Until its document names it, the engine calls a page by its address.
  const pageTitle = readyPages.has(page) ? page.getTitle() : "";
  dispatch({
    type: WORKSPACE_VIEW_PAGE_TITLE_CHANGED,
    payload: { url: serverId, pageTitle },
  });
}

function isHomePage({ id }: WebContents): boolean {
  return getTabIdByWebContentsId(id) === HOME_TAB_ID;
}
