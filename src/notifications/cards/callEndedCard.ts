/*
 * Shows a short-lived info card built from the ring's caller details, logging any error thrown on
 * the way.
 */
import { t } from "../../i18n/translate.shared.ts";
import type { IncomingCallState } from "../../ipc/contracts/callContracts.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { describeCaller } from "./callerTexts.ts";
import { showNativeCard } from "./nativeCards.ts";

const logger = createLogger("notifications/incoming-call");

const CALL_ENDED_CARD_MS = 8000;

/** Tells the user that a call they accepted had already ended. */
export function showCallEndedCard(ring: IncomingCallState): void {
  // Also covers describing the caller and translating the texts, so an error there costs only the
  // card.
  try {
    showNativeCard({
      ...describeCaller(ring),
      kind: "info",
      subtitle: t("nativeCard.call.ended"),
      primaryLabel: t("nativeCard.ok"),
      expiresAt: Date.now() + CALL_ENDED_CARD_MS,
      // Does nothing, since an ended call leaves nothing to answer.
      onAction() {},
    });
  } catch (error) {
    logger.warn("Failed to show the call-ended card", error);
  }
}
