import { isRecord } from "../lang/values.shared.ts";

/** A page asks for its view of the state. */
export const ACTION_BUS_INITIAL_STATE_CHANNEL = "action-bus/get-initial-state";

/** Actions, one a message, in both directions. */
export const ACTION_BUS_FORWARD_CHANNEL = "action-bus/action-forwarded";

/**
 * Sent among the actions, just before the reply that carries the initial state: what a page got before this
 * mark is part of that state, what comes after it is not.
 */
export const INITIAL_STATE_BOUNDARY = {
  initialStateBoundary: "action-bus/initial-state-boundary",
} as const;

export function isInitialStateBoundary(message: unknown): boolean {
  return isRecord(message) && message.initialStateBoundary === INITIAL_STATE_BOUNDARY.initialStateBoundary;
}
