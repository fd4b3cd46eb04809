import { type BrowserWindow, clipboard, type WebContents } from "electron";
import type { DesktopIpcArgs } from "../ipc/contracts.shared.ts";
import { createListeners } from "../lang/listeners.shared.ts";
import { HOME_TAB_ID } from "../servers/server.shared.ts";
import { findServerByReference, getServerId } from "../servers/serverIdentity.shared.ts";
import { areUrlsEquivalent } from "../servers/tabMatching.shared.ts";
import { toShareableWorkspaceUrl } from "../servers/urlPersistence.shared.ts";
import { buildViewKey, type ViewIdentity } from "../servers/viewKey.shared.ts";
import { isWorkspaceNavigationUrlAllowed, withServerOrigin } from "../servers/workspaceUrls.shared.ts";
import { currentViewAtom } from "../state/settings/currentView.shared.ts";
import { desktopStore, getState } from "../store/store.shared.ts";
import { confirmWorkspaceDocumentDisruption } from "../workspaceContents/disruptionGuard.ts";
import { isServerWebContentsOccupied } from "../workspaceContents/mediaOwnership.ts";
import { getPageFailure, getTargetUrl, showsWebApp } from "../workspaceContents/pageState.ts";
import { getServerUrlByWebContentsId } from "../workspaceContents/workspaceContents.ts";
import { preconnectWorkspace } from "./preconnect.ts";
import { routeInternalWorkspaceUrl } from "./routing/workspaceRouting.ts";
import { claimSelectedServerView } from "./serverReferences.ts";
import {
  focusServerWebContentsView,
  hideAllServerWebContentsViews,
  setActiveServerWebContentsView,
} from "./views/activation.ts";
import { hasHeldEvents, releaseHeldEvents } from "./views/events.ts";
import { navigateServerWebContentsView } from "./views/loading/navigate.ts";
import { reloadServerWebContentsView } from "./views/loading/reload.ts";
import { logger } from "./views/log.ts";
import { mountServerWebContentsView } from "./views/mount.ts";
import { setServerWebContentsViewBounds } from "./views/placement/bounds.ts";
import { getLiveEntries, getServerTabContents, getServerWebContentsViewUrl } from "./views/registry.ts";

/* Handles the root page's view requests that depend on state outside `views/`, such as the selection. */

const activationListeners = createListeners((error) => logger.warn("View activation listener failed", error));

/** The listener is called just before the selected workspace's view is shown. */
export const subscribeSelectedViewActivation = activationListeners.add;

/** The root page's state may lag, so check that the request is still for the selected workspace. */
function claimSelection(serverId: string): boolean {
  if (desktopStore.get(currentViewAtom) === "add-new-server") hideAllServerWebContentsViews();
  return claimSelectedServerView(serverId);
}

export function activateSelectedView(tab: ViewIdentity): boolean {
  if (!claimSelection(tab.serverId)) return false;
  activationListeners.notify();
  setActiveServerWebContentsView(tab);
  return true;
}

export function focusSelectedView(tab: ViewIdentity): void {
  if (claimSelection(tab.serverId)) focusServerWebContentsView(tab);
}

export function listLiveViews(): ViewIdentity[] {
  return getLiveEntries().map(({ serverId, tabId }) => ({ serverId, tabId }));
}

export function mountView(request: DesktopIpcArgs<"wcv/mount">[0]) {
  const mounted = mountServerWebContentsView(request);
  if (!mounted) return null;
  // When adopting a view that was mounted early, apply its real bounds and replay its held events.
  const key = buildViewKey(request);
  const bounds = request.initialBounds;
  if (bounds && hasHeldEvents(key)) setServerWebContentsViewBounds({ ...request, bounds });
  if (request.activate) activateSelectedView(request);
  releaseHeldEvents(key);
  return mounted;
}

/** Returns false if the tab's contents were replaced while the confirmation was open. */
async function confirmForView(
  action: "reload" | "navigate",
  tab: ViewIdentity,
  contents: WebContents,
  window: BrowserWindow | undefined,
): Promise<boolean> {
  const isConfirmed = await confirmWorkspaceDocumentDisruption(action, contents, window);
  return isConfirmed && getServerTabContents(tab) === contents;
}

export async function reloadView(
  request: DesktopIpcArgs<"wcv/reload">[0],
  window: BrowserWindow | undefined,
): Promise<void> {
  const contents = getServerTabContents(request);
  if (contents && !(await confirmForView("reload", request, contents, window))) return;
  reloadServerWebContentsView(request);
}

export async function navigateView(
  request: DesktopIpcArgs<"wcv/navigate">[0],
  window: BrowserWindow,
): Promise<void> {
  const { serverId, tabId, url, unlessOccupied } = request;
  const contents = getServerTabContents(request);
  const serverUrl = contents && getServerUrlByWebContentsId(contents.id);
  if (!contents || !serverUrl) return navigateServerWebContentsView(request);
  if (!isWorkspaceNavigationUrlAllowed(url, serverUrl)) return;
  const isElsewhere = !areUrlsEquivalent(withServerOrigin(serverUrl, getTargetUrl(contents)), url);
  const isWorking = (showsWebApp(contents) || contents.isLoadingMainFrame()) && !getPageFailure(contents);
  // For a URL with a parameter such as `token`, the root page can't tell that the tab already shows it: tabs are
  // stored without these. Loading it again would end a meeting there.
  if (tabId !== HOME_TAB_ID && !isElsewhere && isWorking) return;

  // Any workspace link can target the home tab. Open it in another tab so that a meeting there survives.
  if (tabId === HOME_TAB_ID && isServerWebContentsOccupied(contents)) {
    if (!isElsewhere || unlessOccupied) return;
    routeInternalWorkspaceUrl(window, url, {
      fallbackServerUrl: serverUrl,
      preferredServerReference: serverId,
      reason: "wcv:navigate-occupied-home",
      openInTab: true,
    });
  } else if (!isElsewhere || (await confirmForView("navigate", request, contents, window))) {
    navigateServerWebContentsView(request);
  }
}

export async function copyViewUrl(tab: ViewIdentity): Promise<boolean> {
  const url = toShareableWorkspaceUrl(getServerWebContentsViewUrl(tab) ?? "");
  if (!url) return false;
  await clipboard.writeText(url);
  return true;
}

export function preconnectUnlessMounted(reference: string): void {
  const server = findServerByReference(getState().servers, reference);
  if (!server?.partition) return;
  const home = getServerTabContents({ serverId: getServerId(server), tabId: HOME_TAB_ID });
  if (!home) preconnectWorkspace(server.url, server.partition);
}
