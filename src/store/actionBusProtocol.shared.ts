import { isRecord } from "../lang/values.shared.ts";

/** Invoked by a page to get its projection of the state. */
export const ACTION_BUS_INITIAL_STATE_CHANNEL = "action-bus/get-initial-state";

/** Carries one action per message, in both directions. */
export const ACTION_BUS_FORWARD_CHANNEL = "action-bus/action-forwarded";

/**
 * Marker sent on the action channel just before the initial state reply. Actions received before it are
 * already included in that state; actions received after it are not.
 */
export const INITIAL_STATE_BOUNDARY = {
  initialStateBoundary: "action-bus/initial-state-boundary",
} as const;

export function isInitialStateBoundary(message: unknown): boolean {
  return isRecord(message) && message.initialStateBoundary === INITIAL_STATE_BOUNDARY.initialStateBoundary;
}
