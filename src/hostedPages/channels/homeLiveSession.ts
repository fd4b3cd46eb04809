/*
 * Moves a live session that Home is showing into a tab of its own and then sends Home elsewhere.
 * The checks on the page, its tab and its URL come first and change nothing, so a refused request
 * leaves Home as it was. After that the URL is routed, and Home leaves the meeting only once
 * routing has succeeded. The time and URL of each page's last hand-over are remembered, and they
 * decide whether Home goes back in its history or loads the workspace start page.
 */
import type { BrowserWindow, WebContents } from "electron";
import { isRecent } from "../../lang/time.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { sanitizeErrorForLog, sanitizeUrlForLog } from "../../logging/scrubbing.shared.ts";
import { HOME_TAB_ID } from "../../servers/server.shared.ts";
import { isLiveSessionUrl } from "../../servers/tabMatching.shared.ts";
import { isWorkspaceNavigationUrlAllowed } from "../../servers/workspaceUrls.shared.ts";
import { routeInternalWorkspaceUrl } from "../../serverView/routing/workspaceRouting.ts";
import {
  consumeIncomingCallTabOpen,
  preserveIncomingCallHomeHandoff,
} from "../../workspaceContents/callIntents.ts";
import { getDocumentUrl } from "../../workspaceContents/documentLifetimes.ts";
import { isServerWebContentsOccupied } from "../../workspaceContents/mediaOwnership.ts";
import { leaveDocument } from "../../workspaceContents/pageConsent.ts";
import {
  getServerReferenceByWebContentsId,
  getServerUrlByWebContentsId,
  getTabIdByWebContentsId,
  isServerTabContents,
} from "../../workspaceContents/workspaceContents.ts";

const logger = createLogger("serverView/homeLiveSession");

const REPEAT_HANDOFF_WINDOW_MS = 10_000;

/**
 * Keyed weakly by page, so that an entry does not keep the contents of a closed page in memory.
 */
const lastHandoffByContents = new WeakMap<WebContents, { readonly url: string; readonly at: number }>();

/** Opens the live meeting that Home is about to join in its own tab, and returns Home to where it was. */
export function moveLiveSessionOutOfHome(window: BrowserWindow, home: WebContents, rawUrl: string): boolean {
  if (window.isDestroyed() || !isServerTabContents(home)) return false;
  if (getTabIdByWebContentsId(home.id) !== HOME_TAB_ID || isServerWebContentsOccupied(home)) return false;
  const url = tryParseUrl(rawUrl)?.href;
  const serverUrl = getServerUrlByWebContentsId(home.id);
  // Both URLs are parsed before they are compared, so only a real difference counts. A request for
  // the shown URL plus `?other` is refused.
  if (!url || !serverUrl || url !== tryParseUrl(getDocumentUrl(home))?.href) return false;
  if (!isLiveSessionUrl(url) || !isWorkspaceNavigationUrlAllowed(url, serverUrl)) return false;

  // If this is an accepted call, its right to the microphone follows it to the tab.
  consumeIncomingCallTabOpen(home, url);
  const isRouted = routeInternalWorkspaceUrl(window, url, {
    fallbackServerUrl: serverUrl,
    preferredServerReference: getServerReferenceByWebContentsId(home.id),
    reason: "server-view/move-live-session-to-tab",
    openInTab: true,
  });
  if (!isRouted) return false;
  preserveIncomingCallHomeHandoff(home, url);
  restoreHome(home, serverUrl, url);
  return true;
}

function restoreHome(home: WebContents, serverUrl: string, handedOffUrl: string): void {
  // Must be read before the next line overwrites it, or every hand-over would look like a repeat
  // of itself.
  const last = lastHandoffByContents.get(home);
  lastHandoffByContents.set(home, { url: handedOffUrl, at: Date.now() });
  // A quick repeat means that the previous page leads straight back into the meeting.
  const isRepeat = last?.url === handedOffUrl && isRecent(last.at, REPEAT_HANDOFF_WINDOW_MS);

  const history = home.navigationHistory;
  // With the meeting at index 1 this gives 0. With the meeting as the only entry it gives -1, and
  // the start page is loaded instead.
  const index = history.getActiveIndex() - 1;
  const previousUrl = index >= 0 && !isRepeat ? history.getEntryAtIndex(index)?.url : undefined;
  if (
    previousUrl &&
    isWorkspaceNavigationUrlAllowed(previousUrl, serverUrl) &&
    !isLiveSessionUrl(previousUrl)
  ) {
    // The index is fixed before the callback is made, so an attempt that is repeated later goes to
    // the same entry.
    leaveDocument(home, "navigate", () => history.goToIndex(index));
    return;
  }
  leaveDocument(home, "navigate", () => {
    // Nothing awaits this load, so without the `catch` a failure would become an unhandled
    // rejection.
    home.loadURL(serverUrl).catch((error) => {
      const fields = { serverUrl: sanitizeUrlForLog(serverUrl), error: sanitizeErrorForLog(error) };
      logger.warn("Failed to return Home to the workspace start page", fields);
    });
  });
}
