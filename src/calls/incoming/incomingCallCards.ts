import { isDeepStrictEqual } from "node:util";
import { t } from "../../i18n/translate.shared.ts";
import type { IncomingCallState } from "../../ipc/contracts/callContracts.shared.ts";
import { callAt } from "../../lang/callAt.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { describeCaller } from "../../notifications/cards/callerTexts.ts";
import { isCardExpiry } from "../../notifications/cards/cardExpiry.ts";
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

/** What one owner says about a call. */
interface Report {
  readonly owner: RingOwner;
  readonly ring: IncomingCallState;
  readonly expiryTimer: NodeJS.Timeout;
}

interface RingingCall {
  readonly key: string;
  /** Never empty. The card shows the first report, and the first report's owner gets the answer. */
  readonly reports: Map<OwnerId, Report>;
  card?: NativeCardHandle | undefined;
  /** The report that the card shows. */
  shownReport?: Report | undefined;
  /** True if the call gets no card: the user has closed or answered one, or none could be shown. */
  isDismissed: boolean;
  /** How often the card could not be shown since the user last answered one. */
  presentationFailures: number;
  retryTimer?: NodeJS.Timeout | undefined;
}

interface NativeCardFunctions {
  readonly showCallCard: typeof showCallCard;
  readonly actOnNativeCard: typeof actOnNativeCard;
}

/**
 * Shows a card for each incoming call that the user does not see in its own page. Several owners may report the
 * same call: two tabs of a workspace, or its notifier and a page that has just loaded. It still gets one card,
 * which stays open while one owner takes over from another.
 */
export class IncomingCallCards {
  readonly #nativeCards: NativeCardFunctions;
  /** By `getCallKey`, in the order in which they began to ring. */
  readonly #ringingCalls = new Map<string, RingingCall>();
  /** The call that the user closed or declined last, for each owner that reported it and may do so again. */
  readonly #dismissedRings = new Map<
    OwnerId,
    { readonly callKey: string; readonly ring: IncomingCallState }
  >();
  readonly #shortcuts = new CallShortcuts((answer) => this.#answerNewestCard(answer));

  constructor(nativeCards: NativeCardFunctions) {
    this.#nativeCards = nativeCards;
  }

  /** Returns false if the call is no longer ringing, or older than the workspace's latest one. */
  setRing(owner: RingOwner, ring: IncomingCallState): boolean {
    const callKey = getCallKey(owner, ring);
    if (hasExpired(ring)) {
      if (this.#findCallOf(owner.id)?.key === callKey) this.clearForOwner(owner);
      return false;
    }
    if (!observedRings.observeRing(owner.serverReference, ring)) return false;
    const expiryTimer = callAt(ring.expires_at, () => this.clearForOwner(owner));
    this.#setReport(callKey, { owner, ring, expiryTimer });
    this.syncCards();
    return true;
  }

  /** `callId` limits this to that call. */
  clearForOwner({ id }: RingOwner, callId?: string): void {
    if (callId !== undefined && this.#findReport(id)?.ring.call_id !== callId) return;
    this.#removeReport(id);
    this.syncCards();
  }

  /** Call when the owner's page has another document, or is gone. */
  forgetOwner(owner: RingOwner): void {
    this.#dismissedRings.delete(owner.id);
    this.clearForOwner(owner);
  }

  getRing(ownerId: OwnerId): IncomingCallState | undefined {
    const ring = this.#findReport(ownerId)?.ring;
    return ring && !hasExpired(ring) ? ring : undefined;
  }

  /** Shows, redraws and closes cards according to what is reported and what the user sees now. */
  syncCards(): void {
    try {
      for (const call of this.#ringingCalls.values()) this.#syncCard(call);
    } catch (error) {
      logger.warn("Failed to synchronize incoming-call cards", error);
    }
  }

  clear(): void {
    this.#dismissedRings.clear();
    observedRings.clear();
    for (const { reports } of this.#ringingCalls.values()) {
      for (const ownerId of reports.keys()) this.#removeReport(ownerId);
    }
  }

  #findCallOf(ownerId: OwnerId): RingingCall | undefined {
    return this.#ringingCalls.values().find(({ reports }) => reports.has(ownerId));
  }

  #findReport(ownerId: OwnerId): Report | undefined {
    return this.#findCallOf(ownerId)?.reports.get(ownerId);
  }

  /** Replaces the owner's previous report, which may be of another call. */
  #setReport(callKey: string, report: Report): void {
    const { owner, ring } = report;
    const call = this.#ringingCalls.get(callKey) ?? this.#addCall(callKey);
    const previous = call.reports.get(owner.id);
    if (previous) {
      clearTimeout(previous.expiryTimer);
    } else {
      this.#removeReport(owner.id);
      if (call.isDismissed) owner.silence(ring);
    }
    call.reports.set(owner.id, report);
  }

