import { createRandomId } from "../../lang/randomId.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { getServerId } from "../../servers/serverIdentity.shared.ts";
import { sanitizeWorkspaceUrlForPersistence } from "../../servers/urlPersistence.shared.ts";
import type { ViewIdentity } from "../../servers/viewKey.shared.ts";
import { getActiveTabId } from "../../servers/workspaceTabs.shared.ts";
import { currentServerAtom } from "../../state/settings/currentView.shared.ts";
import { SERVER_TAB_ACTIVATED, SERVER_TAB_ADDED } from "../../store/actions.shared.ts";
import { desktopStore, dispatch } from "../../store/store.shared.ts";
import { invokeMain } from "../kit/invokeMain.ts";

/* Tab commands, used both by the tab bar and for requests from the main process. */

const logger = createLogger("ui/ServerPane");

/** Returns the new tab's id. */
export function addTab(serverId: string, tabUrl: string, background?: true): string {
  const tabId = createRandomId();
  const payload = { serverUrl: serverId, tabUrl, tabId, ...(background && { background }) };
  dispatch({ type: SERVER_TAB_ADDED, payload });
  return tabId;
}

/** Also focuses the tab's page. A newly shown page gets the focus as soon as its view is active. */
export function showTab(tab: ViewIdentity): void {
  dispatch({ type: SERVER_TAB_ACTIVATED, payload: { serverUrl: tab.serverId, tabId: tab.tabId } });
  focusTab(tab);
}

/** The main process ignores this for a tab that is not shown. */
function focusTab(tab: ViewIdentity): void {
  invokeMain("wcv/focus", tab).catch((error) => logger.warn("Failed to focus workspace tab", tab, error));
}

/** Call after the mouse was used in one of the bars, which takes the focus from the page that the user types in. */
export function returnFocusToPage(): void {
  const server = desktopStore.get(currentServerAtom);
  if (server) focusTab({ serverId: getServerId(server), tabId: getActiveTabId(server.tabs) });
}

/** Call when a menu has closed. With the keyboard, which shows a focus ring, the user stays in the bar. */
export function returnFocusAfterMenu(): void {
  if (!document.querySelector(":focus-visible")) returnFocusToPage();
}

// For the commands below, the main process asks the user first if the page would lose anything.

export function reloadTab(tab: ViewIdentity): void {
  invokeMain("wcv/reload", tab).catch((error) => logger.warn("Failed to reload workspace tab", tab, error));
}

/** Resolves once the tab is closed or the user has kept it. */
export async function closeTab(tab: ViewIdentity): Promise<void> {
  try {
    await invokeMain("wcv/close-tab", tab);
  } catch (error) {
    logger.warn("Failed to close workspace tab", tab, error);
  }
}

export function navigateTab(tab: ViewIdentity, url: string): void {
  invokeMain("wcv/navigate", { ...tab, url }).catch((error) => {
    const targetUrl = sanitizeWorkspaceUrlForPersistence(url);
    logger.warn("Failed to navigate workspace tab", { ...tab, targetUrl }, error);
  });
}
