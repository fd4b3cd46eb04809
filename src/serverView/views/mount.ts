import { type BrowserWindow, type Rectangle, session, type WebContents, WebContentsView } from "electron";
import type { DesktopIpcArgs } from "../../ipc/contracts.shared.ts";
import { createHardenedWebPreferences, markNavigationSelfGuarded } from "../../ipc/pageSecurity.ts";
import { listenTo } from "../../lang/listenTo.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { getZorbelWorkspaceOriginIdentity, isLoopbackHost } from "../../servers/serviceHosts.shared.ts";
import { buildViewKey } from "../../servers/viewKey.shared.ts";
import { isWorkspaceNavigationUrlAllowed } from "../../servers/workspaceUrls.shared.ts";
import { attachWorkspaceMediaTracking } from "../../workspaceContents/mediaOwnership.ts";
import { trackPageState } from "../../workspaceContents/pageState.ts";
import { registerPage } from "../../workspaceContents/workspaceContents.ts";
import { startFileDownloads } from "../routing/fileLinks.ts";
import { registerShellStoreWorkspaceSession } from "../shellCache/shellCache.ts";
import { applyWorkspaceBackgroundColor } from "./backgroundColor.ts";
import { buildBridgePreferences } from "./bridgeScript.ts";
import { sendChromeScheme } from "./chromeScheme.ts";
import { attachForwarders, repeatLastOutcome } from "./events.ts";
import { takeUrlForMount } from "./loading/discardedPages.ts";
import { watchForHungRenderer } from "./loading/hungRenderer.ts";
import { startInitialLoad } from "./loading/initialLoad.ts";
import { clearUnexpectedRecoveryState } from "./loading/recoveryState.ts";
import { handleUnexpectedDestroyed } from "./loading/unexpectedDestroy.ts";
import { logger, warnOnFailure } from "./log.ts";
import { isRailBesideBounds, resolveInitialViewBounds } from "./placement/geometry.ts";
import { attachHtmlFullScreenTracking } from "./placement/htmlFullScreen.ts";
import { resendWorkspaceRailBeside, setWorkspaceRailBeside } from "./placement/rail.ts";
import { raiseCoversAboveWorkspaces } from "./placement/stacking.ts";
import { placeView } from "./placement/viewPlacement.ts";
import { getLiveEntry, isWorkspaceShutdownPending, views, type WorkspaceViewEntry } from "./registry.ts";
import { applySystemSpellCheckerLanguages } from "./spellChecker.ts";
import { removeView } from "./unmount.ts";

const PALVIX_WORKSPACE_ID_PREFIX = "palvix:workspace";

export type WorkspaceViewMountRequest = DesktopIpcArgs<"wcv/mount">[0] & {
  /** Set for an automatic remount, which keeps the view's count of unexpected destroys. */
  readonly isUnexpectedRecovery?: boolean;
};

export type MountView = typeof mountServerWebContentsView;

type ViewHook<Result> = (contents: WebContents, serverId: string, serverUrl: string) => Result;

let attachHook: ViewHook<Undo> | null = null;
let readyHook: ViewHook<void> | null = null;

/**
 * The hook runs once per view, before its first load. If it throws, the mount fails. The function that it
 * returns is called when the view is unmounted, which can be a moment before its page is gone.
 */
export function setWebContentsViewAttachHandler(hook: ViewHook<Undo> | null): void {
  attachHook = hook;
}

/** The hook runs on every 'dom-ready' of every view. */
export function setWebContentsViewReadyHandler(hook: ViewHook<void> | null): void {
  readyHook = hook;
}

/** Creates the view, hidden, and starts loading it. If the tab already has a live view, reuses it as is. */
export function mountServerWebContentsView(
  request: WorkspaceViewMountRequest,
): { webContentsId: number } | null {
  const host = getLiveRootWindow();
  if (isWorkspaceShutdownPending() || !host || !isMountAuthorityValid(request)) return null;
  const key = buildViewKey(request);
  if (!request.isUnexpectedRecovery) clearUnexpectedRecoveryState(key);
  const live = getLiveEntry(request);
  if (live) {
    repeatLastOutcome(live);
    return { webContentsId: live.webContentsId };
  }

  const url = resolveMountLoadTarget(request, takeUrlForMount(key, request));
  if (views.has(key)) removeView(request);
  try {
    const { webContentsId } = buildAndLoadWorkspaceView(host, { ...request, url });
    return { webContentsId };
  } catch (error) {
    if (views.has(key)) warnOnFailure("[wcv] indexed mount rollback failed", () => removeView(request));
    throw error;
  }
}

