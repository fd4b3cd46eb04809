/*
 * Polls the list of shareable sources and turns each answer into a state for the picker. An answer
 * is first merged with the cached sources of its kind, which restores left-out previews and keeps
 * unchanged objects identical. That identity then lets the state update detect that nothing is new
 * and return the old state. The caller owns the cache and the state, and ends the polling with the
 * returned function.
 */
import type { ScreenSource, ScreenSourceList } from "../../../ipc/contracts/rootWindowContracts.shared.ts";
import type { Undo } from "../../../lang/undo.shared.ts";
import { areJsonValuesEqual } from "../../../lang/values.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";

const logger = createLogger("ui/ScreenSharingDialog");

const SOURCE_POLL_INTERVAL_MS = 5000;

export interface ScreenSourceFeed extends Omit<ScreenSourceList, "sources"> {
  readonly sources: readonly ScreenSource[];
  readonly hasFetched: boolean;
  readonly sourceLoadFailed: boolean;
}

export const INITIAL_SOURCE_STATE: ScreenSourceFeed = {
  sources: [],
  hasFetched: false,
  hasScreenAccess: true,
  screenAvailability: "unavailable",
  supportsSystemAudio: false,
  sourceLoadFailed: false,
};

/**
 * Keeps the previews that a later listing leaves out. Returns the known objects where nothing has changed, so
 * that React does not draw them again.
 */
export function mergeScreenSources(
  known: readonly ScreenSource[],
  listed: readonly ScreenSource[],
): readonly ScreenSource[] {
  // The result follows the order of the new listing, and sources missing from it are dropped. The
  // first listing of a source is taken as it is.
  const merged = listed.map((source): ScreenSource => {
    const before = known.find(({ id }) => id === source.id);
    if (!before) return source;
    const appIconDataURL = source.appIconDataURL ?? before.appIconDataURL;
    const latest = {
      ...source,
      thumbnailDataURL: source.thumbnailDataURL || before.thumbnailDataURL,
      ...(appIconDataURL && { appIconDataURL }),
    };
    return areJsonValuesEqual(latest, before) ? before : latest;
  });
  // Compares by identity and position, so the same sources in another order count as a change.
  const isUnchanged =
    merged.length === known.length && merged.every((source, index) => source === known[index]);
  return isUnchanged ? known : merged;
}

interface Polling {
  readonly kind: ScreenSource["kind"];
  readonly list: (kind: ScreenSource["kind"]) => Promise<ScreenSourceList>;
  /** The sources listed so far. */
  readonly cache: Map<ScreenSource["kind"], readonly ScreenSource[]>;
  readonly update: (change: (state: ScreenSourceFeed) => ScreenSourceFeed) => void;
}

/** Lists the sources now and every few seconds, also after a failure, until the returned function is called. */
export function startScreenSourcePolling({ kind, list, cache, update }: Polling): Undo {
  let isStopped = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  // Clears what an earlier run has shown, so that the state counts as not fetched until the first
  // answer, even if the cache has sources of this kind.
  update((state) => ({ ...state, sources: [], hasFetched: false, sourceLoadFailed: false }));

  async function poll(): Promise<void> {
    try {
      const listed = await list(kind);
      // Kept even after the end, because the main process sends each preview only once.
      const sources = mergeScreenSources(cache.get(kind) ?? [], listed.sources);
      cache.set(kind, sources);
      if (isStopped) return;
      show({ ...listed, sources, hasFetched: true, sourceLoadFailed: false });
    } catch (error) {
      // The cache is left alone on failure, so the next successful listing still finds the earlier
      // previews.
      if (isStopped) return;
      logger.error("Error fetching screen sharing sources:", error);
      update((state) => ({ ...state, sources: [], hasFetched: true, sourceLoadFailed: true }));
    }
    // Set only once the answer has been handled, so the listings of one run do not overlap. A
    // listing that takes 2 s makes the next one start 7 s after it began.
    timer = setTimeout(poll, SOURCE_POLL_INTERVAL_MS);
  }

  // Sources are compared by identity, which relies on `mergeScreenSources` returning the known
  // array, and the other fields by value.
  function show(next: ScreenSourceFeed): void {
    update((state) => {
      const { sources, ...rest } = next;
      const { sources: shown, ...before } = state;
      return sources === shown && areJsonValuesEqual(rest, before) ? state : next;
    });
  }

  void poll();
  return () => {
    isStopped = true;
    clearTimeout(timer);
  };
}
