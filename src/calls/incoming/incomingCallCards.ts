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

interface Report {
  readonly owner: RingOwner;
  readonly ring: IncomingCallState;
  readonly expiryTimer: NodeJS.Timeout;
}

interface RingingCall {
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
  /** In the order in which they began to ring. */
  readonly #calls = new Set<RingingCall>();
  /** Each owner's last report of a call that the user closed or declined. The call may be reported again. */
  readonly #dismissedReports = new Map<OwnerId, Report>();
  readonly #shortcuts = new CallShortcuts((answer) => this.#answerNewestCard(answer));

  constructor(nativeCards: NativeCardFunctions) {
    this.#nativeCards = nativeCards;
  }

  /** Returns false if the call is no longer ringing, or older than the workspace's latest one. */
  setRing(owner: RingOwner, ring: IncomingCallState): boolean {
    if (hasExpired(ring)) {
      const current = this.#findReport(owner.id);
      if (current && isSameCall(current, { owner, ring })) this.endRing(owner);
      return false;
    }
    if (!observedRings.observeRing(owner.serverReference, ring)) return false;
    this.#setReport({ owner, ring, expiryTimer: callAt(ring.expires_at, () => this.endRing(owner)) });
    this.sync();
    return true;
  }

  /** `callId` limits this to that call. */
  endRing({ id }: RingOwner, callId?: string): void {
    const call = this.#findCallOf(id);
    if (!call || (callId !== undefined && call.reports.get(id)?.ring.call_id !== callId)) return;
    this.#removeReport(call, id);
    this.sync();
  }

  /** Call when the owner's page has another document, or is gone. */
  forgetOwner(owner: RingOwner): void {
    this.#dismissedReports.delete(owner.id);
    this.endRing(owner);
  }

  getRing(ownerId: OwnerId): IncomingCallState | undefined {
    const ring = this.#findReport(ownerId)?.ring;
    return ring && !hasExpired(ring) ? ring : undefined;
  }

  /** Shows, redraws and closes cards according to what is reported and what the user sees now. */
  sync(): void {
    try {
      for (const call of this.#calls) {
        const [report] = call.reports.values();
        if (!report || [...call.reports.values()].some(({ owner }) => owner.isInView())) {
          this.#closeCard(call);
        } else if (!call.isDismissed) {
          if (call.shownReport && !isShownAlike(call.shownReport, report)) this.#closeCard(call);
          if (!call.card?.isOpen) this.#showCard(call, report);
          else call.shownReport = report;
        }
      }
    } catch (error) {
      logger.warn("Failed to synchronize incoming-call cards", error);
    }
  }

  clear(): void {
    this.#dismissedReports.clear();
    observedRings.clear();
    for (const call of this.#calls) {
      for (const ownerId of call.reports.keys()) this.#removeReport(call, ownerId);
    }
  }

  #findCallOf(ownerId: OwnerId): RingingCall | undefined {
    return [...this.#calls].find(({ reports }) => reports.has(ownerId));
  }