  #addCall(key: string): RingingCall {
    const isDismissed = this.#dismissedRings
      .values()
      .some(({ callKey, ring }) => callKey === key && !hasExpired(ring));
    const call: RingingCall = { key, reports: new Map(), isDismissed, presentationFailures: 0 };
    this.#ringingCalls.set(key, call);
    return call;
  }

  /** The call ends with its last report. */
  #removeReport(ownerId: OwnerId): void {
    const call = this.#findCallOf(ownerId);
    if (!call) return;
    clearTimeout(call.reports.get(ownerId)?.expiryTimer);
    call.reports.delete(ownerId);
    if (call.reports.size > 0) return;
    this.#ringingCalls.delete(call.key);
    this.#closeCard(call);
  }

  #syncCard(call: RingingCall): void {
    const [report] = call.reports.values();
    if (!report || call.reports.values().some(({ owner }) => owner.isCallVisibleInPage())) {
      this.#closeCard(call);
      return;
    }
    if (call.isDismissed) return;
    if (call.shownReport && !isShownAlike(call.shownReport, report)) this.#closeCard(call);
    if (call.card?.isOpen) call.shownReport = report;
    else this.#showCard(call, report);
  }

  #showCard(call: RingingCall, report: Report): void {
    const { ring } = report;
    if (call.retryTimer || hasExpired(ring)) return;
    const texts = describeCall(ring);
    // Registered first, because the card mentions the shortcuts only if the OS accepts them.
    this.#shortcuts.registerCallShortcuts();
    try {
      const card = {
        ...texts,
        kind: "call",
        shortcutHint: this.#shortcuts.getShortcutHint(texts.primaryLabel, texts.secondaryLabel),
        expiresAt: ring.expires_at,
        onAction: (outcome: NativeCardOutcome) => this.#handleCardAction(call, ring.expires_at, outcome),
      } as const;
      call.card = this.#nativeCards.showCallCard(card, () => call.shownReport?.owner.bringForward());
      call.shownReport = report;
    } finally {
      this.#syncCallShortcuts();
    }
  }

  #closeCard(call: RingingCall): void {
    clearTimeout(call.retryTimer);
    call.retryTimer = undefined;
    call.card?.close();
    call.card = undefined;
    call.shownReport = undefined;
    this.#syncCallShortcuts();
  }

  #handleCardAction(call: RingingCall, cardExpiresAt: number, outcome: NativeCardOutcome): void {
    this.#closeCard(call);
    for (const { owner, ring } of call.reports.values()) {
      const isOver = hasExpired(ring) || isCardExpiry(outcome, ring.expires_at) || !owner.isCurrent(ring);
      if (isOver) this.#removeReport(owner.id);
    }
    const [report] = call.reports.values();
    if (!report) return;
    if (isCardExpiry(outcome, cardExpiresAt)) {
      // Another owner has reported a later expiry.
      this.syncCards();
    } else if (outcome === "unavailable") {
      this.#retryLater(call);
    } else {
      call.presentationFailures = 0;
      // Before the answer, because the owner may end its ring at once, which synchronizes the cards.
      this.#dismiss(call);
      this.#answer(call, report, outcome);
    }
  }

  #answer(call: RingingCall, { owner, ring }: Report, outcome: CallAnswer | "dismiss"): void {
    switch (outcome) {
      case "primary":
        if (owner.accept(ring, () => this.#offerAgain(call))) this.#removeReport(owner.id);
        break;
      case "secondary":
        // Another report may still be on its way. Without a call id, the next call would be taken for this one.
        if (ring.call_id) this.#rememberDismissal(call);
        owner.decline(ring);
        this.#removeReport(owner.id);
        break;
      case "dismiss":
        this.#rememberDismissal(call);
        break;
    }
  }

  /** Silences every owner: the card may have been a page's, and the tone the notifier's. */
  #dismiss(call: RingingCall): void {
    call.isDismissed = true;
    for (const { owner, ring } of call.reports.values()) owner.silence(ring);
  }

  #rememberDismissal({ key: callKey, reports }: RingingCall): void {
    for (const [ownerId, { ring }] of reports) this.#dismissedRings.set(ownerId, { callKey, ring });
  }

  #offerAgain(call: RingingCall): void {
    call.isDismissed = false;
    this.syncCards();
  }

  #retryLater(call: RingingCall): void {
    call.presentationFailures += 1;
    if (call.presentationFailures > MAX_RETRIES) {
      // Without a card the user could not stop the tone.
      this.#dismiss(call);
      return;
    }
    const delay = FIRST_RETRY_MS * 2 ** (call.presentationFailures - 1);
    call.retryTimer = setTimeout(() => {
      call.retryTimer = undefined;
      this.syncCards();
    }, delay).unref();
  }

  #getShortcutCard(): NativeCardHandle | undefined {
    return [...this.#ringingCalls.values()].findLast(({ card }) => card?.isOpen)?.card;
  }

  #answerNewestCard(answer: CallAnswer): void {
    const card = this.#getShortcutCard();
    if (card) this.#nativeCards.actOnNativeCard(card.id, answer);
  }

  /** The shortcuts belong to the other applications again as soon as no call card is open. */
  #syncCallShortcuts(): void {
    if (this.#getShortcutCard()) this.#shortcuts.registerCallShortcuts();
    else this.#shortcuts.unregisterCallShortcuts();
  }
}

/** All reports of a call have the same key. */
function getCallKey(
  { id, serverReference }: RingOwner,
  { meeting_hash, call_id }: IncomingCallState,
): string {
  return JSON.stringify([serverReference ?? id, meeting_hash, call_id]);
}

function hasExpired({ expires_at }: IncomingCallState): boolean {
  return expires_at <= Date.now();
}

/** The expiry counts only within one owner's reports, because each owner measures it a little differently. */
function isShownAlike(one: Report, other: Report): boolean {
  return (
    isDeepStrictEqual(describeCall(one.ring), describeCall(other.ring)) &&
    (one.owner.id !== other.owner.id || one.ring.expires_at === other.ring.expires_at)
  );
}

function describeCall(ring: IncomingCallState) {
  const isInvite = ring.kind === "invite";
  const callKind = ring.call_kind === "video" ? "nativeCard.call.video" : "nativeCard.call.voice";
  return {
    ...describeCaller(ring),
    subtitle: t(isInvite ? "nativeCard.call.invite" : callKind),
    primaryLabel: t(isInvite ? "nativeCard.call.join" : "nativeCard.call.accept"),
    secondaryLabel: t(isInvite ? "nativeCard.call.dismiss" : "nativeCard.call.decline"),
  };
}
