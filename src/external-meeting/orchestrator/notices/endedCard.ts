/*
 * Builds the card that follows a finished take. The title depends first on whether the service
 * closed the meeting and then on the reason of the stop. The primary button opens the transcript,
 * and the secondary one, where offered, starts another take through `manualStart`.
 */
import { t } from "../../../i18n/translate.shared.ts";
import { MS_PER_HOUR } from "../../../lang/time.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { revealRootWindowForUserActivation } from "../../../rootWindow/visibility.ts";
import type { ManualStart } from "../manualStart.ts";
import { openMeetingTab } from "../take/meetingTab.ts";
import { MAX_TAKE_MS, type StopReason } from "../take/stopReasons.ts";
import type { Take } from "../take/take.ts";
import { tryShowCard } from "./takeCards.ts";

const logger = createLogger("external-meeting");

const READY_CARD_LIFETIME_MS = 20_000;
/** The service closes a meeting in which nothing has been heard for this long. */
export const BACKEND_SILENCE_CLOSE_MINUTES = 10;

interface TakeEnd {
  readonly reason: StopReason;
  /** The service has closed the meeting, whatever the reason of the stop. */
  readonly meetingAlreadyEnded: boolean;
  /**
   * Read only if `meetingAlreadyEnded` is true.
   */
  readonly wasSilenceClose: boolean;
}

/** Tells the user that a take has ended by itself, and offers its transcript. */
export function showEndedCard(
  { workspace, takeMeeting, workspaceIdentity, meeting, label }: Take,
  end: TakeEnd,
  manualStart: ManualStart,
): void {
  // A take that never got a meeting has no transcript to open, so no card is shown.
  if (!workspace || !takeMeeting) return;
  // While the meeting is still open at the service, or if it is an existing one, the card has no
  // second button.
  const canStartAgain = end.meetingAlreadyEnded && !takeMeeting.isExistingMeeting;
  tryShowCard("Failed to show the transcript-ready card:", READY_CARD_LIFETIME_MS, {
    kind: "info",
    title: getEndedCardTitle(end),
    subtitle: label || t("nativeCard.transcriptReady.subtitleGeneric"),
    primaryLabel: t("nativeCard.transcriptReady.open"),
    secondaryLabel: canStartAgain ? t("nativeCard.transcriptReady.startAgain") : undefined,
    onAction(outcome) {
      if (outcome === "primary") {
        openMeetingTab({ ...workspace, meetingHash: takeMeeting.meetingHash }, { isLiveMeeting: false });
        revealRootWindowForUserActivation().catch(() => {});
      } else if (outcome === "secondary") {
        // Passes on the take's own workspace, since a manual start would otherwise use the one
        // that the user is in now.
        manualStart({ meeting, workspaceIdentity, revealWindow: false }).catch((error) =>
          logger.error("Failed to start transcription again:", error),
        );
      }
    },
  });
}

function getEndedCardTitle({ reason, meetingAlreadyEnded, wasSilenceClose }: TakeEnd): string {
  // A close by the service outranks the reason: even "duration-limit" then gets one of these two
  // titles.
  if (meetingAlreadyEnded) {
    return wasSilenceClose
      ? t("nativeCard.transcriptReady.titleEndedSilence", { count: BACKEND_SILENCE_CLOSE_MINUTES })
      : t("nativeCard.transcriptReady.titleEnded");
  }
  switch (reason) {
    case "duration-limit":
      // The limit is kept in milliseconds, and the title counts hours.
      return t("nativeCard.transcriptReady.titleDurationLimit", { count: MAX_TAKE_MS / MS_PER_HOUR });
    case "paused-too-long":
      return t("nativeCard.transcriptReady.titlePausedTooLong");
    case "idle-prompt-expired":
      return t("nativeCard.transcriptReady.titleNoAnswer");
    default:
      return t("nativeCard.transcriptReady.title");
  }
}