  #findReport(ownerId: OwnerId): Report | undefined {
    return this.#findCallOf(ownerId)?.reports.get(ownerId);
  }

  /** Replaces the owner's previous report. */
  #setReport(report: Report): void {
    const { owner, ring } = report;
    const previousCall = this.#findCallOf(owner.id);
    const call = this.#findOrCreateCall(report);
    if (previousCall !== call) {
      if (previousCall) this.#removeReport(previousCall, owner.id);
      if (call.isDismissed) owner.silence(ring);
    }
    clearTimeout(call.reports.get(owner.id)?.expiryTimer);
    call.reports.set(owner.id, report);
    this.#calls.add(call);
  }

  #findOrCreateCall(report: Report): RingingCall {
    const isReported = (reports: Iterable<Report>) => [...reports].some((other) => isSameCall(other, report));
    const known = [...this.#calls].find(({ reports }) => isReported(reports.values()));
    if (known) return known;
    const dismissed = this.#dismissedReports.values().filter(({ ring }) => !hasExpired(ring));
    return { reports: new Map(), isDismissed: isReported(dismissed), presentationFailures: 0 };
  }

  /** The call ends with its last report. */
  #removeReport(call: RingingCall, ownerId: OwnerId): void {
    clearTimeout(call.reports.get(ownerId)?.expiryTimer);
    call.reports.delete(ownerId);
    if (call.reports.size > 0) return;
    this.#calls.delete(call);
    this.#closeCard(call);
  }

  #showCard(call: RingingCall, report: Report): void {
    const { ring } = report;
    if (call.retryTimer || hasExpired(ring)) return;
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
        onAction: (outcome: NativeCardOutcome) => this.#handleOutcome(call, ring.expires_at, outcome),
      } as const;
      call.card = this.#nativeCards.showCallCard(card, () => call.shownReport?.owner.bringForward());
      call.shownReport = report;
    } finally {
      this.#syncShortcuts();
    }
  }

  #closeCard(call: RingingCall): void {
    clearTimeout(call.retryTimer);
    call.retryTimer = undefined;
    call.card?.close();
    call.card = undefined;
    call.shownReport = undefined;
    this.#syncShortcuts();
  }

  #handleOutcome(call: RingingCall, cardExpiresAt: number, outcome: NativeCardOutcome): void {
    this.#closeCard(call);
    for (const { owner, ring } of call.reports.values()) {
      const isOver = hasExpired(ring) || isCardExpiry(outcome, ring.expires_at) || !owner.isCurrent(ring);
      if (isOver) this.#removeReport(call, owner.id);
    }
    const [report, ...others] = call.reports.values();
    if (!report) return;
    if (isCardExpiry(outcome, cardExpiresAt)) {
      // Another owner has reported a later expiry.
      this.sync();
    } else if (outcome === "unavailable") {
      this.#retryLater(call);
    } else {
      call.presentationFailures = 0;
      // Before the answer, because the owner may end its ring at once, which synchronizes the cards.
      call.isDismissed = true;
      // The card may be a page's, and the tone the notifier's.
      for (const other of others) other.owner.silence(other.ring);
      this.#answer(call, report, outcome);
    }
  }

  #answer(call: RingingCall, { owner, ring }: Report, outcome: CallAnswer | "dismiss"): void {
    if (outcome === "secondary") {
      // Another report may still be on its way. Without a call id, the next call would be taken for this one.
      if (ring.call_id) this.#rememberDismissal(call);
      owner.decline(ring);
      this.#removeReport(call, owner.id);
      return;
    }
    const acceptance = outcome === "primary" && owner.accept(ring, () => this.#offerAgain(call));
    if (acceptance === "pending") return;
    if (acceptance) {
      this.#removeReport(call, owner.id);
      return;
    }
    this.#rememberDismissal(call);
    owner.silence(ring);
  }

  #rememberDismissal({ reports }: RingingCall): void {
    for (const [ownerId, report] of reports) this.#dismissedReports.set(ownerId, report);
  }

  #offerAgain(call: RingingCall): void {
    call.isDismissed = false;
    this.sync();
  }

  #retryLater(call: RingingCall): void {
    call.presentationFailures += 1;
    if (call.presentationFailures > MAX_RETRIES) {
      call.isDismissed = true;
      // Without a card the user could not stop the tone.
      for (const { owner, ring } of call.reports.values()) owner.silence(ring);
      return;
    }
    const delay = FIRST_RETRY_MS * 2 ** (call.presentationFailures - 1);
    call.retryTimer = setTimeout(() => {
      call.retryTimer = undefined;
      this.sync();
    }, delay).unref();
  }

  #findNewestOpenCard(): NativeCardHandle | undefined {
    return [...this.#calls].findLast(({ card }) => card?.isOpen)?.card;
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

function isSameCall(one: Pick<Report, "owner" | "ring">, other: Pick<Report, "owner" | "ring">): boolean {
  return (
    getWorkspaceKey(one.owner) === getWorkspaceKey(other.owner) &&
    one.ring.meeting_hash === other.ring.meeting_hash &&
    one.ring.call_id === other.ring.call_id
  );
}

/** The expiry counts only within one owner's reports, because each owner measures it a little differently. */
function isShownAlike(one: Report, other: Report): boolean {
  return (
    describeCaller(one.ring).title === describeCaller(other.ring).title &&
    describeKind(one.ring) === describeKind(other.ring) &&
    (one.owner.id !== other.owner.id || one.ring.expires_at === other.ring.expires_at)
  );
}

function describeKind({ kind, call_kind }: IncomingCallState): string {
  if (kind === "invite") return t("nativeCard.call.invite");
  return t(call_kind === "video" ? "nativeCard.call.video" : "nativeCard.call.voice");
}
