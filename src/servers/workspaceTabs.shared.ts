import { HOME_TAB_ID, type ServerTab } from "./server.shared.ts";
import {
  buildPermittedSourceOrigins,
  parseAbsoluteOrigin,
  remapWorkspaceTabUrl,
} from "./workspaceUrls.shared.ts";

/** The most tabs of one workspace that are saved. The live list has no limit. */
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
  const title = pageTitle.replace(/^\(\d+\+?\)\s+/, "").trim();
  return title.slice(0, MAX_TAB_TITLE_LENGTH).trimEnd() || undefined;
}

/** A tab with its active flag set; the same record when it already was so. */
export function withActive(tab: ServerTab, active: boolean): ServerTab {
  return tab.active === active ? tab : { ...tab, active };
}

/**
 * A workspace's tabs on its canonical origin: those on its previous origins are moved there, those on any
 * other origin are dropped, and at most one stays active.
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
  return kept.map((tab, index) => rememberCanonical(withActive(tab, index === activeIndex), canonicalUrl));
}

/**
 * Tabs that came out of here, by the canonical URL that they were made for. An action touches one tab of
 * its workspace, and the others must not be parsed and cleaned again each time.
 */
const canonicalTabs = new WeakMap<ServerTab, string>();

function rememberCanonical(tab: ServerTab, canonicalUrl: string): ServerTab {
  canonicalTabs.set(tab, canonicalUrl);
  return tab;
}

function canonicalizeTab(
  tab: ServerTab,
  canonicalUrl: string,
  permittedOrigins: ReadonlySet<string>,
): ServerTab | undefined {
  if (canonicalTabs.get(tab) === canonicalUrl) return tab;
  const remap = (url: string | undefined) =>
    url === undefined ? undefined : remapWorkspaceTabUrl(url, canonicalUrl, permittedOrigins);
  const url = remap(tab.url);
  if (url === undefined) return undefined;
  const currentUrl = remap(tab.currentUrl);
  const originalUrl = remap(tab.originalUrl);
  return {
    id: tab.id,
    url,
    active: tab.active === true,
    ...(tab.title !== undefined && { title: tab.title }),
    ...(tab.favicon !== undefined && { favicon: tab.favicon }),
    ...(currentUrl !== undefined && { currentUrl }),
    ...(originalUrl !== undefined && { originalUrl }),
    ...(tab.loadInBackground === true && { loadInBackground: true }),
  };
}
