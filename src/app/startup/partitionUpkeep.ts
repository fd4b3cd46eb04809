/*
 * Looks after the partitions that hold the workspaces' cookies and other storage, from the
 * migration before Electron is ready to a sweep in the background. Re-encryption and the sweep
 * depend on a complete list of workspaces, so both first consult `bootstrapState`, which the
 * loading of the saved state must have filled in by then. The sweep is guarded twice:
 * `planStalePartitionSweep` decides whether there is a task at all, and `sweepStalePartitions`
 * checks what can only be known when the task runs.
 */
import { app } from "electron";
import { isTerminalActionActive } from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import {
  getPartitionsInUse,
  selectActivePersistPartitions,
} from "../../palvix/partitions/storage/activePartitions.ts";
import { clearStalePalvixPartitionDirectories } from "../../palvix/partitions/storage/clearPartitions.ts";
import { encryptPlaintextZorbelCookies } from "../../palvix/partitions/storage/cookieReencryption.ts";
import { migrateCookieStorage } from "../../palvix/partitions/storage/cookieStorageMigration.ts";
import {
  startPersistPartitionCookieFlush,
  watchPersistPartitionChanges,
} from "../../palvix/partitions/storage/partitionCookieFlush.ts";
import { trackOpenedPartitions } from "../../palvix/partitions/storage/partitionDirectories.ts";
import { warnOnInsufficientPartitionPathBudget } from "../../palvix/partitions/storage/partitionPathBudget.ts";
import { hasUnresolvedStateQuarantine } from "../../state/database/quarantine.ts";
import { hasUnreadableSignIns } from "../../state/database/stateRow.ts";
import { select } from "../../store/store.shared.ts";
import type { StartupTask } from "./backgroundStartupTasks.ts";
import { bootstrapState } from "./bootstrap.ts";

const logger = createLogger("main");

/** Must run before Electron is ready, while no session exists. */
export function preparePartitionStorage(): void {
  const sessionDataPath = app.getPath("sessionData");
  migrateCookieStorage(sessionDataPath);
  warnOnInsufficientPartitionPathBudget(sessionDataPath);
  trackOpenedPartitions();
}

export async function reencryptCookies(): Promise<void> {
  // Without all the saved workspaces some cookies would be missed, and the request would count as fulfilled.
  const { didHydratePersistedState, didRepairPersistedState } = bootstrapState;
  // Returning early leaves the request open, so that a later launch with the full state can fulfil
  // it.
  if (!didHydratePersistedState || didRepairPersistedState) return;
  // A rejection ends here as a warning, so it does not reach the caller and stop start-up.
  await encryptPlaintextZorbelCookies(app.getPath("sessionData"), getPartitionsInUse()).catch((error) =>
    logger.warn("[Startup] Cookie re-encryption will retry next launch", error),
  );
}

export function keepCookiesFlushed(): void {
  startPersistPartitionCookieFlush(select(selectActivePersistPartitions));
  // Covers partitions that change after the selection above. The undo goes into the shared state,
  // where the shutdown code can reach it.
  bootstrapState.unwatchPersistPartitionChanges = watchPersistPartitionChanges();
}

/** Returns no task if the store may lack saved workspaces or accounts, because their partitions would look stale. */
export function planStalePartitionSweep(): StartupTask[] {
  const { didHydratePersistedState, didRepairPersistedState } = bootstrapState;
  if (didHydratePersistedState && !didRepairPersistedState && !hasUnreadableSignIns()) {
    return [{ name: "stale-partition-cleanup", run: sweepStalePartitions }];
  }
  // An empty list lets the caller pass the result on to the scheduler without a special case.
  logger.warn("[Startup] Skipping the stale partition sweep: saved workspaces or accounts were not loaded");
  return [];
}

async function sweepStalePartitions(): Promise<void> {
  // The answer takes an await, during which a shutdown may begin. That is why the terminal action
  // is checked after it, although the scheduler has checked just before starting the task.
  if (await hasUnresolvedStateQuarantine()) {
    logger.warn("[Startup] Skipping the stale partition sweep: saved-state quarantine remains unresolved");
  } else if (!isTerminalActionActive()) {
    // Passes the function and not its result, so the partitions in use can be read at the time of
    // clearing and not only when the task starts.
    await clearStalePalvixPartitionDirectories(getPartitionsInUse);
  }
}
