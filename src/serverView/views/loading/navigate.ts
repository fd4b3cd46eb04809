import { buildViewKey, type ViewIdentity } from "../../../servers/viewKey.shared.ts";
import { isWorkspaceNavigationUrlAllowed } from "../../../servers/workspaceUrls.shared.ts";
import {
  captureWorkspaceDocumentLifetime,
  runInDocument,
} from "../../../workspaceContents/documentLifetimes.ts";
import { leaveDocument } from "../../../workspaceContents/pageConsent.ts";
import { reportNavigationRejectedToHost } from "../events.ts";
import { logger } from "../log.ts";
import { getLiveEntry, isLiveEntry, type WorkspaceViewEntry } from "../registry.ts";
import { queueNavigationForPendingMount } from "./discardedPages.ts";
import { unexpectedRecoveries } from "./recoveryState.ts";

const CHAT_PATH_PREFIX = "/chats/";

interface NavigationRequest extends ViewIdentity {
  readonly url: string;
}

interface Navigation {
  readonly entry: WorkspaceViewEntry;
  readonly url: string;
}

const latestNavigations = new WeakMap<WorkspaceViewEntry, Navigation>();

/** False once the view is gone or a later navigation has superseded this one. */
function isStillWanted(navigation: Navigation): boolean {
  return isLiveEntry(navigation.entry) && latestNavigations.get(navigation.entry) === navigation;
}

export function navigateServerWebContentsView(request: NavigationRequest): void {
  const { url } = request;
  const entry = getLiveEntry(request);
  if (!entry) {
    keepForNextView(request);
    return;
  }
  if (!isWorkspaceNavigationUrlAllowed(url, entry.serverUrl)) {
    logger.warn("[wcv] navigate rejected by origin allow-list", { key: entry.key, url });
    return;
  }
  const navigation = { entry, url };
  latestNavigations.set(entry, navigation);
  if (canFastSwitchWithinChat(entry, url)) void switchWithinChat(navigation);
  else load(navigation);
}

function keepForNextView(request: NavigationRequest): void {
  const { url } = request;
  const key = buildViewKey(request);
  const recovery = unexpectedRecoveries.get(key);
  if (!recovery) queueNavigationForPendingMount(request);
  else if (isWorkspaceNavigationUrlAllowed(url, recovery.entry.serverUrl)) recovery.entry.lastSeenUrl = url;
  else logger.warn("[wcv] queued recovery navigation rejected by origin allow-list", { key, url });
}

function load(navigation: Navigation): void {
  leaveDocument(navigation.entry.webContents, "navigate", () => {
    if (isStillWanted(navigation)) startLoad(navigation);
  });
}

function startLoad(navigation: Navigation): void {
  const { entry, url } = navigation;
  const { webContents, key } = entry;
  webContents.loadURL(url).catch((error: unknown) => {
    if (!isStillWanted(navigation)) return;
    logger.error("[wcv] navigateServerWebContentsView loadURL failed", { key, url }, error);
    if (!webContents.isLoading()) reportNavigationRejectedToHost(entry, url);
  });
}

/**
 * A crashed page still reports its last URL, but a script in it would never settle. While a page loads, the web
 * application may not be there yet to react to the new route.
 */
function canFastSwitchWithinChat({ webContents, serverUrl }: WorkspaceViewEntry, url: string): boolean {
  const pageUrl = webContents.getURL();
  return (
    !webContents.isCrashed() &&
    !webContents.isLoadingMainFrame() &&
    isWorkspaceNavigationUrlAllowed(pageUrl, serverUrl) &&
    [pageUrl, url].every((chatUrl) => new URL(chatUrl).pathname.startsWith(CHAT_PATH_PREFIX))
  );
}

/** Switches chat rooms in-page. Falls back to `loadURL` on failure, unless the page has navigated since. */
async function switchWithinChat(navigation: Navigation): Promise<void> {
  const { entry, url } = navigation;
  const { webContents, key } = entry;
  const hasSameDocument = captureWorkspaceDocumentLifetime(webContents);
  const urlBefore = webContents.getURL();
  const script = buildChatSwitchScript(urlBefore, url);
  const result: unknown = await runInDocument(webContents, script).catch(() => false);
  if (result === true || !hasSameDocument() || !isStillWanted(navigation)) return;
  if (webContents.getURL() !== (typeof result === "string" ? result : urlBefore)) return;
  logger.warn("[wcv] fast chat-route switch failed; falling back to loadURL", { key, url });
  load(navigation);
}

/**
 * The script returns true on success, false if the page has left the chat, or its URL after an error. The page stays
 * on its own origin, which may be the workspace's regional host.
 */
function buildChatSwitchScript(pageUrl: string, url: string): string {
  const { origin } = new URL(pageUrl);
  const { pathname, search, hash } = new URL(url);
  const literals = JSON.stringify({ origin, chatPath: CHAT_PATH_PREFIX, route: pathname + search + hash });
  return `(({ origin, chatPath, route }) => {
    if (location.origin !== origin || !location.pathname.startsWith(chatPath)) return false;
    try {
      history.pushState(history.state, "", route);
      dispatchEvent(new PopStateEvent("popstate", { state: history.state }));
      dispatchEvent(new Event("zorbel:location-change"));
      return true;
    } catch (error) {
      console.warn("[Zorbel] Failed to switch the chat route", error);
      return location.href;
    }
  })(${literals})`;
}
