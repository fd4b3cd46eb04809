import { t } from "../../i18n/translate.shared.ts";
import type { IncomingCallState } from "../../ipc/contracts/callContracts.shared.ts";
import { callAt } from "../../lang/callAt.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { describeCaller } from "../../notifications/cards/callerTexts.ts";
import type {
  actOnNativeCard,
  NativeCardHandle,
  NativeCardOutcome,
} from "../../notifications/cards/nativeCards.ts";
import { observedRings } from "../../notifications/notifiers/observedRings.ts";
import type { showCallCard } from "./callNotification.ts";
import { type CallAnswer, CallShortcuts } from "./callShortcuts.ts";
import type { RingOwner } from "./ringOwners.ts";

const logger = createLogger("notifications/incoming-call");

const FIRST_RETRY_MS = 1000;
const MAX_RETRIES = 3;

type OwnerId = RingOwner["id"];

interface RingingCall {
  owner: RingOwner;
  ring: IncomingCallState;
  card?: NativeCardHandle | undefined;
  /** The user has closed or answered a card of this call, which another owner may have reported. */
  isDismissed: boolean;
  /** How often the card could not be shown since the user last answered one. */
  presentationFailures: number;
  retryTimer?: NodeJS.Timeout | undefined;
  expiryTimer?: NodeJS.Timeout | undefined;
}

interface NativeCardFunctions {
  readonly showCallCard: typeof showCallCard;
  readonly actOnNativeCard: typeof actOnNativeCard;
}

/**
 * Shows a card for each incoming call that the user does not see in its own page. Several owners may report the
 * same call: two tabs of a workspace, or its notifier and a page that has just loaded. It still gets one card.
 */
export class IncomingCallCards {
  readonly #nativeCards: NativeCardFunctions;
  /** In the order in which they began to ring. */
  readonly #calls = new Map<OwnerId, RingingCall>();
  /** By workspace. Outlives the ring, because a page may report it again. */
  readonly #dismissedRings = new Map<OwnerId, IncomingCallState>();
  readonly #shortcuts = new CallShortcuts((answer) => this.#answerNewestCard(answer));

  constructor(nativeCards: NativeCardFunctions) {
    this.#nativeCards = nativeCards;
  }

  /** Returns false if the call is no longer ringing, or older than the workspace's latest one. */
  setRing(owner: RingOwner, ring: IncomingCallState): boolean {
    const current = this.#calls.get(owner.id);
    const isSame = current !== undefined && isSameCall(current.ring, ring);
    if (hasExpired(ring)) {
      if (isSame) this.#endCall(current);
      return false;
    }
    if (!observedRings.observeRing(owner.serverReference, ring)) return false;
    if (isSame) this.#updateCall(current, owner, ring);
    else this.#startCall(owner, ring);
    this.sync();
    return true;
  }

  /** `callId` limits this to that call. */
  endRing({ id }: RingOwner, callId?: string): void {
    const call = this.#calls.get(id);
    if (!call || (callId !== undefined && call.ring.call_id !== callId)) return;
    this.#endCall(call);
    this.sync();
  }

  /** Call when the owner's page has another document, or is gone. */
  forgetOwner(owner: RingOwner): void {
    this.#dismissedRings.delete(getWorkspaceKey(owner));
    this.endRing(owner);
  }

  getRing(ownerId: OwnerId): IncomingCallState | undefined {
    const ring = this.#calls.get(ownerId)?.ring;
    return ring && !hasExpired(ring) ? ring : undefined;
  }

  /** Shows and closes cards according to what the user sees now. */
  sync(): void {
    try {
      for (const call of this.#calls.values()) {
        const reports = this.#findReportsOf(call);
        if (reports.some(({ owner }) => owner.isInView())) this.#closeCard(call);
        else if (!reports.some(({ card, isDismissed }) => card?.isOpen || isDismissed)) this.#showCard(call);
      }
    } catch (error) {
      logger.warn("Failed to synchronize incoming-call cards", error);
    }
  }

  clear(): void {
    this.#dismissedRings.clear();
    observedRings.clear();
    for (const call of this.#calls.values()) this.#endCall(call);
  }

  #startCall(owner: RingOwner, ring: IncomingCallState): void {
    const previous = this.#calls.get(owner.id);
    if (previous) this.#endCall(previous);
    const dismissed = this.#dismissedRings.get(getWorkspaceKey(owner));
    const isDismissed = dismissed !== undefined && !hasExpired(dismissed) && isSameCall(dismissed, ring);
    const call: RingingCall = { owner, ring, isDismissed, presentationFailures: 0 };
    this.#calls.set(owner.id, call);
    this.#armExpiry(call);
    if (isDismissed) owner.silence(ring);
  }

