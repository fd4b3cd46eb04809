/*
 * Carries out the requests that the dispatcher delivers for one workspace. A foreground activation
 * looks for a suitable tab, switches to it and navigates it if its URL differs from the target.
 * Without such a tab it opens a new one, unless the request names a tab ID, in which case it waits
 * for that tab to reach the store. Each lookup reads the store afresh, so a tab added a moment ago
 * can be found.
 */
import type { ActivateTabOptions } from "../../../ipc/paneMessages.shared.ts";
import { combineUndos, type Undo } from "../../../lang/undo.shared.ts";
import type { ServerTab } from "../../../servers/server.shared.ts";
import { findServerById } from "../../../servers/serverIdentity.shared.ts";
import {
  areUrlsEquivalent,
  findMatchingTab,
  findPreferredWorkspaceChatTab,
} from "../../../servers/tabMatching.shared.ts";
import { SERVER_TAB_ACTIVATED } from "../../../store/actions.shared.ts";
import { dispatchLocal } from "../../../store/pageStore.shared.ts";
import { getState, subscribeState } from "../../../store/store.shared.ts";
import { selectWorkspace } from "../pageDispatch.ts";
import { addTab, closeTab, navigateTab, reloadTab, showTab } from "../tabCommands.ts";
import { registerPane } from "./paneDispatcher.ts";

const PENDING_ACTIVATION_MS = 2000;

interface Activation extends ActivateTabOptions {
  readonly serverId: string;
  readonly tabUrl: string;
}

/** Handles the main process's requests to activate, reload or close a tab of one workspace. */
export function answerPaneRequests(serverId: string): Undo {
  // Holds at most one wait per pane.
  let stopWaiting: Undo | undefined;
  const unregister = registerPane(serverId, {
    onActivateTabByUrl(tabUrl, options) {
      const activation = { ...options, serverId, tabUrl };
      if (options?.background) {
        // A background request never switches tabs. If a match is already open, it is left as it
        // is, without even a navigation.
        if (!findTab(activation)) navigateToTarget(activation, addTab(serverId, tabUrl, true));
        return;
      }
      // A newer foreground request cancels the older wait, so a tab that arrives late cannot take
      // the focus from it.
      stopWaiting?.();
      stopWaiting = activateOrOpenTab(activation);
    },
    onReloadTab: (tabId) => reloadTab({ serverId, tabId }),
    onCloseTab: (tabId) => void closeTab({ serverId, tabId }),
  });
  return combineUndos(unregister, () => stopWaiting?.());
}

/** If the tab has to be waited for, returns a function that cancels the wait. */
function activateOrOpenTab(activation: Activation): Undo | undefined {
  if (tryToActivate(activation)) return undefined;
  // Opening a tab by URL here would create a second one beside the named tab that is still on its
  // way.
  if (activation.existingTabId) return waitForTab(activation);
  const { serverId, tabUrl } = activation;
  const tabId = addTab(serverId, tabUrl);
  selectWorkspace(serverId);
  navigateToTarget(activation, tabId);
  return undefined;
}

function findTab(activation: Activation): ServerTab | undefined {
  const { serverId, tabUrl, targetUrl, existingTabId, matchingMode } = activation;
  const tabs = findServerById(getState().servers, serverId)?.tabs ?? [];
  // A given ID decides alone: the URL and the matching mode are not consulted, and there is no
  // fallback to another tab.
  if (existingTabId) return tabs.find(({ id }) => id === existingTabId);
  return matchingMode === "workspace-chat"
    ? findPreferredWorkspaceChatTab(tabs, tabUrl, targetUrl)
    : findMatchingTab(tabs, tabUrl);
}

function tryToActivate(activation: Activation): boolean {
  const tab = findTab(activation);
  if (!tab) return false;
  switchToTab(activation, tab.id);
  navigateToTarget(activation, tab.id);
  return true;
}

/**
 * A tab is stored without parameters such as `token`, `code` or `state`, so even a new one may have to navigate.
 * Call in the same task that adds the tab: its pane then mounts a view that loads the target URL directly.
 */
function navigateToTarget(activation: Activation, tabId: string): void {
  const { serverId, tabUrl, targetUrl = tabUrl } = activation;
  // Overriding `existingTabId` forces a lookup by ID. A tab added for "tasks?state=open" but
  // stored as "tasks" is thus found, seen to differ from the target and navigated.
  const tab = findTab({ ...activation, existingTabId: tabId });
  if (tab && !areUrlsEquivalent(tab.currentUrl ?? tab.url, targetUrl))
    navigateTab({ serverId, tabId }, targetUrl);
}

function switchToTab({ serverId, skipStateDispatch }: Activation, tabId: string): void {
  // Activates the tab through `dispatchLocal` only and leaves the workspace selection alone.
  if (skipStateDispatch) {
    dispatchLocal({ type: SERVER_TAB_ACTIVATED, payload: { serverUrl: serverId, tabId } });
  } else {
    showTab({ serverId, tabId });
    selectWorkspace(serverId);
  }
}

/**
 * Gives up after the timeout without opening anything. Both callbacks use `stop` before its
 * declaration, which works only because neither runs until it has been assigned.
 */
function waitForTab(activation: Activation): Undo {
  const expiry = setTimeout(() => stop(), PENDING_ACTIVATION_MS);
  const unsubscribe = subscribeState(() => {
    if (!findTab(activation)) return;
    // Unsubscribes before activating, because the activation itself dispatches and could otherwise
    // call this listener again.
    stop();
    tryToActivate(activation);
  });
  const stop = combineUndos(unsubscribe, () => clearTimeout(expiry));
  return stop;
}
