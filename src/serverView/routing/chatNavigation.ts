import { tryParseUrl } from "../../lang/urls.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { revealRootWindowForUserActivation } from "../../rootWindow/visibility.ts";
import { isChatTabUrl, workspacePaths } from "../../servers/tabMatching.shared.ts";
import { switchToWorkspace } from "../serverReferences.ts";
import { rememberPageUrl, type WorkspaceViewEntry } from "../views/registry.ts";

/*
 * A click on a web notification reaches the web app's service worker, which sends one of the workspace's pages
 * to the chat room. The page that it picks may be showing something else, which must not be lost.
 */

const logger = createLogger("serverView/chatNavigation");

/** Set to "1" by the service worker in the URLs that it navigates to. */
const SW_NAVIGATION_MARKER = "zorbel_sw_nav";
const CHAT_ROOM_PATH = new RegExp(`^${workspacePaths.chat}/[^/]+/?$`);

const REMOVE_MARKER = `{
  const url = new URL(location.href);
  if (url.searchParams.get("${SW_NAVIGATION_MARKER}") === "1") {
    url.searchParams.delete("${SW_NAVIGATION_MARKER}");
    history.replaceState(history.state, "", url);
  }
}`;

/** Opens a chat room in a tab other than `excludeTabId`. */
type ChatUrlNavigationHandler = (
  serverReference: string,
  options: { readonly targetUrl: string; readonly excludeTabId?: string },
) => void;

let openChat: ChatUrlNavigationHandler | undefined;

export function setChatUrlNavigationHandler(handler: ChatUrlNavigationHandler | undefined): void {
  openChat = handler;
}

/** Returns the room's URL without the marker, or undefined for any other navigation. */
function getChatRoomFromServiceWorker(pageUrl: string): string | undefined {
  const url = tryParseUrl(pageUrl);
  if (!url || !CHAT_ROOM_PATH.test(url.pathname)) return undefined;
  if (url.searchParams.get(SW_NAVIGATION_MARKER) !== "1") return undefined;
  url.searchParams.delete(SW_NAVIGATION_MARKER);
  return url.href;
}

function showChatViewInPlace({ serverId, tabId, webContents }: WorkspaceViewEntry): void {
  switchToWorkspace(serverId, tabId);
  revealRootWindowForUserActivation().catch((error) =>
    logger.warn("[wcv] failed to reveal the chat view for an SW navigation", error),
  );
  webContents
    .executeJavaScript(REMOVE_MARKER)
    .catch((error) => logger.warn("[wcv] failed to drop the SW navigation marker", error));
}

function openElsewhere({ serverId, tabId, webContents }: WorkspaceViewEntry, targetUrl: string): void {
  // `navigationHistory.goBack()` would skip the page if the user had not clicked in it. The frame's own method
  // does not wait for the chat to load.
  webContents.mainFrame
    .executeJavaScript("history.back()")
    .catch((error) => logger.warn("[wcv] failed to restore SW-hijacked tab history", error));
  try {
    openChat?.(serverId, { targetUrl, excludeTabId: tabId });
  } catch (error) {
    logger.warn("[wcv] failed to route SW chat navigation", error);
  }
}

/** Called for each new document of a hosted page. Also records the document's URL in the entry. */
export function handleChatUrlNavigation(entry: WorkspaceViewEntry, url: string): void {
  const previousUrl = entry.lastSeenUrl;
  rememberPageUrl(entry, url);
  const chatUrl = getChatRoomFromServiceWorker(url);
  if (!chatUrl || previousUrl === url) return;
  if (isChatTabUrl(previousUrl)) {
    showChatViewInPlace(entry);
    return;
  }
  entry.lastSeenUrl = previousUrl;
  openElsewhere(entry, chatUrl);
}