/** A workspace's partition holds its session cookies, so no foreign origin may ever be mounted in it. */
function isMountAuthorityValid({ serverId, serverUrl }: WorkspaceViewMountRequest): boolean {
  const url = tryParseUrl(serverUrl);
  const isServiceHost = url && (isLoopbackHost(url.hostname) || getZorbelWorkspaceOriginIdentity(url.origin));
  if (serverId.startsWith(PALVIX_WORKSPACE_ID_PREFIX) && !isServiceHost) {
    logger.warn("[wcv] refused Palvix mount outside canonical Zorbel authority", { serverId, serverUrl });
    return false;
  }
  if (!isWorkspaceNavigationUrlAllowed(serverUrl, serverUrl)) {
    logger.warn("[wcv] refused mount with invalid workspace home URL", { serverId, serverUrl });
    return false;
  }
  return true;
}

function resolveMountLoadTarget(
  { url, serverUrl }: WorkspaceViewMountRequest,
  preferredUrl?: string,
): string {
  if (preferredUrl && isWorkspaceNavigationUrlAllowed(preferredUrl, serverUrl)) return preferredUrl;
  if (isWorkspaceNavigationUrlAllowed(url, serverUrl)) return url;
  logger.warn("[wcv] mount target rejected by origin allow-list; using home", { url, serverUrl });
  return serverUrl;
}

function buildAndLoadWorkspaceView(
  host: BrowserWindow,
  request: WorkspaceViewMountRequest,
): WorkspaceViewEntry {
  const bounds = resolveInitialViewBounds(request.initialBounds);
  // The rail is usually shown, so assume it is for a view that has no bounds yet.
  const isRailBeside = bounds.width === 0 || isRailBesideBounds(bounds);
  const entry = constructWorkspaceView(request, isRailBeside);
  // Register first, so that an unmount can roll back any failure below.
  register(entry);
  markNavigationSelfGuarded(entry.webContents);
  setWorkspaceRailBeside(entry.webContents, isRailBeside);
  attachViewToHost(host, entry, bounds);
  installListeners(entry);
  startInitialLoad(entry);
  return entry;
}

function constructWorkspaceView(
  request: WorkspaceViewMountRequest,
  isRailBeside: boolean,
): WorkspaceViewEntry {
  const { serverId, serverUrl, tabId, partition, url } = request;
  const workspaceSession = session.fromPartition(partition);
  applySystemSpellCheckerLanguages(workspaceSession);
  registerShellStoreWorkspaceSession(workspaceSession, serverUrl);
  const view = new WebContentsView({
    webPreferences: createHardenedWebPreferences({
      session: workspaceSession,
      ...buildBridgePreferences(tabId, isRailBeside),
      autoplayPolicy: "no-user-gesture-required",
      // Otherwise a tab loading in the background steals focus from the active one.
      focusOnNavigation: false,
    }),
  });
  return {
    key: buildViewKey(request),
    view,
    webContents: view.webContents,
    webContentsId: view.webContents.id,
    serverId,
    serverUrl,
    tabId,
    partition,
    session: workspaceSession,
    listeners: [],
    lastSeenUrl: url,
    discardGeneration: 0,
  };
}

function register(entry: WorkspaceViewEntry): void {
  const { key, webContents, serverUrl, serverId, tabId } = entry;
  views.set(key, entry);
  registerPage({ contents: webContents, serverUrl, serverReference: serverId, tabId });
}

function attachViewToHost(host: BrowserWindow, entry: WorkspaceViewEntry, bounds: Rectangle): void {
  applyWorkspaceBackgroundColor(entry);
  entry.view.setVisible(false);
  placeView(entry.view, bounds);
  host.contentView.addChildView(entry.view);
  raiseCoversAboveWorkspaces();
}

function installListeners(entry: WorkspaceViewEntry): void {
  const { webContents, serverId, serverUrl, listeners } = entry;
  const page = listenTo(webContents);
  listeners.push(page.stop);
  listeners.push(trackPageState(webContents));
  listeners.push(attachForwarders(entry));
  listeners.push(attachWorkspaceMediaTracking(webContents));
  listeners.push(watchForHungRenderer(entry));
  listeners.push(attachHtmlFullScreenTracking(entry));
  page.once("destroyed", () => handleUnexpectedDestroyed(entry, mountServerWebContentsView));
  if (attachHook) listeners.push(attachHook(webContents, serverId, serverUrl));
  page.on("dom-ready", () => {
    if (webContents.isDestroyed()) return;
    // Call the hook first: it installs the navigation guard, and the sends below may throw.
    readyHook?.(webContents, serverId, serverUrl);
    startFileDownloads();
    // Resend the current values: `additionalArguments` are fixed when the view is created, and a new
    // document has missed the updates since then.
    resendWorkspaceRailBeside(webContents);
    sendChromeScheme(entry);
  });
}
