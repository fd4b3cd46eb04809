/*
 * Keeps a registry of hosted pages and the key of the active view, both as module state. Pages
 * enter and leave the registry by `WebContents` id, and the lookups scan it on each call, so
 * nothing has to be updated when a page dies. The active page is not stored but derived, by
 * comparing each page's view key with the active key.
 */
import type { WebContents } from "electron";
import { createListeners } from "../lang/listeners.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { HOME_TAB_ID } from "../servers/server.shared.ts";
import { buildViewKey } from "../servers/viewKey.shared.ts";

/* Maps each `WebContents` to its workspace and tab, and tracks the active one, for code that has no view. */

const logger = createLogger("serverView/wcv");

interface WorkspacePage {
  readonly contents: WebContents;
  readonly serverUrl: string;
  readonly serverReference: string;
  readonly tabId: string;
}

/** Keyed by `WebContents` id, in registration order. */
const pages = new Map<number, WorkspacePage>();

/**
 * Registering an id again replaces its record but keeps its place in the order, which decides the
 * fallback in `findPreferringHome`.
 */
export function registerPage(page: WorkspacePage): void {
  pages.set(page.contents.id, page);
}

/**
 * Takes the id rather than the contents, because destroyed contents no longer give theirs. An
 * unknown id is ignored.
 */
export function forgetPage(id: number): void {
  pages.delete(id);
}

export function getServerUrlByWebContentsId(id: number): string | undefined {
  return pages.get(id)?.serverUrl;
}

export function getServerReferenceByWebContentsId(id: number): string | undefined {
  return pages.get(id)?.serverReference;
}

export function getTabIdByWebContentsId(id: number): string | undefined {
  return pages.get(id)?.tabId;
}

/** True for a hosted page that is registered and not destroyed. */
export function isServerTabContents(contents: WebContents): boolean {
  // The order matters: the id may be read only once the contents are known to be alive.
  return !contents.isDestroyed() && pages.has(contents.id);
}

/**
 * Unlike the other lists and lookups of contents here, this one keeps destroyed pages until they
 * are forgotten, so callers have to check for themselves.
 */
export function getAllWebContents(): WebContents[] {
  return [...pages.values()].map(({ contents }) => contents);
}

/** Returns the home page among the matching live pages, falling back to the first. */
function findPreferringHome(matches: (page: WorkspacePage) => boolean): WebContents | undefined {
  const live = [...pages.values()].filter((page) => matches(page) && !page.contents.isDestroyed());
  // With a live tab "a" registered before the home page, the home page wins. Once that is
  // destroyed, `live[0]` is "a". Without a match the result is undefined.
  return (live.find(({ tabId }) => tabId === HOME_TAB_ID) ?? live[0])?.contents;
}

export function getWebContentsByServerUrl(serverUrl: string): WebContents | undefined {
  return findPreferringHome((page) => page.serverUrl === serverUrl);
}

export function getWebContentsByServerReference(serverReference: string): WebContents | undefined {
  return findPreferringHome((page) => page.serverReference === serverReference);
}

/** Returns the live pages of a workspace. */
export function listWebContentsByServerReference(serverReference: string): WebContents[] {
  return [...pages.values()]
    .filter((page) => page.serverReference === serverReference && !page.contents.isDestroyed())
    .map(({ contents }) => contents);
}

/**
 * May name a view that has no live page, in which case `getActiveWorkspaceTabContents` returns
 * null.
 */
let activeKey: string | null = null;

/**
 * An error from a listener is logged here and does not keep the later ones from running.
 */
const activeKeyListeners = createListeners((error) =>
  logger.warn("Active workspace change listener failed", error),
);

export const subscribeActiveWorkspaceChange = activeKeyListeners.add;

export function getActiveKey(): string | null {
  return activeKey;
}

export function setActiveKey(key: string | null): void {
  if (key === activeKey) return;
  // Set before the listeners run, so that they already read the new page.
  activeKey = key;
  activeKeyListeners.notify();
}

export function getActiveWorkspaceTabContents(): WebContents | null {
  const isActive = ({ serverReference, tabId }: WorkspacePage) =>
    buildViewKey({ serverId: serverReference, tabId }) === activeKey;
  return findPreferringHome(isActive) ?? null;
}

export function isActiveWorkspaceTabContents(contents: WebContents): boolean {
  return getActiveWorkspaceTabContents() === contents;
}
