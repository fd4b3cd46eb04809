import { once } from "node:events";
import path from "node:path";
import {
  app,
  type BrowserWindow,
  type Rectangle,
  session,
  type WebContents,
  WebContentsView,
} from "electron";
import type { DesktopIpcArgs } from "../ipc/contracts.shared.ts";
import { createHardenedWebPreferences } from "../ipc/pageSecurity.ts";
import { combineUndos } from "../lang/undo.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { getRootWindowBackgroundColor } from "../rootWindow/chrome.ts";
import { getHostWindow } from "../rootWindow/hostWindow.ts";
import { isRootWindowInTerminalDrain } from "../rootWindow/visibility.ts";
import { HOME_TAB_ID } from "../servers/server.shared.ts";
import { registerWorkspaceRendererActionScope } from "../store/actionBus.ts";
import { WORKSPACE_VIEW_PAGE_TITLE_CHANGED } from "../store/actions.shared.ts";
import { dispatch } from "../store/store.shared.ts";
import {
  ensureOverlayOnTop,
  isModalOverlayBlockingInput,
  yieldInputToOverlay,
} from "../ui/overlay/overlayView.ts";
import { invalidateWorkspaceDocumentPermissions } from "./documentLifetimes.ts";
import { attachWorkspaceMediaTracking } from "./mediaOwnership.ts";
import { buildViewKey, type ViewIdentity } from "./viewKey.shared.ts";
import {
  deleteWebContentsForServerUrl,
  getActiveKey,
  setActiveKey,
  setServerReferenceForWebContentsId,
  setTabIdForWebContentsId,
  setWebContentsForServerUrl,
} from "./workspaceContents.ts";
import { guardWorkspaceNavigation, isWorkspaceNavigationUrlAllowed } from "./workspaceNavigation.ts";
import { forwardViewEvents } from "./workspaceViewEvents.ts";
import { initializeWorkspaceZoom } from "./zoom.ts";

const logger = createLogger("serverView/wcv");

interface WorkspaceViewEntry extends ViewIdentity {
  readonly view: WebContentsView;
  /** The view forgets its page as soon as that is destroyed. */
  readonly contents: WebContents;
  readonly serverUrl: string;
  repeatOutcome(): void;
  detachListeners(): void;
}

const views = new Map<string, WorkspaceViewEntry>();

type ViewListener = (contents: WebContents, view: ViewIdentity) => void;

const addedViewListeners = new Set<ViewListener>();

/** Called for each view before it loads anything. Returns the undo. */
export function onWorkspaceViewAdded(listener: ViewListener): () => void {
  addedViewListeners.add(listener);
  return () => addedViewListeners.delete(listener);
}

function getLiveEntry(identity: ViewIdentity): WorkspaceViewEntry | undefined {
  const entry = views.get(buildViewKey(identity));
  return entry?.contents.isDestroyed() ? undefined : entry;
}

export function getServerTabContents(identity: ViewIdentity): WebContents | undefined {
  return getLiveEntry(identity)?.contents;
}

/** The workspace's home page, else whichever of its pages is alive. */
export function getServerWebContents(serverId: string): WebContents | undefined {
  const home = getServerTabContents({ serverId, tabId: HOME_TAB_ID });
  if (home) return home;
  const entries = [...views.values()].filter((entry) => entry.serverId === serverId);
  return entries.map(getLiveEntry).find(Boolean)?.contents;
}

/** Pages are measured in fractions, views in whole pixels: the view covers its place, and never leaves a seam. */
function toCoveringBounds({ x, y, width, height }: Rectangle): Rectangle {
  const left = Math.floor(x);
  const top = Math.floor(y);
  return { x: left, y: top, width: Math.ceil(x + width) - left, height: Math.ceil(y + height) - top };
}

type MountRequest = DesktopIpcArgs<"wcv/mount">[0];

/** Creates the view, hidden, and starts loading it. A view that already lives there is taken as it is. */
export function mountServerWebContentsView(request: MountRequest): { webContentsId: number } | null {
  const window = getHostWindow();
  if (!window || isRootWindowInTerminalDrain()) return null;
  const { serverUrl, tabId } = request;
  if (!isWorkspaceNavigationUrlAllowed(serverUrl, serverUrl)) {
    logger.warn("[wcv] refused mount with invalid workspace home URL");
    return null;
  }
  const live = getLiveEntry(request);
  if (live) {
    live.repeatOutcome();
    return { webContentsId: live.contents.id };
  }
  unmountServerWebContentsView(request);

  const view = new WebContentsView({
    webPreferences: createHardenedWebPreferences({
      session: session.fromPartition(request.partition),
      preload: path.join(app.getAppPath(), "app", "workspace.bridge.js"),
      additionalArguments: tabId === HOME_TAB_ID ? ["--zorbel-home-view"] : [],
      autoplayPolicy: "no-user-gesture-required",
      // Otherwise a tab that loads in the background takes the keyboard from the one that is shown.
      focusOnNavigation: false,
    }),
  });
  try {
    addView(window, view, request);
  } catch (error) {
    unmountServerWebContentsView(request);
    throw error;
  }
  return { webContentsId: view.webContents.id };
}

