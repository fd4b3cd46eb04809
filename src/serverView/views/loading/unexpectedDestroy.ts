/*
 * Replaces a workspace view whose contents vanished without an unmount. A destroy is captured as a
 * recovery record, the dead view is removed, and the record is either run shortly afterwards or
 * blocked until the user asks. Both routes end in the same remount, which restores bounds and
 * activation, and a failed remount leaves the record blocked. The shared map of records links
 * these steps: deleting or replacing a record there cancels its deferred run.
 */
import { focusServerWebContentsView, setActiveServerWebContentsView } from "../activation.ts";
import { sendToHost } from "../events.ts";
import { logger, warnOnFailure } from "../log.ts";
import type { MountView } from "../mount.ts";
import { setServerWebContentsViewBounds } from "../placement/bounds.ts";
import { EMPTY_BOUNDS } from "../placement/geometry.ts";
import { getHtmlFullScreenRestoreBounds } from "../placement/htmlFullScreen.ts";
import { getViewBounds } from "../placement/viewPlacement.ts";
import { isActiveEntry, isWorkspaceShutdownPending, views, type WorkspaceViewEntry } from "../registry.ts";
import { removeView } from "../unmount.ts";
import {
  recordUnexpectedDestroy,
  type UnexpectedDestroyRecovery,
  unexpectedRecoveries,
} from "./recoveryState.ts";

/* Recreates a view whose contents were destroyed unexpectedly, unless that keeps happening. */

const MAX_AUTOMATIC_UNEXPECTED_DESTROY_RECOVERIES = 3;

export function handleUnexpectedDestroyed(entry: WorkspaceViewEntry, mount: MountView): void {
  const { key, webContentsId } = entry;
  // A new entry has generation 0 and no close generation, so this is false until a discard sets
  // both to the same number.
  const isBeingDiscarded = entry.discardCloseGeneration === entry.discardGeneration;
  // The identity check ignores a late event from a view that was already unmounted or replaced
  // under the same key. Otherwise the newer view would be removed.
  if (isWorkspaceShutdownPending() || isBeingDiscarded || views.get(key) !== entry) return;

  // Must come before the removal, as it reads the bounds and the active state of the entry while
  // it is still registered.
  const recovery = captureRecovery(entry, mount);
  removeView(entry);
  const attempt = recordUnexpectedDestroy(key);
  // Destroys 1 to 3 within the window recover by themselves, and the fourth is blocked.
  if (attempt > MAX_AUTOMATIC_UNEXPECTED_DESTROY_RECOVERIES) {
    const details = { attempts: attempt, key, webContentsId };
    logger.error("[wcv] repeated unexpected destruction opened the recovery circuit", details);
    blockRecovery(recovery, "repeated-unexpected-destroyed");
    return;
  }
  const details = { attempt, key, webContentsId };
  logger.warn("[wcv] workspace contents were destroyed unexpectedly; recovering", details);
  unexpectedRecoveries.set(key, recovery);
  // Deferred: Electron is still tearing down the old contents.
  setImmediate(runPendingUnexpectedRecovery, key, recovery);
}

function captureRecovery(entry: WorkspaceViewEntry, mount: MountView): UnexpectedDestroyRecovery {
  let bounds = EMPTY_BOUNDS;
  // If the bounds can't be read, they stay empty and the recovery still goes ahead.
  warnOnFailure("[wcv] failed to retain bounds for renderer recovery", () => {
    // The new page won't be in full screen, and must not cover the window's bars.
    bounds = getHtmlFullScreenRestoreBounds(entry) ?? getViewBounds(entry.view);
  });
  return { entry, mount, bounds, shouldActivate: isActiveEntry(entry), isBlocked: false };
}

function blockRecovery(recovery: UnexpectedDestroyRecovery, reason: string): void {
  recovery.isBlocked = true;
  // A manual attempt's mount has already deleted the record, so it is stored again for the next
  // reload to find.
  unexpectedRecoveries.set(recovery.entry.key, recovery);
  sendToHost(recovery.entry, "render-process-gone", { reason, exitCode: 0 });
}

/** Does nothing if a mount, an unmount or shutdown has cancelled the recovery in the meantime. */
function runPendingUnexpectedRecovery(key: string, recovery: UnexpectedDestroyRecovery): void {
  // Compares the record itself, since a later destroy may have stored another one under this key.
  if (unexpectedRecoveries.get(key) !== recovery) return;
  // An automatic mount leaves the recovery state alone, so the record has to be removed here.
  unexpectedRecoveries.delete(key);
  remountFromRecovery(recovery, { isAutomatic: true });
}

/**
 * Runs a user-requested recovery, which resets the destroy count. Returns false if no recovery was blocked or
 * the remount fails.
 */
export function recoverBlockedUnexpectedlyDestroyedView(key: string): boolean {
  const recovery = unexpectedRecoveries.get(key);
  // A record still waiting for `setImmediate` is not blocked, so a reload at that moment returns
  // false and leaves the mount to the deferred run.
  return recovery?.isBlocked === true && remountFromRecovery(recovery, { isAutomatic: false });
}

/** Returns true if at least one view was recreated. */
export function recoverUnexpectedlyDestroyedServerViews(serverReference: string): boolean {
  // Works on a copy, because a failed remount deletes and re-adds its record, and iterating the
  // live map would visit it again. `map` attempts every match, where `some` would stop at the
  // first success.
  return [...unexpectedRecoveries]
    .filter(([, { entry }]) => [entry.serverId, entry.serverUrl].includes(serverReference))
    .map(([key]) => recoverBlockedUnexpectedlyDestroyedView(key))
    .includes(true);
}

function remountFromRecovery(
  recovery: UnexpectedDestroyRecovery,
  { isAutomatic }: { readonly isAutomatic: boolean },
): boolean {
  const { entry, bounds } = recovery;
  const { key, serverId, serverUrl, tabId, partition, lastSeenUrl: url } = entry;
  try {
    const request = { serverId, serverUrl, tabId, url, partition, isUnexpectedRecovery: isAutomatic };
    // The mount returns null without a live root window or during shutdown. Throwing sends that
    // case through the same cleanup as any other failure.
    if (!recovery.mount(request)) throw new Error("mount returned no workspace view");
    setServerWebContentsViewBounds({ serverId, tabId, bounds });
    if (recovery.shouldActivate) {
      setActiveServerWebContentsView(entry);
      focusServerWebContentsView(entry);
    }
    return true;
  } catch (error) {
    // The failure may have come after the mount succeeded, for example while setting bounds, so a
    // new view may exist under this tab.
    warnOnFailure("[wcv] failed to clean up an incomplete recovery", () => removeView(entry));
    const details = { automatic: isAutomatic, key };
    logger.error("[wcv] failed to recreate an unexpectedly destroyed workspace", details, error);
    blockRecovery(recovery, "unexpected-destroyed");
    return false;
  }
}
