/*
 * Holds on to a take that an interruption of the system has stopped, and later asks on a card
 * whether to go on. rememberResumeCandidate has to run before offerResume, which uses up the
 * candidate. The primary button then starts a new take through the manual start, with the old
 * take's workspace and start mode. forget drops the candidate and closes the card, so that an old
 * offer does not linger beside a new take.
 */
import { t } from "../../i18n/translate.shared.ts";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { type NativeCardHandle, showNativeCard } from "../../notifications/cards/nativeCards.ts";
import type { DetectedMeeting } from "../detection/detectedMeeting.ts";
import type { ManualStart } from "./manualStart.ts";
import { getMeetingLabel } from "./notices/meetingNames.ts";
import type { SystemInterruption } from "./take/stopReasons.ts";
import type { Take } from "./take/take.ts";

const logger = createLogger("external-meeting");

const RESUME_PROMPT_LIFETIME_MS = 2 * MS_PER_MINUTE;

/** Offers to go on with a take that the computer's sleep or lock has stopped. */
export class ResumeOffer {
  readonly #manualStart: ManualStart;
  #resumeCandidate: { readonly take: Take; readonly reason: SystemInterruption } | undefined;
  #card: NativeCardHandle | undefined;

  constructor(manualStart: ManualStart) {
    this.#manualStart = manualStart;
  }

  rememberResumeCandidate(take: Take, reason: SystemInterruption): void {
    // A later interruption replaces an earlier one, so only the latest take is offered.
    this.#resumeCandidate = { take, reason };
  }

  /** Call when the user starts another take. */
  forget(): void {
    this.#resumeCandidate = undefined;
    this.#card?.close();
  }

  /** Call once the user is back. Asks only once. */
  offerResume(): void {
    const candidate = this.#resumeCandidate;
    // Cleared before the checks, so a second call finds nothing even if this one shows no card.
    this.#resumeCandidate = undefined;
    if (!candidate) return;
    const { workspaceIdentity, startMode } = candidate.take;
    const meeting = getMeetingToResume(candidate.take);
    // Without a meeting there is nothing to hand to the new take, so no card appears.
    if (!meeting) return;
    // Empty for a meeting without a title whose process is "manual", for example. The card then
    // gets the generic title.
    const appName = getMeetingLabel(meeting);
    try {
      this.#card = showNativeCard({
        kind: "meeting",
        title: appName ? t("nativeCard.resume.title", { appName }) : t("nativeCard.resume.titleGeneric"),
        subtitle: getResumeCardSubtitle(candidate.reason),
        primaryLabel: t("nativeCard.resume.resume"),
        secondaryLabel: t("nativeCard.resume.notNow"),
        expiresAt: Date.now() + RESUME_PROMPT_LIFETIME_MS,
        // Runs after offerResume has returned, outside its try block, so a failed start needs a
        // catch of its own.
        onAction: (outcome) => {
          if (outcome !== "primary") return;
          this.#manualStart({ meeting, workspaceIdentity, startMode, revealWindow: false }).catch((error) =>
            logger.error("Failed to resume transcription:", error),
          );
        },
      });
    } catch (error) {
      logger.error("Failed to offer the interrupted transcription back:", error);
    }
  }
}

/** The take has closed a meeting that it had started, so the new take needs a meeting of its own. */
function getMeetingToResume({ meeting, takeMeeting }: Take): DetectedMeeting | undefined {
  // A meeting that the take did not start itself is passed on unchanged, including its hash, so
  // the new take can continue in it.
  if (!meeting || !takeMeeting?.startedByThisTake) return meeting;
  return { ...meeting, zorbelMeetingHash: undefined, isStartedOnMeetingPage: undefined };
}

/**
 * A lock has one text on every platform, while any other reason is worded differently on Windows.
 */
function getResumeCardSubtitle(reason: SystemInterruption): string {
  if (reason === "system-lock") return t("nativeCard.resume.subtitleLocked");
  return t(process.platform === "win32" ? "nativeCard.resume.subtitleWindows" : "nativeCard.resume.subtitle");
}
