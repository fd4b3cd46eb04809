/*
 * Empties the caches of one workspace's partition and reloads the page that asked for it. The
 * dialog listeners look up the page by its id and call clearWorkspaceStorage, which seeks consent
 * for all tabs of the session but reloads only the given page. The function that the consent
 * yields is asked again before each step, because tabs can change during the awaits. Failures are
 * collected and thrown at the end, and the listeners log them.
 */
import { type ClearStorageDataOptions, type Session, type WebContents, webContents } from "electron";
import { combineUndos, type Undo } from "../../../lang/undo.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { getLiveRootWindow } from "../../../rootWindow/rootWindow.ts";
import { reloadServerWebContentsViewById } from "../../../serverView/views/loading/reload.ts";
import {
  CLEAR_CACHE_DIALOG_DELETE_LOGIN_DATA_CLICKED,
  CLEAR_CACHE_DIALOG_KEEP_LOGIN_DATA_CLICKED,
} from "../../../store/actions.shared.ts";
import { listen } from "../../../store/store.shared.ts";
import { confirmDisruptionOfPages } from "../../../workspaceContents/disruptionGuard.ts";
import { getAllWebContents, isServerTabContents } from "../../../workspaceContents/workspaceContents.ts";

const logger = createLogger("servers/cache");

/** Leaves cookies, local storage and IndexedDB, in which the page keeps its sign-in. */
const CACHES_ONLY: ClearStorageDataOptions = {
  storages: ["filesystem", "shadercache", "serviceworkers", "cachestorage"],
};

/**
 * Keyed by session and not by page, so a second request from another tab of the same workspace is
 * ignored too.
 */
const pendingCacheClears = new WeakSet<Session>();

function getPagesOf(session: Session): WebContents[] {
  return getAllWebContents().filter((page) => isServerTabContents(page) && page.session === session);
}

/** Clears the caches of the page's partition, and optionally its sign-in, then reloads the page. */
export async function clearWorkspaceStorage(page: WebContents, deleteLoginData: boolean): Promise<void> {
  const { session } = page;
  if (pendingCacheClears.has(session) || !isServerTabContents(page)) return;
  // Added before the first await, so a double click is ignored even while the confirmation is
  // open.
  pendingCacheClears.add(session);
  try {
    // All tabs of the workspace share the partition, so all of them are affected.
    const listAffected = () => getPagesOf(session);
    const ownsDocuments = await confirmDisruptionOfPages("reload", listAffected, getLiveRootWindow());
    if (!ownsDocuments?.()) return;

    const failures: unknown[] = [];
    // Holds a rejection back until the end, so that a failed cache clear still lets the storage
    // clear and the reload run.
    const noteFailure = (error: unknown) => failures.push(error);
    await session.clearCache().catch(noteFailure);
    if (ownsDocuments())
      await session.clearStorageData(deleteLoginData ? {} : CACHES_ONLY).catch(noteFailure);
    if (ownsDocuments()) reloadServerWebContentsViewById({ webContentsId: page.id, ignoreCache: true });
    if (failures.length > 0) throw new AggregateError(failures, "Failed to clear workspace storage");
  } finally {
    // Also runs after a refusal or a failure. Otherwise later requests for this session would be
    // ignored.
    pendingCacheClears.delete(session);
  }
}

/** Carries out the two choices of the "Force Reload" dialog. */
export function handleClearCacheDialog(): Undo {
  const clear = (pageId: number, deleteLoginData: boolean, failureMessage: string) => {
    const page = webContents.fromId(pageId);
    if (!page || page.isDestroyed()) return;
    clearWorkspaceStorage(page, deleteLoginData).catch((error) => logger.error(failureMessage, error));
  };
  return combineUndos(
    listen(CLEAR_CACHE_DIALOG_KEEP_LOGIN_DATA_CLICKED, ({ payload }) =>
      clear(payload, false, "Failed to clear workspace cache:"),
    ),
    listen(CLEAR_CACHE_DIALOG_DELETE_LOGIN_DATA_CLICKED, ({ payload }) =>
      clear(payload, true, "Failed to clear workspace cache and login data:"),
    ),
  );
}
