import { haveSameFields, haveSameItems, omitUndefined } from "../lang/records.shared.ts";
import { HOME_TAB_ID, type ServerTab } from "./server.shared.ts";
import {
  buildPermittedSourceOrigins,
  parseAbsoluteOrigin,
  remapWorkspaceTabUrl,
} from "./workspaceUrls.shared.ts";

/** Maximum number of tabs persisted per workspace. The in-memory list has no limit. */
export const MAX_SERVER_TABS = 128;

export function isWorkspaceTab(tab: Pick<ServerTab, "id">): boolean {
  return tab.id !== HOME_TAB_ID;
}

export function hasActiveWorkspaceTab(tabs: readonly ServerTab[]): boolean {
  return tabs.some((tab) => isWorkspaceTab(tab) && tab.active === true);
}

/** The home tab has no record: it is active when no other is. */
export function getActiveTabId(tabs: readonly ServerTab[] | undefined): string {
  return tabs?.find((tab) => tab.active)?.id ?? HOME_TAB_ID;
}

const MAX_TAB_TITLE_LENGTH = 200;

/** A page's title without the unread count in front of it. */
export function toTabTitle(pageTitle: string): string | undefined {
  const title = stripWebUnreadTitlePrefix(pageTitle).trim();
  return title.slice(0, MAX_TAB_TITLE_LENGTH).trimEnd() || undefined;
}

/** Removes a leading unread count, as in "(99+) Inbox". */
export function stripWebUnreadTitlePrefix(pageTitle: string): string {
  return pageTitle.replace(/^\(\d+\+?\)\s+/, "");
}

/** Sets the tab's `active` flag. Returns the same object if it already has that value. */
export function withActive(tab: ServerTab, active: boolean): ServerTab {
  return tab.active === active ? tab : { ...tab, active };
}

/**
 * Moves tabs from the workspace's previous origins to its canonical one, drops tabs on any other origin, and
 * leaves at most one active.
 */
export function canonicalizeWorkspaceTabs(
  tabs: readonly ServerTab[] | undefined,
  canonicalUrl: string,
  previousOrigins: readonly (string | undefined)[],
): readonly ServerTab[] | undefined {
  if (!tabs) return undefined;
  const canonicalOrigin = parseAbsoluteOrigin(canonicalUrl);
  if (!canonicalOrigin) return [];
  const permittedOrigins = buildPermittedSourceOrigins(canonicalOrigin, previousOrigins);

  const kept = tabs
    .filter(isWorkspaceTab)
    .map((tab) => canonicalizeTab(tab, canonicalUrl, permittedOrigins))
    .filter((tab) => tab !== undefined);
  const firstActive = kept.findIndex((tab) => tab.active);
  const lostActive = firstActive < 0 && hasActiveWorkspaceTab(tabs);
  const activeIndex = lostActive ? kept.length - 1 : firstActive;
  const canonical = kept.map((tab, index) => withActive(tab, index === activeIndex));
  return haveSameItems(tabs, canonical) ? tabs : canonical;
}

function canonicalizeTab(
  tab: ServerTab,
  canonicalUrl: string,
  permittedOrigins: ReadonlySet<string>,
): ServerTab | undefined {
  const remap = (url: string | undefined) =>
    url === undefined ? undefined : remapWorkspaceTabUrl(url, canonicalUrl, permittedOrigins);
  const url = remap(tab.url);
  if (url === undefined) return undefined;
  const canonical: ServerTab = omitUndefined({
    id: tab.id,
    url,
    active: tab.active === true,
    title: tab.title,
    favicon: tab.favicon,
    currentUrl: remap(tab.currentUrl),
    originalUrl: remap(tab.originalUrl),
    loadInBackground: tab.loadInBackground === true ? true : undefined,
  });
  return haveSameFields(tab, canonical) ? tab : canonical;
}
