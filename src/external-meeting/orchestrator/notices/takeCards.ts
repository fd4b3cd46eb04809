/*
 * Puts up the cards that accompany a take without deciding its fate, and hands each to
 * showNativeCard. Plain notices go through showNotice and tryShowCard, which turn a thrown error
 * into a log entry so that the caller carries on. The card for a failed resume bypasses both: it
 * returns its handle and lets an error reach the caller, and its button leads back to the caller's
 * tryAgain.
 */
import { t } from "../../../i18n/translate.shared.ts";
import { getErrorMessage } from "../../../lang/errors.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import {
  type NativeCardHandle,
  type NativeCardSpec,
  showNativeCard,
} from "../../../notifications/cards/nativeCards.ts";
import type { MicrophoneFallback } from "../../capture/audioCapture.shared.ts";
import { getUserFacingTranscriptionFailureDetail } from "./failureDetails.ts";

/* Cards about a take that continues. */

const logger = createLogger("external-meeting");

/**
 * The failure card in transcriptionProblems.ts uses this lifetime too, so a change here affects
 * both.
 */
export const FAILURE_CARD_LIFETIME_MS = 45_000;

/** Shows a card for a while. If that fails, logs `failure`, since the take can do without the card. */
export function tryShowCard(
  failure: string,
  lifetimeMs: number,
  spec: Omit<NativeCardSpec, "expiresAt">,
): void {
  try {
    // The expiry counts from this call, so callers pass a duration: 45_000 lets the card expire 45
    // seconds from now.
    showNativeCard({ ...spec, expiresAt: Date.now() + lifetimeMs });
  } catch (error) {
    logger.error(failure, error);
  }
}

function showNotice(failure: string, title: string, subtitle: string): void {
  tryShowCard(failure, FAILURE_CARD_LIFETIME_MS, {
    kind: "info",
    title,
    subtitle,
    primaryLabel: t("nativeCard.ok"),
    // The notice asks nothing, so no outcome has a consequence.
    onAction() {},
  });
}

/** `usedLabel` names the microphone that the take records from. */
export function showMicrophoneFallbackCard(fallback: MicrophoneFallback, usedLabel: string | null): void {
  // Both labels fall back with `||`, so an empty label gets the generic wording just as a missing
  // one does.
  showNotice(
    "Failed to show the microphone fallback card:",
    t("nativeCard.microphoneFallback.title"),
    t(`nativeCard.microphoneFallback.${fallback.reason}`, {
      chosenLabel: fallback.chosenLabel || t("nativeCard.microphoneFallback.chosenGeneric"),
      usedName: usedLabel || t("nativeCard.microphoneFallback.usedGeneric"),
    }),
  );
}

export function showSystemAudioSilentCard(): void {
  showNotice(
    "Failed to show the silent system-audio card:",
    t("nativeCard.systemAudioSilent.title"),
    t(
      process.platform === "win32"
        ? "nativeCard.systemAudioSilent.subtitleWindows"
        : "nativeCard.systemAudioSilent.subtitle",
    ),
  );
}

export function showPauseDrainFailedCard(): void {
  showNotice(
    "Failed to show the pause-drain card:",
    t("nativeCard.pauseDrainFailed.title"),
    t("nativeCard.pauseDrainFailed.subtitle"),
  );
}

export function showResumeFailedCard(error: unknown, tryAgain: () => void): NativeCardHandle {
  return showNativeCard({
    kind: "info",
    title: t("dialog.transcribeResumeFailed.title"),
    subtitle: getUserFacingTranscriptionFailureDetail(getErrorMessage(error)),
    primaryLabel: t("dialog.transcribeResumeFailed.tryAgain"),
    expiresAt: Date.now() + FAILURE_CARD_LIFETIME_MS,
    // Every outcome other than the primary button leaves things as they are.
    onAction(outcome) {
      if (outcome === "primary") tryAgain();
    },
  });
}
