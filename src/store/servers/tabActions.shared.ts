/*
 * Applies tab actions to the server list by computing a new tab list for the referenced server and
 * storing it through `update`. The exported reducers pass a callback to `changeTabs`, and a
 * callback that returns undefined leaves the server list identical. Adding a tab or changing its
 * URL first fits the URL to the server with `toStoredUrl`, then goes through `changeTabsKeeping`.
 * The home tab has no record, so activating it means that all records are inactive.
 */
import { omitUndefined } from "../../lang/records.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { sanitizeUrlForLog } from "../../logging/scrubbing.shared.ts";
import { HOME_TAB_ID, type Server, type ServerTab } from "../../servers/server.shared.ts";
import { isFileDownloadUrl } from "../../servers/tabRouting.shared.ts";
import { getActiveTabId, isWorkspaceTab, withActive } from "../../servers/workspaceTabs.shared.ts";
import { withServerOrigin } from "../../servers/workspaceUrls.shared.ts";
import type { ActionPayloads } from "../actionPayloads.shared.ts";
import { findServerIndexByReference, update } from "./serverPatches.shared.ts";

const logger = createLogger("servers/reducers");

type Servers = readonly Server[];
type Tabs = readonly ServerTab[];
type TabReference = ActionPayloads["server/tab/removed"];

/** `change` returns undefined if there is nothing to change. */
function changeTabs(servers: Servers, serverUrl: string, change: (tabs: Tabs) => Tabs | undefined): Servers {
  // An unknown reference gives no server and so no change. A server without a tab list counts as
  // having an empty one, so its first tab can be added.
  const server = servers[findServerIndexByReference(servers, serverUrl)];
  const tabs = server && change(server.tabs ?? []);
  // An empty array is truthy, so removing the last tab is still stored.
  return tabs ? update(servers, serverUrl, { tabs }) : servers;
}

/**
 * Like `changeTabs`, but discards the whole change if normalization drops the target tab for having a foreign
 * origin. Otherwise the previously active tab would be deactivated for a tab that does not exist.
 */
function changeTabsKeeping(
  servers: Servers,
  { serverUrl, tabId }: TabReference,
  change: (tabs: Tabs) => Tabs | undefined,
): Servers {
  const changed = changeTabs(servers, serverUrl, change);
  // Reads the tabs back from the updated list, because `change` returns them before normalization.
  const tabs = changed[findServerIndexByReference(changed, serverUrl)]?.tabs;
  return tabs?.some((tab) => tab.id === tabId) ? changed : servers;
}

/**
 * For an unknown server the URL is returned as it is. That has no effect, because `changeTabs`
 * then finds no server either.
 */
function toStoredUrl(servers: Servers, { serverUrl }: TabReference, pageUrl: string): string {
  const server = servers[findServerIndexByReference(servers, serverUrl)];
  return server ? withServerOrigin(server.url, pageUrl) : pageUrl;
}

/**
 * Returns a new array even if `replace` hands back the same tab, so it is `update` that decides
 * whether this counts as a change.
 */
function replaceTab(tabs: Tabs, tabId: string, replace: (tab: ServerTab) => ServerTab): Tabs | undefined {
  const index = tabs.findIndex((tab) => tab.id === tabId);
  return index < 0 ? undefined : tabs.with(index, replace(tabs[index]!));
}

function activateTab(tabs: Tabs, tabId: string): Tabs | undefined {
  const isKnown = tabId === HOME_TAB_ID || tabs.some((tab) => tab.id === tabId);
  if (!isKnown || getActiveTabId(tabs) === tabId) return undefined;
  // Sets the flag on every tab, so at most one is active. For `HOME_TAB_ID` no record matches, and
  // all become inactive.
  return tabs.map((tab) => withActive(tab, tab.id === tabId));
}

export function reduceTabAdded(servers: Servers, payload: ActionPayloads["server/tab/added"]): Servers {
  const { tabId, tabUrl, background = false } = payload;
  if (!tabId || !isWorkspaceTab({ id: tabId })) return servers;
  if (isFileDownloadUrl(tabUrl)) {
    logger.warn(
      "[reducer] File download URL detected in SERVER_TAB_ADDED, not creating tab:",
      sanitizeUrlForLog(tabUrl),
    );
    return servers;
  }
  const url = toStoredUrl(servers, payload, tabUrl);
  // `originalUrl` keeps the first address, as `reduceTabUrlUpdated` does not touch it. A
  // foreground tab gets no `loadInBackground` key at all.
  const added: ServerTab = omitUndefined({
    id: tabId,
    url,
    originalUrl: url,
    active: !background,
    loadInBackground: background || undefined,
  });
  return changeTabsKeeping(servers, payload, (tabs) => {
    // A repeated id changes nothing: the existing tab keeps its URL and is not activated.
    if (tabs.some((tab) => tab.id === tabId)) return undefined;
    return [...(background ? tabs : tabs.map((tab) => withActive(tab, false))), added];
  });
}

/** Removing the active tab activates its right-hand neighbour, or else the last tab. */
export function reduceTabRemoved(servers: Servers, { serverUrl, tabId }: TabReference): Servers {
  return changeTabs(servers, serverUrl, (tabs) => {
    const index = tabs.findIndex((tab) => tab.id === tabId);
    if (index < 0) return undefined;
    const remaining = tabs.toSpliced(index, 1);
    // With tabs A, B, C and B active, removing index 1 leaves A, C, and `remaining[1]` is C. If C
    // is active, `remaining[2]` is undefined and the last tab, B, follows. Removing the only tab
    // leaves no successor.
    const successor = tabs[index]!.active ? (remaining[index] ?? remaining.at(-1)) : undefined;
    // `activateTab` returns undefined if the successor already counts as active. Without the
    // fallback the removal itself would be lost.
    return successor ? (activateTab(remaining, successor.id) ?? remaining) : remaining;
  });
}

export function reduceTabActivated(servers: Servers, { serverUrl, tabId }: TabReference): Servers {
  return changeTabs(servers, serverUrl, (tabs) => activateTab(tabs, tabId));
}

export function reduceTabActivatedByIndex(
  servers: Servers,
  payload: ActionPayloads["server/tab/activated-by-index"],
): Servers {
  return changeTabs(servers, payload.serverUrl, (tabs) => {
    // -1 is the home tab, which has no record.
    const tabId = payload.index === -1 ? HOME_TAB_ID : tabs[payload.index]?.id;
    // An index past the end has no tab and is ignored.
    return tabId === undefined ? undefined : activateTab(tabs, tabId);
  });
}

export function reduceTabTitleUpdated(
  servers: Servers,
  payload: ActionPayloads["server/tab/title-updated"],
): Servers {
  const { serverUrl, tabId, title } = payload;
  return changeTabs(servers, serverUrl, (tabs) =>
    replaceTab(tabs, tabId, (tab) =>
      tab.title === title ? tab : omitUndefined({ ...tab, title, loadInBackground: undefined }),
    ),
  );
}

export function reduceTabUrlUpdated(
  servers: Servers,
  payload: ActionPayloads["server/tab/url-updated"],
): Servers {
  const { tabId } = payload;
  const url = toStoredUrl(servers, payload, payload.url);
  return changeTabsKeeping(servers, payload, (tabs) =>
    replaceTab(tabs, tabId, (tab) =>
      tab.currentUrl ? { ...tab, currentUrl: url } : { ...tab, url, currentUrl: url },
    ),
  );
}
