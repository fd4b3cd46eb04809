import type { IncomingCallState } from "../../ipc/contracts/callContracts.shared.ts";

type RingIdentity = Pick<IncomingCallState, "meeting_hash" | "call_id" | "call_epoch" | "call_order">;

interface ObservedRing extends RingIdentity {
  readonly revision: number;
}

/**
 * The latest ring of each workspace, from its page or its notifier. Keeps a late message from bringing back a
 * ring that a newer one has replaced.
 */
export class ObservedRings {
  readonly #byServerReference = new Map<string, ObservedRing>();
  #lastRevision = 0;

  /** Records `ring`. Returns false if it is older than the workspace's latest ring. */
  observeRing(serverReference: string | undefined, ring: IncomingCallState): boolean {
    if (!serverReference) return true;
    const observed = this.#byServerReference.get(serverReference);
    if (observed && isStaleObservation(ring, observed)) return false;
    const { meeting_hash, call_id, call_epoch, call_order } = ring;
    const identity = { meeting_hash, call_id, call_epoch, call_order };
    if (!observed || !isSameRing(ring, observed)) {
      this.#lastRevision += 1;
      this.#byServerReference.set(serverReference, { ...identity, revision: this.#lastRevision });
    } else if (call_id && (!observed.call_id || (call_epoch && call_order))) {
      this.#byServerReference.set(serverReference, { ...identity, revision: observed.revision });
    }
    return true;
  }

  /** True if `ring` is still the workspace's latest ring. */
  isObservedRing(serverReference: string, ring: IncomingCallState): boolean {
    const observed = this.#byServerReference.get(serverReference);
    return observed !== undefined && isSameRing(ring, observed);
  }

  /** Changes whenever another call rings in the workspace. 0 if none has. */
  getObservedRingRevision(serverReference: string): number {
    return this.#byServerReference.get(serverReference)?.revision ?? 0;
  }

  clear(): void {
    this.#byServerReference.clear();
  }
}

/** A ring may lack its call id, and is then compared by its meeting only. */
function isSameRing(ring: RingIdentity, observed: RingIdentity): boolean {
  if (ring.meeting_hash !== observed.meeting_hash) return false;
  return !ring.call_id || !observed.call_id || ring.call_id === observed.call_id;
}

function isStaleObservation(ring: RingIdentity, observed: RingIdentity): boolean {
  if (!ring.call_id || !observed.call_id) return false;
  const isSameCall = ring.call_id === observed.call_id;
  if (isSameCall && ring.meeting_hash !== observed.meeting_hash) return true;
  if (!ring.call_epoch || ring.call_epoch !== observed.call_epoch) return false;
  if (!ring.call_order || !observed.call_order) return false;
  return isSameCall ? ring.call_order !== observed.call_order : ring.call_order <= observed.call_order;
}

export const observedRings = new ObservedRings();
