import { memoizeByObject } from "../lang/memoize.shared.ts";
import { tryParseUrl } from "../lang/urls.shared.ts";
import { isBoundedString, isRecord } from "../lang/values.shared.ts";
import { HOME_TAB_ID, type ServerTab } from "./server.shared.ts";
import { tryNormalizeHttpUrl } from "./serverIdentity.shared.ts";
import {
  MAX_PERSISTED_WORKSPACE_URL_LENGTH,
  sanitizeWorkspaceUrlForPersistence,
} from "./urlPersistence.shared.ts";
import { MAX_SERVER_TABS, toTabTitle, withActive } from "./workspaceTabs.shared.ts";

const MAX_PERSISTED_TAB_ID_LENGTH = 512;

export function isPersistableTabId(id: unknown): id is string {
  return (
    isBoundedString(id, MAX_PERSISTED_TAB_ID_LENGTH, false) &&
    id !== "root" &&
    id !== HOME_TAB_ID &&
    !id.startsWith("__document_viewer__")
  );
}

/** A tab that shows or remembers a private file is never written. */
export function isPrivateFileTabUrl(url: string | undefined): boolean {
  return tryParseUrl(url ?? "")?.pathname.startsWith("/api/v1/file/") ?? false;
}

/** Whether two records have the same fields with the same values, objects compared by identity. */
export function haveSameFields(left: object, right: object): boolean {
  const leftFields = Object.entries(left);
  return (
    leftFields.length === Object.keys(right).length &&
    leftFields.every(
      ([field, value]) => Object.hasOwn(right, field) && Object.is(value, right[field as keyof typeof right]),
    )
  );
}

export function haveSameItems(left: readonly unknown[], right: readonly unknown[]): boolean {
  return left.length === right.length && left.every((item, index) => item === right[index]);
}

function normalizePersistedTabUrl(value: unknown, serverUrl: string): string | undefined {
  if (!isBoundedString(value, MAX_PERSISTED_WORKSPACE_URL_LENGTH, false)) return undefined;
  return tryNormalizeHttpUrl(tryParseUrl(value, serverUrl)?.href);
}

/** Tabs known to be valid, by the server URL that their own were resolved against. */
const validTabs = new WeakMap<object, string>();

/** The record itself when it needed no repair, and nothing when it can't be repaired. */
export function coercePersistableTab(record: unknown, serverUrl: string): ServerTab | undefined {
  if (!isRecord(record) || !isPersistableTabId(record.id)) return undefined;
  if (validTabs.get(record) === serverUrl) return record as unknown as ServerTab;
  const currentUrl = normalizePersistedTabUrl(record.currentUrl, serverUrl);
  const originalUrl = normalizePersistedTabUrl(record.originalUrl, serverUrl);
  const url = normalizePersistedTabUrl(record.url, serverUrl) ?? currentUrl;
  if (!url || isPrivateFileTabUrl(url)) return undefined;
  const title = typeof record.title === "string" ? toTabTitle(record.title) : undefined;
  const repaired: ServerTab = {
    id: record.id,
    ...(title !== undefined && { title }),
    url,
    ...(currentUrl !== undefined && { currentUrl }),
    ...(originalUrl !== undefined && { originalUrl }),
    active: record.active === true,
    ...(typeof record.loadInBackground === "boolean" && { loadInBackground: record.loadInBackground }),
  };
  const tab = haveSameFields(record, repaired) ? (record as unknown as ServerTab) : repaired;
  validTabs.set(tab, serverUrl);
  return tab;
}

export function coercePersistableTabList(
  rawTabs: readonly unknown[],
  serverUrl: string,
): readonly ServerTab[] {
  const tabs = new Map<string, ServerTab>();
  let hasActive = false;
  for (const rawTab of rawTabs.slice(0, MAX_SERVER_TABS)) {
    const tab = coercePersistableTab(rawTab, serverUrl);
    if (!tab || tabs.has(tab.id)) continue;
    tabs.set(tab.id, hasActive ? withActive(tab, false) : tab);
    hasActive ||= tab.active === true;
  }
  const result = [...tabs.values()];
  return haveSameItems(rawTabs, result) ? (rawTabs as readonly ServerTab[]) : result;
}

/**
 * The tab as it is written. A tab that was opened with a credential in its URL is written at the place it
 * has reached since, which needs none.
 */
export const sanitizeTabForPersistence: (tab: ServerTab) => ServerTab = memoizeByObject((tab) => {
  const {
    title: pageTitle,
    favicon,
    url: openedUrl,
    currentUrl: reachedUrl,
    originalUrl: firstUrl,
    ...kept
  } = tab;
  const title = pageTitle && toTabTitle(pageTitle);
  const url = sanitizeWorkspaceUrlForPersistence(openedUrl);
  const currentUrl = sanitizeWorkspaceUrlForPersistence(reachedUrl);
  const originalUrl = sanitizeWorkspaceUrlForPersistence(firstUrl);
  const wasFirstSensitive = Boolean(firstUrl) && isSensitive(firstUrl!, originalUrl);
  const writeReached = currentUrl !== "" && (wasFirstSensitive || isSensitive(openedUrl, url));
  return {
    ...kept,
    ...(title && { title }),
    url: writeReached ? currentUrl : url,
    ...(reachedUrl && { currentUrl }),
    ...(firstUrl && !writeReached && !wasFirstSensitive && { originalUrl }),
  };
});

function isSensitive(rawUrl: string, persistedUrl: string): boolean {
  return persistedUrl !== (tryParseUrl(rawUrl)?.href ?? rawUrl);
}
