import type { Rectangle } from "electron";
import { isRecent } from "../../../lang/time.shared.ts";
import type { MountView } from "../mount.ts";
import type { WorkspaceViewEntry } from "../registry.ts";

/** State needed to recreate a destroyed view. Requests made for the view in the meantime update it. */
export interface UnexpectedDestroyRecovery {
  /** The destroyed view. Its `lastSeenUrl` is loaded again. */
  readonly entry: WorkspaceViewEntry;
  /** Passed in by `mount.ts`, which imports the recovery code and so cannot be imported by it. */
  readonly mount: MountView;
  /** If true, recovery waits for the user to reload. Otherwise it runs from `setImmediate`. */
  isBlocked: boolean;
  bounds: Rectangle;
  shouldActivate: boolean;
}

const UNEXPECTED_DESTROY_WINDOW_MS = 30_000;

/** Keyed by view key. */
export const unexpectedRecoveries = new Map<string, UnexpectedDestroyRecovery>();

/** Timestamps of recent unexpected destroys, keyed by view key. */
export const unexpectedDestroyAttempts = new Map<string, number[]>();

/** Returns the number of recent unexpected destroys of this view, including this one. */
export function recordUnexpectedDestroy(key: string): number {
  const earlier = unexpectedDestroyAttempts.get(key) ?? [];
  const attempts = [...earlier.filter((time) => isRecent(time, UNEXPECTED_DESTROY_WINDOW_MS)), Date.now()];
  unexpectedDestroyAttempts.set(key, attempts);
  return attempts.length;
}

export function clearUnexpectedRecoveryState(key: string): void {
  unexpectedRecoveries.delete(key);
  unexpectedDestroyAttempts.delete(key);
}

/** Of the views awaiting recovery, only the most recently requested one is activated when recreated. */
export function noteWantedRecovery(wantedKey: string | null): void {
  for (const [key, recovery] of unexpectedRecoveries) recovery.shouldActivate = key === wantedKey;
}
