/*
 * Connects each workspace page to the features that watch or control it. The attach hook does the
 * bulk of the work and returns a cleanup function. The ready hook adds what has to wait for the
 * first 'dom-ready', replacing the early navigation guard with the lasting one. Both report a home
 * page's `webContentsId` to the store, which is how the server record learns which page is its
 * own.
 */
import type { BrowserWindow, WebContents } from "electron";
import { createSessionPermissionInstaller } from "../calls/permissions/sessionPermissions.ts";
import type { AutoPipVisibility } from "../calls/pictureInPicture/autoPipVisibility.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { getExternalMeetingWorkspaceApiOrigin } from "../palvix/api/workspaceApiOrigin.shared.ts";
import { installWorkspaceSessionFlush } from "../palvix/partitions/storage/sessionFlush.ts";
import { HOME_TAB_ID } from "../servers/server.shared.ts";
import { findServerById } from "../servers/serverIdentity.shared.ts";
import { initializeWorkspaceZoom } from "../serverView/input/zoom.ts";
import { getKnownServers } from "../serverView/serverReferences.ts";
import {
  attachShellStoreToWorkspace,
  registerShellStoreRedirect,
} from "../serverView/shellCache/shellCache.ts";
import {
  setWebContentsViewAttachHandler,
  setWebContentsViewReadyHandler,
} from "../serverView/views/mount.ts";
import { registerWorkspaceRendererActionScope } from "../store/actionBus.ts";
import { WORKSPACE_VIEW_ATTACHED } from "../store/actions.shared.ts";
import { dispatch } from "../store/store.shared.ts";
import { onDocumentGone } from "../workspaceContents/documentLifetimes.ts";
import { forgetWorkspaceUserGesture } from "../workspaceContents/userGestures.ts";
import { getTabIdByWebContentsId } from "../workspaceContents/workspaceContents.ts";
import { installWorkspaceContextMenu } from "./contextMenu/pageContextMenu.ts";
import { installWorkspaceDownloadHandling } from "./downloads/workspaceDownloads.ts";
import { cancelDesktopIntegrationOAuth } from "./integrations/integrationOAuth.ts";
import type { WorkspaceLoginFallback } from "./navigation/loginFallback.ts";
import {
  handleWorkspaceNavigation,
  installPreReadyNavigationGuard,
  installWorkspaceNavigationGuard,
  watchInPageNavigation,
} from "./navigation/navigationGuard.ts";
import { installWorkspaceInput } from "./pageInput.ts";
import { installWorkspaceChildWindowTracking } from "./popups/isolatedPopups.ts";
import { installWorkspaceWindowOpenRouting } from "./popups/windowOpenRouting.ts";
import { followPageTitle } from "./shownTitle.ts";
import { askBeforeLosingWork } from "./unsavedWork.ts";

/* Per-page wiring: the attach hook runs before the first load, the ready hook on each 'dom-ready'. */

const logger = createLogger("serverView");

/** Many features watch each page. Node's default of 10 would report that as a leak. */
const MAX_LISTENERS_PER_EVENT = 50;

/**
 * What both hooks need. It is passed on to the navigation guards together with the server's id and
 * URL.
 */
interface Wiring {
  readonly rootWindow: BrowserWindow;
  readonly loginFallback: WorkspaceLoginFallback;
}

