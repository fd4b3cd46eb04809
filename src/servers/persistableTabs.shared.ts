import { haveSameFields, haveSameItems, omitUndefined } from "../lang/records.shared.ts";
import { tryParseUrl } from "../lang/urls.shared.ts";
import { isBoundedString, isRecord } from "../lang/values.shared.ts";
import { HOME_TAB_ID, type ServerTab } from "./server.shared.ts";
import { tryNormalizeHttpUrl } from "./serverIdentity.shared.ts";
import {
  MAX_PERSISTED_WORKSPACE_URL_LENGTH,
  sanitizeWorkspaceUrlForPersistence,
  withoutActions,
} from "./urlPersistence.shared.ts";
import { MAX_SERVER_TABS, toTabTitle, withActive } from "./workspaceTabs.shared.ts";

const MAX_PERSISTED_TAB_ID_LENGTH = 512;

function isPersistableTabId(id: unknown): id is string {
  return (
    isBoundedString(id, MAX_PERSISTED_TAB_ID_LENGTH, false) &&
    id !== "root" &&
    id !== HOME_TAB_ID &&
    !id.startsWith("__document_viewer__")
  );
}

/** A tab with a private file in any of its URLs is never persisted. */
export function isPrivateFileTabUrl(url = ""): boolean {
  // Fast path. Parsing can only produce "file" in a path by stripping tabs or line breaks.
  if (!/file|[\t\n\r]/.test(url)) return false;
  return tryParseUrl(url)?.pathname.startsWith("/api/v1/file/") ?? false;
}

function normalizePersistedTabUrl(value: unknown, serverUrl: string): string | undefined {
  if (!isBoundedString(value, MAX_PERSISTED_WORKSPACE_URL_LENGTH, false)) return undefined;
  return tryNormalizeHttpUrl(tryParseUrl(value, serverUrl)?.href);
}

/** Returns the same object if it is valid, a repaired copy if possible, and otherwise undefined. */
function coercePersistableTab(record: unknown, serverUrl: string): ServerTab | undefined {
  if (!isRecord(record) || !isPersistableTabId(record.id)) return undefined;
  const currentUrl = normalizePersistedTabUrl(record.currentUrl, serverUrl);
  const originalUrl = normalizePersistedTabUrl(record.originalUrl, serverUrl);
  const url = normalizePersistedTabUrl(record.url, serverUrl) ?? currentUrl;
  if (!url || isPrivateFileTabUrl(url)) return undefined;
  const repaired: ServerTab = omitUndefined({
    id: record.id,
    title: typeof record.title === "string" ? toTabTitle(record.title) : undefined,
    url,
    currentUrl,
    originalUrl,
    active: record.active === true,
    loadInBackground: typeof record.loadInBackground === "boolean" ? record.loadInBackground : undefined,
  });
  return haveSameFields(record, repaired) ? (record as unknown as ServerTab) : repaired;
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

/** The next start must not take a user who has quit in a meeting back into it. */
export function toPersistedPageUrl(url: string | undefined): string {
  return withoutActions(sanitizeWorkspaceUrlForPersistence(url));
}

/**
 * Returns the tab as persisted. A tab opened with a credential in its URL is saved under its `currentUrl`,
 * which works without one.
 */
export function sanitizeTabForPersistence(tab: ServerTab): ServerTab {
  const url = toPersistedPageUrl(tab.url);
  const currentUrl = toPersistedPageUrl(tab.currentUrl);
  const originalUrl = toPersistedPageUrl(tab.originalUrl);
  const isOriginalSensitive = isSensitive(tab.originalUrl, originalUrl);
  const usesCurrentUrl = currentUrl !== "" && (isOriginalSensitive || isSensitive(tab.url, url));
  return omitUndefined({
    ...tab,
    title: tab.title && toTabTitle(tab.title),
    favicon: undefined,
    url: usesCurrentUrl ? currentUrl : url,
    currentUrl: tab.currentUrl ? currentUrl : undefined,
    originalUrl: tab.originalUrl && !usesCurrentUrl && !isOriginalSensitive ? originalUrl : undefined,
  });
}

function isSensitive(rawUrl: string | undefined, persistedUrl: string): boolean {
  if (!rawUrl || rawUrl === persistedUrl) return false;
  return persistedUrl !== (tryParseUrl(rawUrl)?.href ?? rawUrl);
}
