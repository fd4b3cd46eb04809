import type { Session, WebContents, WebContentsView } from "electron";
import type { Undo } from "../../lang/undo.shared.ts";
import { isWorkspaceAuthSurfaceNavigation } from "../../servers/authSurfaces.shared.ts";
import { HOME_TAB_ID } from "../../servers/server.shared.ts";
import { buildViewKey, type ViewIdentity } from "../../servers/viewKey.shared.ts";
import { isWorkspaceNavigationUrlAllowed } from "../../servers/workspaceUrls.shared.ts";
import { getActiveKey } from "../../workspaceContents/workspaceContents.ts";

/** One view, from its mount to its unmount. A tab that is mounted again gets another entry. */
export interface WorkspaceViewEntry extends ViewIdentity {
  readonly key: string;
  readonly view: WebContentsView;
  /** Kept here, like the id, because neither `view.webContents` nor its `id` is readable once destroyed. */
  readonly webContents: WebContents;
  readonly webContentsId: number;
  readonly serverUrl: string;
  readonly partition: string;
  readonly session: Session;
  /** Removed by the unmount before it closes the page, so that the close isn't handled as unexpected. */
  readonly listeners: Undo[];
  /** The URL to load if the view has to be recreated. Set it with `rememberPageUrl`. */
  lastSeenUrl: string;
  /** The view that this one replaced on screen when it was last shown. */
  replacedView?: ViewIdentity;
  /** Set while the initial load may still be retried. */
  stopLoadRecovery?: Undo;
  /** Incremented by each discard attempt and each activation, which cancels a pending attempt. */
  discardGeneration: number;
  /** The generation of the discard attempt that is currently closing the page. */
  discardCloseGeneration?: number;
}

/** Keyed by view key, in mount order. */
export const views = new Map<string, WorkspaceViewEntry>();

let isShutdownPending = false;

export function isWorkspaceShutdownPending(): boolean {
  return isShutdownPending;
}

export function markWorkspaceShutdownPending(): void {
  isShutdownPending = true;
}

/** Check this after every wait: the view may have been unmounted or replaced, or its contents destroyed. */
export function isLiveEntry(entry: WorkspaceViewEntry): boolean {
  return views.get(entry.key) === entry && !entry.webContents.isDestroyed();
}

export function getLiveEntry(identity: ViewIdentity): WorkspaceViewEntry | undefined {
  const entry = views.get(buildViewKey(identity));
  return entry && isLiveEntry(entry) ? entry : undefined;
}

export function getLiveEntries(): WorkspaceViewEntry[] {
  return [...views.values()].filter(isLiveEntry);
}

export function findLiveEntryByContentsId(id: number): WorkspaceViewEntry | undefined {
  return getLiveEntries().find(({ webContentsId }) => webContentsId === id);
}

/**
 * Ignores URLs outside the workspace, such as "about:blank", and the service's sign-in pages: a view must not return
 * to one after the user has signed in.
 */
export function rememberPageUrl(entry: WorkspaceViewEntry, url: string): void {
  if (isWorkspaceNavigationUrlAllowed(url, entry.serverUrl) && !isWorkspaceAuthSurfaceNavigation(url))
    entry.lastSeenUrl = url;
}

export function isActiveEntry({ key }: WorkspaceViewEntry): boolean {
  return getActiveKey() === key;
}

export function getServerTabContents(identity: ViewIdentity): WebContents | undefined {
  return getLiveEntry(identity)?.webContents;
}

/** Returns the workspace's home page, falling back to any of its live pages. */
export function getServerWebContents(serverId: string): WebContents | undefined {
  return (
    getServerTabContents({ serverId, tabId: HOME_TAB_ID }) ??
    getLiveEntries().find((entry) => entry.serverId === serverId)?.webContents
  );
}

/** Returns undefined unless the view is the active one. */
export function getServerWebContentsViewUrl(identity: ViewIdentity): string | undefined {
  const entry = getLiveEntry(identity);
  return (entry && isActiveEntry(entry) && entry.webContents.getURL()) || undefined;
}