export function installWorkspaceAttachHandling(
  wiring: Wiring & { readonly pipVisibility: AutoPipVisibility },
): void {
  const { rootWindow, pipVisibility } = wiring;
  // Created once and shared by all pages. It is then applied to the session of each page that
  // attaches.
  const installPermissions = createSessionPermissionInstaller(rootWindow);
  setWebContentsViewAttachHandler((page, serverId, serverUrl) => {
    const { id } = page;
    // The same object serves the early guard, the in-page watcher and the unload prompt, so all
    // three judge a URL against the same workspace.
    const guard = { ...wiring, serverId, serverUrl };
    // Comes before the installers below, which add their listeners to this page.
    page.setMaxListeners(MAX_LISTENERS_PER_EVENT);
    registerWorkspaceRendererActionScope(page, serverId);
    attachShellStoreToWorkspace(page);
    // Needs the server's record, so it does its own lookup by id. It follows the attachment of the
    // shell store, for which it registers a redirect.
    registerRegionalHost(page, serverId, serverUrl);
    installPermissions(page.session);
    installWorkspaceDownloadHandling(page.session, rootWindow);
    // Registered before any listener that captures the new document's lifetime.
    onDocumentGone(page, () => forgetWorkspaceUserGesture(page));
    installPreReadyNavigationGuard(page, guard);
    watchInPageNavigation(page, guard);
    // Any result but "allowed" means that the navigation was handled some other way, so the page
    // stays and the user is not asked about unsaved work.
    askBeforeLosingWork(page, (url) => handleWorkspaceNavigation(page, guard, url) !== "allowed");
    installWorkspaceChildWindowTracking(page);
    installWorkspaceWindowOpenRouting(page, rootWindow);
    // Electron emits this when the preload script throws. Without the log entry, a page lacking
    // its bridge would be hard to explain.
    page.on("preload-error", (_event, file, error) => {
      logger.error("[serverView] workspace bridge script failed to load", { webContentsId: id, file }, error);
    });

    // Done here because a view can be visible, titled and receiving input before its first 'dom-ready'.
    initializeWorkspaceZoom(page, serverId);
    installWorkspaceInput(page, rootWindow);
    followPageTitle(page);
    installWorkspaceSessionFlush(page);
    pipVisibility.follow(page);

    if (isHomePage(page)) {
      // The `url` field carries the server id here, which tells apart two accounts of the same
      // workspace. Other tabs are not reported, because the record holds the home page's id.
      dispatch({ type: WORKSPACE_VIEW_ATTACHED, payload: { url: serverId, webContentsId: id } });
    }
    return () => cancelDesktopIntegrationOAuth(page);
  });
}

export function installWorkspaceReadyHandling(wiring: Wiring): void {
  // Remembers which pages have had their one-time setup. Being weak, it does not keep a closed
  // page in memory.
  const readyPages = new WeakSet<WebContents>();
  setWebContentsViewReadyHandler((page, serverId, serverUrl) => {
    // 'dom-ready' fires again after every load. Without this check, each reload would add another
    // navigation guard and context menu.
    if (!readyPages.has(page)) {
      readyPages.add(page);
      // First, because the pre-ready guard has just been removed.
      installWorkspaceNavigationGuard(page, { ...wiring, serverId, serverUrl });
      installWorkspaceContextMenu(page, wiring.rootWindow);
    }
    // A server record loses its `webContentsId` whenever the server list is reloaded.
    if (isHomePage(page) && findServerById(getKnownServers(), serverId)?.webContentsId !== page.id) {
      // Skipped while the record is up to date: with page 7 and a stored 7 nothing is sent, but
      // after a list reload the stored id is undefined and 7 is reported again.
      dispatch({ type: WORKSPACE_VIEW_ATTACHED, payload: { url: serverId, webContentsId: page.id } });
    }
  });
}

/** The service redirects a workspace's pages to the host in the region of its server, where the API is too. */
function registerRegionalHost(page: WebContents, serverId: string, chatUrl: string): void {
  // An unknown server gives empty strings, so the origin is then worked out from `chatUrl` alone.
  const { subdomain = "", serverUrl = "" } = findServerById(getKnownServers(), serverId) ?? {};
  const pagesOrigin = getExternalMeetingWorkspaceApiOrigin({ chatUrl, subdomain, serverUrl });
  // Without an origin no redirect is registered. The redirect belongs to the session, so it also
  // applies to other pages that share it.
  if (pagesOrigin) registerShellStoreRedirect(page.session, chatUrl, pagesOrigin);
}

/**
 * Asks the tab registry, so the page must already be registered under its tab when the hooks run.
 */
function isHomePage({ id }: WebContents): boolean {
  return getTabIdByWebContentsId(id) === HOME_TAB_ID;
}
