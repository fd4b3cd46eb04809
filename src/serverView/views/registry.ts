import type { Session, WebContents, WebContentsView } from "electron";
import type { WorkspaceViewEvent } from "../../ipc/workspaceViewEvent.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { HOME_TAB_ID } from "../../servers/server.shared.ts";
import { buildViewKey, type ViewIdentity } from "../../servers/viewKey.shared.ts";
import { getActiveKey } from "../../workspaceContents/workspaceContents.ts";

/** One view, from its mount to its unmount. A tab that is mounted again gets another entry. */
export interface WorkspaceViewEntry extends ViewIdentity {
  readonly key: string;
  readonly view: WebContentsView;
  /** The view forgets its page as soon as that is destroyed, and the page its id. */
  readonly webContents: WebContents;
  readonly webContentsId: number;
  readonly serverUrl: string;
  readonly partition: string;
  readonly session: Session;
  /** What the unmount takes back, so that it hears nothing of the end that it brings about. */
  readonly listeners: Undo[];
  /** Where the view is built again when its page is lost. */
  lastSeenUrl: string;
  /** How the last load ended; nothing while one is under way. */
  lastOutcome?: WorkspaceViewEvent;
  /** There for as long as the first load may still be retried. */
  stopLoadRecovery?: Undo;
  /** Raised by each attempt to discard the view, and by each activation, which thereby calls the attempt off. */
  discardGeneration: number;
  /** The attempt that is closing the page now. */
  discardCloseGeneration?: number;
}

/** By view key, in the order of their mounts. */
export const views = new Map<string, WorkspaceViewEntry>();

let isShutdownPending = false;

export function isWorkspaceShutdownPending(): boolean {
  return isShutdownPending;
}

export function markWorkspaceShutdownPending(): void {
  isShutdownPending = true;
}

/** What every step asks that has waited: the view may have been unmounted or replaced, or have lost its page. */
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

export function isActiveEntry({ key }: WorkspaceViewEntry): boolean {
  return getActiveKey() === key;
}

export function getServerTabContents(identity: ViewIdentity): WebContents | undefined {
  return getLiveEntry(identity)?.webContents;
}

/** The workspace's home page, else whichever of its pages is alive. */
export function getServerWebContents(serverId: string): WebContents | undefined {
  return (
    getServerTabContents({ serverId, tabId: HOME_TAB_ID }) ??
    getLiveEntries().find((entry) => entry.serverId === serverId)?.webContents
  );
}

/** Only of the view that is shown. */
export function getServerWebContentsViewUrl(identity: ViewIdentity): string | undefined {
  const entry = getLiveEntry(identity);
  return (entry && isActiveEntry(entry) && entry.webContents.getURL()) || undefined;
}
