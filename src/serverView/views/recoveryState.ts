import type { Rectangle } from "electron";
import type { ViewIdentity } from "../../servers/viewKey.shared.ts";
import type { MountView } from "./mount.ts";

/** What it takes to build a lost view again. Until then, what is asked of the view is noted here. */
export interface UnexpectedDestroyRecovery extends ViewIdentity {
  readonly serverUrl: string;
  readonly partition: string;
  /** Passed in by `mount.ts`, which imports the recovery code and so cannot be imported by it. */
  readonly mount: MountView;
  /** Waits for the person to ask for it; otherwise only for the next tick. */
  isBlocked: boolean;
  bounds: Rectangle;
  shouldActivate: boolean;
  url: string;
}

const UNEXPECTED_DESTROY_WINDOW_MS = 30_000;

/** By view key. */
export const unexpectedRecoveries = new Map<string, UnexpectedDestroyRecovery>();

/** By view key, when it was lost lately. */
export const unexpectedDestroyAttempts = new Map<string, number[]>();

/** Returns how often the view was lost lately, this time included. */
export function recordUnexpectedDestroy(key: string): number {
  const now = Date.now();
  const earlier = unexpectedDestroyAttempts.get(key) ?? [];
  const attempts = [...earlier.filter((time) => now - time <= UNEXPECTED_DESTROY_WINDOW_MS), now];
  unexpectedDestroyAttempts.set(key, attempts);
  return attempts.length;
}

export function clearUnexpectedRecoveryState(key: string): void {
  unexpectedRecoveries.delete(key);
  unexpectedDestroyAttempts.delete(key);
}

/** Of the lost views, only the one that was wanted last comes back shown. */
export function noteWantedRecovery(wantedKey: string | null): void {
  for (const [key, recovery] of unexpectedRecoveries) recovery.shouldActivate = key === wantedKey;
}
