/*
 * Keeps at most one question card open for a take and turns its outcome into a stop or a snooze.
 * End detection calls it on its polls, so repeated requests are expected and dropped while a card
 * is open, the snooze lasts or the take is paused. The card is also closed when the take ends.
 */
import { t } from "../../../i18n/translate.shared.ts";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { isCardExpiry } from "../../../notifications/cards/cardExpiry.ts";
import { type NativeCardHandle, showNativeCard } from "../../../notifications/cards/nativeCards.ts";
import type { StopReason } from "./stopReasons.ts";
import type { Take } from "./take.ts";

const logger = createLogger("external-meeting");

const PROMPT_LIFETIME_MS = 2 * MS_PER_MINUTE;
const MANUAL_END_PROMPT_SNOOZE_MS = 15 * MS_PER_MINUTE;

const SUBTITLES = {
  idle: "nativeCard.stillTranscribing.subtitle",
  elapsed: "nativeCard.stillTranscribing.elapsedSubtitle",
  quiet: "nativeCard.stillTranscribing.quietSubtitle",
} as const;

interface PromptOptions {
  readonly take: Take;
  readonly stop: (reason: StopReason) => Promise<void>;
}

/** Asks whether a take should go on. Without an answer it is stopped. */
export class StillTranscribingPrompt {
  readonly #options: PromptOptions;
  #manualEndPromptCard: NativeCardHandle | undefined;
  /**
   * On the `performance.now()` clock, unlike the card's expiry, which is wall-clock time.
   */
  #manualEndPromptSnoozedUntil = 0;

  constructor(options: PromptOptions) {
    this.#options = options;
    options.take.ended.addEventListener(
      "abort",
      () => this.dismissManualEndPrompt(this.#manualEndPromptCard),
      { once: true },
    );
  }

  /** True while the question must not be asked: it is open, or the user has lately chosen to go on. */
  get isResting(): boolean {
    return this.#manualEndPromptCard !== undefined || performance.now() < this.#manualEndPromptSnoozedUntil;
  }

  /** Returns the card that this call has opened. */
  maybeShowManualEndPrompt(reason: keyof typeof SUBTITLES): NativeCardHandle | undefined {
    if (this.isResting || this.#options.take.pausedAt !== null) return undefined;
    const expiresAt = Date.now() + PROMPT_LIFETIME_MS;
    this.#manualEndPromptCard = showNativeCard({
      kind: "meeting",
      title: t("nativeCard.stillTranscribing.title"),
      subtitle: t(SUBTITLES[reason]),
      primaryLabel: t("nativeCard.stillTranscribing.keepGoing"),
      secondaryLabel: t("nativeCard.stillTranscribing.stop"),
      expiresAt,
      onAction: (outcome) => {
        // Cleared before the outcome is handled, because from here on only the snooze may hold
        // back the next question.
        this.#manualEndPromptCard = undefined;
        if (outcome === "secondary") this.#stop("idle-prompt-stop");
        else if (isCardExpiry(outcome, expiresAt)) this.#stop("idle-prompt-expired");
        else this.#manualEndPromptSnoozedUntil = performance.now() + MANUAL_END_PROMPT_SNOOZE_MS;
      },
    });
    return this.#manualEndPromptCard;
  }

  /** Takes the question back, unless it is asked on another card by now. */
  dismissManualEndPrompt(card: NativeCardHandle | undefined): void {
    // End detection passes the card it opened for an absence, so a card opened for another reason
    // stays. Dismissing sets no snooze, so the question may return at a later poll.
    if (!card || card !== this.#manualEndPromptCard) return;
    this.#manualEndPromptCard = undefined;
    card.close();
  }

  #stop(reason: StopReason): void {
    this.#options.stop(reason).catch((error) => logger.error("Failed to stop after the idle prompt:", error));
  }
}
