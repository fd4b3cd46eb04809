import type { IncomingCallState } from "../../ipc/contracts/callContracts.shared.ts";
import { createListeners } from "../../lang/listeners.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";

/*
 * How the ring of a workspace without a page reaches the incoming-call cards, which are in a higher layer: a
 * notifier announces it here, and the cards subscribe.
 */

const logger = createLogger("notifications/notifier");

/** Lets a card answer, decline or silence a workspace's ring. */
export interface NotifierRingOwner {
  readonly serverReference: string;
  /** Calls `onFailure` if the call was not answered, and may ring on. */
  accept(ring: IncomingCallState, onFailure: () => void): void;
  decline(ring: IncomingCallState): void;
  /** Stops the ring tone, and leaves the call ringing. */
  silence(ring: IncomingCallState): void;
}

const rings = createListeners<[owner: NotifierRingOwner, ring: IncomingCallState | null]>((error) =>
  logger.error("Failed to pass on an incoming call", error),
);

/** Announces the ring of the owner's workspace, which replaces its previous one. Null ends it. */
export const setNotifierIncomingCall = rings.notify;

export const subscribeToNotifierRings = rings.add;