function addView(window: BrowserWindow, view: WebContentsView, request: MountRequest): void {
  const { serverId, serverUrl, tabId, url, initialBounds } = request;
  const contents = view.webContents;
  const key = buildViewKey(request);
  const isWanted = () => views.get(key)?.view === view;
  const repeatOutcome = forwardViewEvents(contents, { key, serverId, tabId, isWanted });
  const { id } = contents;
  const detachListeners = combineUndos(attachWorkspaceMediaTracking(contents), () =>
    deleteWebContentsForServerUrl(serverUrl, id),
  );
  setWebContentsForServerUrl(serverUrl, contents);
  setServerReferenceForWebContentsId(contents.id, serverId);
  setTabIdForWebContentsId(contents.id, tabId);
  views.set(key, { serverId, serverUrl, tabId, view, contents, repeatOutcome, detachListeners });
  guardWorkspaceNavigation(contents, { serverId, serverUrl, isShown: () => getActiveKey() === key });
  registerWorkspaceRendererActionScope(contents, serverUrl, serverId);
  contents.on("did-navigate", () => invalidateWorkspaceDocumentPermissions(contents));
  contents.on("render-process-gone", () => invalidateWorkspaceDocumentPermissions(contents));
  contents.on("page-title-updated", (_event, title) => {
    if (getActiveKey() === key) reportShownTitle(serverId, title);
  });
  yieldInputToOverlay(contents);
  initializeWorkspaceZoom(contents, serverId);
  for (const listener of addedViewListeners) listener(contents, { serverId, tabId });

  view.setVisible(false);
  // White would flash up before each page that isn't.
  view.setBackgroundColor(getRootWindowBackgroundColor());
  if (initialBounds) view.setBounds(toCoveringBounds(initialBounds));
  window.contentView.addChildView(view);
  ensureOverlayOnTop();
  const target = isWorkspaceNavigationUrlAllowed(url, serverUrl) ? url : serverUrl;
  // What goes wrong is told by the view's events, to the page that shows the tab.
  contents.loadURL(target).catch(() => {});
}

export function unmountServerWebContentsView(identity: ViewIdentity): void {
  const key = buildViewKey(identity);
  const entry = views.get(key);
  if (!entry) return;
  views.delete(key);
  entry.detachListeners();
  if (getActiveKey() === key) setActiveKey(null);
  getHostWindow()?.contentView.removeChildView(entry.view);
  if (!entry.contents.isDestroyed()) entry.contents.close();
}

export function unmountAllForServer(serverId: string): void {
  for (const entry of [...views.values()]) {
    if (entry.serverId === serverId) unmountServerWebContentsView(entry);
  }
}

export function getWorkspacePages(): WebContents[] {
  return [...views.values()].map(({ contents }) => contents).filter((contents) => !contents.isDestroyed());
}

/** The platform ends without a word to pages within a window. This way they can save what they keep for last. */
export async function closeAllWorkspaceViews(): Promise<void> {
  const allGone = Promise.all(getWorkspacePages().map((contents) => once(contents, "destroyed")));
  for (const entry of [...views.values()]) unmountServerWebContentsView(entry);
  await allGone;
}

export function setServerWebContentsViewBounds(identity: ViewIdentity, bounds: Rectangle): void {
  getLiveEntry(identity)?.view.setBounds(toCoveringBounds(bounds));
}

/** Shows this view alone, above all others. */
export function setActiveServerWebContentsView(identity: ViewIdentity): boolean {
  const window = getHostWindow();
  const entry = getLiveEntry(identity);
  if (!window || !entry) return false;
  setActiveKey(buildViewKey(identity));
  window.contentView.addChildView(entry.view);
  ensureOverlayOnTop();
  for (const [key, { view }] of views) view.setVisible(key === getActiveKey());
  // What was painted while nobody saw it may be missing.
  entry.contents.invalidate();
  reportShownTitle(entry.serverId, entry.contents.getTitle());
  return true;
}

/** The window is named after it. */
function reportShownTitle(serverId: string, pageTitle: string): void {
  dispatch({ type: WORKSPACE_VIEW_PAGE_TITLE_CHANGED, payload: { url: serverId, pageTitle } });
}

export function hideAllServerWebContentsViews(): void {
  setActiveKey(null);
  for (const { view } of views.values()) view.setVisible(false);
}

export function focusServerWebContentsView(identity: ViewIdentity): void {
  if (buildViewKey(identity) === getActiveKey()) focusActiveView();
}

/** A page that gets the focus brings its window with it: whoever turned to another program is left there. */
function focusActiveView(): void {
  const window = getHostWindow();
  const active = views.get(getActiveKey() ?? "");
  if (!window || !active || isModalOverlayBlockingInput()) return;
  window.removeListener("focus", focusActiveView);
  if (window.isFocused()) getServerTabContents(active)?.focus();
  else window.once("focus", focusActiveView);
}

export function reloadServerWebContentsView(identity: ViewIdentity, ignoreCache = false): void {
  const contents = getServerTabContents(identity);
  if (!contents) return;
  // A page that never loaded has nothing to load again: it starts over at its workspace.
  if (!contents.getURL()) contents.loadURL(getLiveEntry(identity)!.serverUrl).catch(() => {});
  else if (ignoreCache) contents.reloadIgnoringCache();
  else contents.reload();
}

export function reloadServerWebContentsViewById(request: {
  webContentsId: number;
  ignoreCache?: boolean;
}): boolean {
  const entry = [...views.values()].find((one) => getServerTabContents(one)?.id === request.webContentsId);
  if (entry) reloadServerWebContentsView(entry, request.ignoreCache);
  return entry !== undefined;
}

export function navigateServerWebContentsView(identity: ViewIdentity, url: string): void {
  const entry = getLiveEntry(identity);
  if (!entry || !isWorkspaceNavigationUrlAllowed(url, entry.serverUrl)) return;
  entry.contents.loadURL(url).catch(() => {});
}
