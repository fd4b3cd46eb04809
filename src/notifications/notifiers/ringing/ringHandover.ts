/*
 * Passes a workspace's ring to the incoming-call cards and carries the user's answer back to the
 * notifier's calls. A ring that arrives while the notifier owns the workspace is published
 * together with an owner object, and any other change takes the published ring back. The owner's
 * callbacks look up the calls at the moment of the click, so a card that outlives its notifier has
 * no effect. An accepted call opens only once it is reported as answered, and only if neither its
 * ring nor its notifier was replaced in the meantime.
 */
import { session } from "electron";
import type { IncomingCallState } from "../../../ipc/contracts/callContracts.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { closeDialogForCall } from "../../../rootWindow/overlay/openDialogMirror.ts";
import { revealRootWindowForUserActivation } from "../../../rootWindow/visibility.ts";
import { prepareNotifierIncomingCall } from "../../../workspaceContents/callIntents.ts";
import { showCallEndedCard } from "../../cards/callEndedCard.ts";
import { focusWorkspaceTarget } from "../../presentation/workspaceFocus.ts";
import { type NotifierRingOwner, setNotifierIncomingCall } from "../notifierRings.ts";
import type { NotifierTarget } from "../notifierTarget.ts";
import { observedRings } from "../observedRings.ts";
import { buildLiveCallUrl, type CallNotifier } from "./callNotifier.ts";

const logger = createLogger("notifications/notifier");

export interface RingHandoverOptions {
  /** Returns the calls of the target's notifier, unless it was stopped or replaced. */
  readonly findCalls: (target: NotifierTarget) => CallNotifier | undefined;
  /** Returns the workspace's present target, if `target` still describes it and no other notifier has begun. */
  readonly captureTarget: (target: NotifierTarget) => () => NotifierTarget | undefined;
  readonly isNotifierOwner: (serverId: string) => boolean;
}

/** Passes the rings of the workspaces without a page to the incoming-call cards, and handles the answers. */
export class RingHandover {
  readonly #options: RingHandoverOptions;
  /** The workspaces whose ring the cards have. */
  readonly #announced = new Set<string>();

  constructor(options: RingHandoverOptions) {
    this.#options = options;
  }

  handleRingChange(target: NotifierTarget, ring: IncomingCallState | undefined): void {
    // Ownership is checked at each change, so the ring of a workspace that a page serves is
    // withdrawn like one that has ended.
    if (ring && this.#options.isNotifierOwner(target.serverId)) {
      this.#announced.add(target.serverId);
      setNotifierIncomingCall(this.#ringOwner(target), ring);
    } else {
      this.withdraw(target);
    }
  }

  withdraw(target: NotifierTarget): void {
    // `delete` returns true only if the ring was handed over, so a second withdrawal, or one for a
    // workspace that never rang, sends nothing.
    if (this.#announced.delete(target.serverId)) setNotifierIncomingCall(this.#ringOwner(target), null);
  }

  #ringOwner(target: NotifierTarget): NotifierRingOwner {
    const { serverId: serverReference } = target;
    const findCalls = () => this.#options.findCalls(target);
    // A click on a card whose ring is no longer the observed one gets no calls, and so does
    // nothing.
    const findRingingCalls = (ring: IncomingCallState) =>
      observedRings.isObservedRing(serverReference, ring) ? findCalls() : undefined;
    return {
      serverReference,
      accept: (ring, onFailure) => {
        const calls = findRingingCalls(ring);
        // Only a ring of kind "call" has to wait for an outcome. Another kind opens at once,
        // provided that `clear` reports success.
        if (calls && ring.kind === "call") void this.#acceptCall(target, calls, ring, onFailure);
        else if (calls?.clear(ring)) openAcceptedCall(target, ring);
      },
      decline: (ring) => {
        const calls = findRingingCalls(ring);
        if (ring.kind === "call") void calls?.decline(ring);
        else calls?.clear(ring);
      },
      silence: (ring) => findCalls()?.silence(ring),
    };
  }

  async #acceptCall(
    target: NotifierTarget,
    calls: CallNotifier,
    ring: IncomingCallState,
    onFailure: () => void,
  ): Promise<void> {
    const { serverId } = target;
    // This and the revision are taken before the wait, to be compared with the state after it.
    const getPresentTarget = this.#options.captureTarget(target);
    const revision = observedRings.getObservedRingRevision(serverId);
    const outcome = await calls.accept(ring);
    // A superseded call may ring on in a page.
    if (outcome === "failed" || outcome === "superseded") onFailure();
    if (outcome === "ended") showCallEndedCard(ring);
    // Even an answered call is not opened if the workspace's observed ring changed during the
    // wait.
    if (outcome !== "answered" || observedRings.getObservedRingRevision(serverId) !== revision) return;
    const presentTarget = getPresentTarget();
    if (presentTarget) openAcceptedCall(presentTarget, ring);
  }
}

function openAcceptedCall(target: NotifierTarget, ring: IncomingCallState): void {
  const { serverId: serverReference, serverUrl, partition } = target;
  // A call that names no kind counts as "voice". For other rings this stays undefined, which also
  // skips the preparation below.
  const callKind = ring.kind === "call" ? (ring.call_kind ?? "voice") : undefined;
  const targetUrl = buildLiveCallUrl(serverUrl, ring.meeting_hash, callKind);
  if (callKind) {
    prepareNotifierIncomingCall({
      serverReference,
      session: session.fromPartition(partition),
      callKind,
      targetUrl,
    });
  }
  closeDialogForCall();
  // Not awaited, so the workspace is focused even if revealing the window fails.
  revealRootWindowForUserActivation().catch((error) =>
    logger.warn("Failed to reveal Zorbel for an accepted call", error),
  );
  focusWorkspaceTarget(serverReference, targetUrl);
}
