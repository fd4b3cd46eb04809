import type { BrowserWindow, WebContents } from "electron";
import { createLogger } from "../logging/logger.shared.ts";
import { isModalOverlayBlockingInput, yieldInputToOverlay } from "../rootWindow/overlay/overlayView.ts";
import { HOME_TAB_ID } from "../servers/server.shared.ts";
import { findServerById } from "../servers/serverIdentity.shared.ts";
import { installWorkspaceFocusRestoreOnActivation } from "../serverView/input/focusRestore.ts";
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

/* Per-page wiring: the attach hook runs before the first load, the ready hook on each 'dom-ready'. */

const logger = createLogger("serverView");

const readyPages = new WeakSet<WebContents>();

export function installWorkspaceAttachHandling(window: BrowserWindow): void {
  const noteFocusedPage = installWorkspaceFocusRestoreOnActivation(window);
  setWebContentsViewAttachHandler((page, serverId, serverUrl) => {
    const { id } = page;
    registerWorkspaceRendererActionScope(page, serverUrl, serverId);
    guardWorkspaceNavigation(page, { window, serverId, serverUrl });
    page.on("preload-error", (_event, file, error) => {
      logger.error("[serverView] workspace bridge script failed to load", { webContentsId: id, file }, error);
    });

    const invalidateDocument = () => invalidateWorkspaceDocumentPermissions(page);
    onMainFrameDocumentCommitted(page, invalidateDocument);
    page.on("render-process-gone", invalidateDocument);

    // Done here because a view can be visible and receive input before its first 'dom-ready'.
    initializeWorkspaceZoom(page, serverId);
    yieldInputToOverlay(page);
    installShortcutHandler(page, id);
    page.on("focus", () => {
      if (isModalOverlayBlockingInput()) return;
      if (isActiveWorkspaceTabContents(page)) noteFocusedPage(page);
      // Move focus off a hidden page so that the user never types into it.
      else if (!window.isDestroyed()) (getActiveWorkspaceTabContents() ?? window.webContents).focus();
    });

    if (isHomePage(page)) {
      dispatch({ type: WORKSPACE_VIEW_ATTACHED, payload: { url: serverId, webContentsId: id } });
    }
  });
}

/** Omit `workspacePageId` for the root page. Its shortcuts act on the selected workspace. */
export function installShortcutHandler(page: WebContents, workspacePageId?: number): void {
  page.on("before-input-event", (event, input) => {
    if (!isModalOverlayBlockingInput()) handleTabShortcutInput(event, input, workspacePageId);
  });
}

export function installWorkspaceReadyHandling(): void {
  setWebContentsViewReadyHandler((page, serverId) => {
    // A server record loses its `webContentsId` whenever the server list is reloaded.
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

/** Dispatches the active page's title, which is used for the window title. */
export function reportShownTitle(): void {
  const page = getActiveWorkspaceTabContents();
  const serverId = page && getServerReferenceByWebContentsId(page.id);
  if (!serverId) return;
  // `getTitle()` returns the URL until the document sets a title.
  const pageTitle = readyPages.has(page) ? page.getTitle() : "";
  dispatch({
    type: WORKSPACE_VIEW_PAGE_TITLE_CHANGED,
    payload: { url: serverId, pageTitle },
  });
}

function isHomePage({ id }: WebContents): boolean {
  return getTabIdByWebContentsId(id) === HOME_TAB_ID;
}