  #updateCall(call: RingingCall, owner: RingOwner, ring: IncomingCallState): void {
    const previous = call.ring;
    call.owner = owner;
    call.ring = ring;
    if (ring.expires_at !== previous.expires_at) this.#armExpiry(call);
    if (!isShownAlike(ring, previous)) this.#closeCard(call);
  }

  #armExpiry(call: RingingCall): void {
    clearTimeout(call.expiryTimer);
    call.expiryTimer = callAt(call.ring.expires_at, () => this.endRing(call.owner));
  }

  #endCall(call: RingingCall): void {
    clearTimeout(call.expiryTimer);
    if (this.#isRinging(call)) this.#calls.delete(call.owner.id);
    this.#closeCard(call);
  }

  #isRinging(call: RingingCall): boolean {
    return this.#calls.get(call.owner.id) === call;
  }

  /** Includes `call` itself. */
  #findReportsOf({ owner, ring }: RingingCall): RingingCall[] {
    const workspace = getWorkspaceKey(owner);
    return [...this.#calls.values()].filter(
      (other) => getWorkspaceKey(other.owner) === workspace && isSameCall(other.ring, ring),
    );
  }

  #showCard(call: RingingCall): void {
    if (call.retryTimer || call.presentationFailures > MAX_RETRIES || hasExpired(call.ring)) return;
    const { ring } = call;
    const isInvite = ring.kind === "invite";
    const primaryLabel = t(isInvite ? "nativeCard.call.join" : "nativeCard.call.accept");
    const secondaryLabel = t(isInvite ? "nativeCard.call.dismiss" : "nativeCard.call.decline");
    // Registered first, because the card mentions the shortcuts only if the OS accepts them.
    this.#shortcuts.register();
    try {
      const card = {
        ...describeCaller(ring),
        kind: "call",
        subtitle: describeKind(ring),
        shortcutHint: this.#shortcuts.describe(primaryLabel, secondaryLabel),
        primaryLabel,
        secondaryLabel,
        expiresAt: ring.expires_at,
        onAction: (outcome: NativeCardOutcome) => this.#handleOutcome(call, ring, outcome),
      } as const;
      call.card = this.#nativeCards.showCallCard(card, () => call.owner.bringForward());
    } finally {
      this.#syncShortcuts();
    }
  }

  #closeCard(call: RingingCall): void {
    clearTimeout(call.retryTimer);
    call.retryTimer = undefined;
    call.card?.close();
    call.card = undefined;
    this.#syncShortcuts();
  }

  #handleOutcome(call: RingingCall, shownRing: IncomingCallState, outcome: NativeCardOutcome): void {
    this.#syncShortcuts();
    const { owner, ring } = call;
    if (!this.#isRinging(call) || !isSameCall(ring, shownRing)) return;
    if (!owner.isCurrent(ring) || hasExpired(ring)) {
      this.endRing(owner);
      return;
    }
    call.card = undefined;
    if (outcome === "unavailable") {
      this.#retryLater(call);
      return;
    }
    call.presentationFailures = 0;
    const reports = this.#findReportsOf(call);
    // Before the answer, because the owner may end its ring at once, which shows the card of another report.
    for (const report of reports) {
      report.isDismissed = true;
      // The card may be a page's, and the tone the notifier's.
      if (report !== call) report.owner.silence(report.ring);
    }
    if (outcome === "secondary") {
      // Another report may still be on its way. Without a call id, the next call would be taken for this one.
      if (ring.call_id) this.#dismissedRings.set(getWorkspaceKey(owner), ring);
      owner.decline(ring);
    } else if (outcome === "dismiss" || !owner.accept(ring, () => this.#offerAgain(reports))) {
      this.#dismiss(call);
      return;
    }
    this.#endCall(call);
  }

  #offerAgain(reports: readonly RingingCall[]): void {
    for (const report of reports) report.isDismissed = false;
    this.sync();
  }

  #retryLater(call: RingingCall): void {
    call.presentationFailures += 1;
    if (call.presentationFailures > MAX_RETRIES) {
      // Without a card the user could not stop the tone.
      call.owner.silence(call.ring);
      return;
    }
    const delay = FIRST_RETRY_MS * 2 ** (call.presentationFailures - 1);
    call.retryTimer = setTimeout(() => {
      call.retryTimer = undefined;
      this.sync();
    }, delay).unref();
  }

  #dismiss(call: RingingCall): void {
    call.owner.silence(call.ring);
    this.#dismissedRings.set(getWorkspaceKey(call.owner), call.ring);
  }

  #findNewestOpenCard(): NativeCardHandle | undefined {
    return [...this.#calls.values()].findLast(({ card }) => card?.isOpen)?.card;
  }

  #answerNewestCard(answer: CallAnswer): void {
    const card = this.#findNewestOpenCard();
    if (card) this.#nativeCards.actOnNativeCard(card.id, answer);
  }

  /** The shortcuts belong to the other applications again as soon as no call card is open. */
  #syncShortcuts(): void {
    if (this.#findNewestOpenCard()) this.#shortcuts.register();
    else this.#shortcuts.release();
  }
}

function getWorkspaceKey({ id, serverReference }: RingOwner): OwnerId {
  return serverReference ?? id;
}

function hasExpired({ expires_at }: IncomingCallState): boolean {
  return expires_at <= Date.now();
}

function isSameCall(one: IncomingCallState, other: IncomingCallState): boolean {
  return one.meeting_hash === other.meeting_hash && one.call_id === other.call_id;
}

function isShownAlike(one: IncomingCallState, other: IncomingCallState): boolean {
  return (["caller_name", "kind", "call_kind", "expires_at"] as const).every(
    (key) => one[key] === other[key],
  );
}

function describeKind({ kind, call_kind }: IncomingCallState): string {
  if (kind === "invite") return t("nativeCard.call.invite");
  return t(call_kind === "video" ? "nativeCard.call.video" : "nativeCard.call.voice");
}
