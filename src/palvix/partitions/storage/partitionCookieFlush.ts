/*
 * Tracks which persistent partitions have unsaved cookie changes and flushes them together from
 * one shared timer. A `changed` event marks its partition dirty and schedules a flush, whose end
 * schedules another if something is still dirty. Flushes never overlap: a caller that finds one
 * running waits for it. Starting attaches the listeners, and stopping removes them and the timer
 * but keeps the set of partitions, so a forced flush still works at shutdown or later.
 */
import { session } from "electron";
import { listenTo } from "../../../lang/listenTo.ts";
import type { Undo } from "../../../lang/undo.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { REFRESH_TOKEN_COOKIE_NAME } from "../../../palvixProtocol/workspaceSession.shared.ts";
import { watch } from "../../../store/store.shared.ts";
import { selectActivePersistPartitions } from "./activePartitions.ts";
import { PERSIST_PARTITION_PREFIX } from "./partitionDirectories.ts";

const logger = createLogger("app/partitionCookieFlush");

const COOKIE_FLUSH_DELAY_MS = 15_000;
/** A new refresh cookie makes the one on disk stale, so a crash before the flush could end the session. */
const AUTH_COOKIE_FLUSH_DELAY_MS = 250;

/** Writes changed cookies to disk, which Chromium does on its own only every 30 seconds. */
export function createPartitionCookieFlush() {
  const activePersistPartitions = new Set<string>();
  /** Each change stores a new token, by which a flush notices that it did not cover the latest change. */
  const dirtyPartitionVersions = new Map<string, object>();
  const cookieChangeListeners = new Map<string, Undo>();
  // One timer serves all partitions. The deadline is kept to compare it with later requests.
  let scheduled: { readonly timer: NodeJS.Timeout; readonly deadline: number } | undefined;
  let flushPromise: Promise<void> | undefined;
  let isListening = false;
  // Lets a flush see that a refresh cookie was written while it ran, and so follow up quickly.
  let authCookieWriteGeneration = 0;

  function listenForChanges(partition: string): void {
    if (cookieChangeListeners.has(partition)) return;
    const cookies = listenTo(session.fromPartition(partition).cookies);
    cookies.on("changed", (_event, { name }, _cause, isRemoved) => {
      // A removal leaves no new token to save, so it can wait for the ordinary delay.
      const isAuthWrite = name === REFRESH_TOKEN_COOKIE_NAME && !isRemoved;
      if (isAuthWrite) authCookieWriteGeneration += 1;
      markDirty(partition, isAuthWrite ? AUTH_COOKIE_FLUSH_DELAY_MS : COOKIE_FLUSH_DELAY_MS);
    });
    cookieChangeListeners.set(partition, cookies.stop);
  }

  function markDirty(partition: string, delayMs: number): void {
    dirtyPartitionVersions.set(partition, {});
    schedule(delayMs);
  }

  /** Only ever brings the flush forward, so that steady changes cannot postpone it. */
  function schedule(delayMs: number): void {
    // With a flush due in 1 second, a request for 15 seconds is ignored, while one for 250 ms
    // replaces the timer.
    const deadline = Date.now() + delayMs;
    if (!isListening || dirtyPartitionVersions.size === 0 || (scheduled && scheduled.deadline <= deadline))
      return;
    clearTimeout(scheduled?.timer);
    const timer = setTimeout(() => {
      // Cleared before the flush, or the expired deadline would block every later request.
      scheduled = undefined;
      void flushActivePersistPartitionCookies();
    }, delayMs);
    // A pending flush must not keep the process alive.
    timer.unref();
    scheduled = { timer, deadline };
  }

  async function flushPartition(partition: string): Promise<void> {
    // Read before the flush starts. If a change replaces the token meanwhile, the comparison below
    // fails and the partition stays dirty, as it does after an error.
    const version = dirtyPartitionVersions.get(partition);
    try {
      await session.fromPartition(partition).cookies.flushStore();
      if (dirtyPartitionVersions.get(partition) === version) dirtyPartitionVersions.delete(partition);
    } catch (error) {
      logger.warn("[partitionCookieFlush] Failed to flush cookies", { partition, error });
    }
  }

  async function flushPartitions(partitions: readonly string[]): Promise<void> {
    const generation = authCookieWriteGeneration;
    await Promise.all(partitions.map(flushPartition));
    // Always reached, because `flushPartition` catches its own errors. It must precede `schedule`,
    // and the `await` above yields even for an empty list, so the caller has stored the promise by
    // now.
    flushPromise = undefined;
    schedule(generation === authCookieWriteGeneration ? COOKIE_FLUSH_DELAY_MS : AUTH_COOKIE_FLUSH_DELAY_MS);
  }

  /** Flushes the partitions that have changed, or with `force` all of them. Works after a stop too. */
  async function flushActivePersistPartitionCookies({ force = false } = {}): Promise<void> {
    // The running flush may have started before the latest change and may cover only some
    // partitions, so a forced call needs a new one. Of several forced calls that wake together,
    // the first starts it and `??=` lets the others join. An unforced call can return, since the
    // finished flush has scheduled whatever is still dirty.
    if (flushPromise) {
      await flushPromise;
      if (!force) return;
    }
    flushPromise ??= flushPartitions(
      [...activePersistPartitions].filter((name) => force || dirtyPartitionVersions.has(name)),
    );
    await flushPromise;
  }

  function registerActivePersistPartition(partition: string): void {
    if (!partition.trim().startsWith(PERSIST_PARTITION_PREFIX)) return;
    activePersistPartitions.add(partition);
    // Before the start, names are only collected. Later, a new partition counts as dirty at once,
    // because its cookies may have changed before the listener was attached.
    if (!isListening) return;
    listenForChanges(partition);
    markDirty(partition, COOKIE_FLUSH_DELAY_MS);
  }

  // Drops unsaved changes without a last flush. A timer already set may still fire for other
  // partitions.
  function unregisterActivePersistPartition(partition: string): void {
    activePersistPartitions.delete(partition);
    dirtyPartitionVersions.delete(partition);
    cookieChangeListeners.get(partition)?.();
    cookieChangeListeners.delete(partition);
  }

  function startPersistPartitionCookieFlush(partitions: readonly string[]): void {
    // Runs before `isListening` is set, so a first start does not mark the initial partitions
    // dirty.
    partitions.forEach(registerActivePersistPartition);
    isListening = true;
    activePersistPartitions.forEach(listenForChanges);
  }

  function stopPersistPartitionCookieFlush(): void {
    isListening = false;
    clearTimeout(scheduled?.timer);
    scheduled = undefined;
    for (const stop of cookieChangeListeners.values()) stop();
    cookieChangeListeners.clear();
  }

  /** Keeps the set of flushed partitions in step with the workspaces in the store. */
  function watchPersistPartitionChanges(): Undo {
    return watch(selectActivePersistPartitions, (partitions, previous) => {
      // Without a previous value there is nothing to compare; the initial partitions come from the
      // start call. Afterwards only the differences are applied, so a partition that stays keeps
      // its listener and its dirty state.
      if (!previous) return;
      new Set(previous).difference(new Set(partitions)).forEach(unregisterActivePersistPartition);
      new Set(partitions).difference(new Set(previous)).forEach(registerActivePersistPartition);
    });
  }

  return {
    startPersistPartitionCookieFlush,
    stopPersistPartitionCookieFlush,
    flushActivePersistPartitionCookies,
    watchPersistPartitionChanges,
  };
}

/**
 * The instance that the application shares. Tests create their own, so no state leaks between
 * them.
 */
export const {
  startPersistPartitionCookieFlush,
  stopPersistPartitionCookieFlush,
  flushActivePersistPartitionCookies,
  watchPersistPartitionChanges,
} = createPartitionCookieFlush();
