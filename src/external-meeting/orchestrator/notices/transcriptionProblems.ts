import { showPermissionRecoveryDialog } from "../../../calls/permissions/permissionRecoveryDialog.ts";
import { t } from "../../../i18n/translate.shared.ts";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { showNativeCard } from "../../../notifications/cards/nativeCards.ts";
import { getLiveRootWindow } from "../../../rootWindow/rootWindow.ts";
import type { WorkspaceIdentity } from "../../api/workspaceIdentity.ts";
import type { DetectedMeeting } from "../../detection/detectedMeeting.ts";
import type { HeldMeeting } from "../closing/heldMeeting.ts";
import type { ManualStart } from "../manualStart.ts";
import type { StartMode } from "../take/take.ts";
import { getPermissionSettingsUrl, getUserFacingTranscriptionFailureDetail } from "./failureDetails.ts";
import { FAILURE_CARD_LIFETIME_MS } from "./takeCards.ts";

const logger = createLogger("external-meeting");

/** For this long, a problem that the user has just seen is not shown again. */
const REPEAT_AFTER_MS = MS_PER_MINUTE;

export interface TranscriptionProblemReport {
  readonly error: string;
  readonly kind: "failed-to-start" | "interrupted";
  readonly canRetry?: boolean;
  /** The meeting that "Try again" transcribes. If undefined, the one that is detected at that time. */
  readonly retryMeeting?: DetectedMeeting | undefined;
  readonly retryStartMode?: StartMode;
  readonly retryWorkspaceIdentity?: WorkspaceIdentity | undefined;
  readonly permissionRecoveryAlreadyShown?: boolean;
}

/** The user's answer to a problem. */
interface Answer {
  /** The take that "Try again" has started. */
  readonly retry?: Promise<void>;
}

/** Tells the user why a take did not start or has stopped. Shows one card at a time. */
export class TranscriptionProblems {
  readonly #heldMeeting: HeldMeeting;
  readonly #manualStart: ManualStart;
  #activeFailureDialog: Promise<Answer> | undefined;
  /** This dialog can stay open for long, and must not hide the problems of later takes. */
  #isPermissionDialogOpen = false;
  #lastFailureDialogKey: string | undefined;
  #lastFailureDialogAt = 0;

  constructor(heldMeeting: HeldMeeting, manualStart: ManualStart) {
    this.#heldMeeting = heldMeeting;
    this.#manualStart = manualStart;
  }

  /** Resolves once the user has answered, and a new take is running if they chose to try again. */
  async showTranscriptionProblem(report: TranscriptionProblemReport): Promise<void> {
    const { kind, error, permissionRecoveryAlreadyShown = false } = report;
    if (this.#activeFailureDialog) {
      logger.info("Suppressing transcription problem — one is already open", { kind });
      return;
    }
    const detail = getUserFacingTranscriptionFailureDetail(error);
    const key = `${kind}:${detail}`;
    const settingsUrl = permissionRecoveryAlreadyShown ? undefined : getPermissionSettingsUrl(error);
    const isRepeated =
      key === this.#lastFailureDialogKey && Date.now() - this.#lastFailureDialogAt < REPEAT_AFTER_MS;
    if (isRepeated || (settingsUrl && this.#isPermissionDialogOpen)) {
      logger.info("Suppressing repeated transcription problem");
      await this.#heldMeeting.releaseHeldOwnMeeting("failure-card-suppressed");
      return;
    }

    this.#lastFailureDialogKey = key;
    this.#lastFailureDialogAt = Date.now();
    if (settingsUrl) {
      this.#isPermissionDialogOpen = true;
      await this.#showPermissionRecovery(kind, detail, settingsUrl).catch(logFailure);
      this.#isPermissionDialogOpen = false;
      this.#lastFailureDialogAt = Date.now();
      return;
    }
    const shown = this.#showCard(report, detail).catch((failure): Answer => {
      logFailure(failure);
      return {};
    });
    this.#activeFailureDialog = shown;
    const { retry } = await shown;
    if (this.#activeFailureDialog === shown) this.#activeFailureDialog = undefined;
    this.#lastFailureDialogAt = Date.now();
    await this.#settleHeldOwnMeetingAfterCard(retry);
  }

  /** Call when a take is streaming. An open card would say that it has stopped, and "Try again" would do nothing. */
  forgetProblem(): void {
    // A failure of the new take is shown at once, even if it is the same.
    this.#lastFailureDialogKey = undefined;
    this.#heldMeeting.dismissHeldMeetingFailureCard();
  }

  async #showPermissionRecovery(
    kind: TranscriptionProblemReport["kind"],
    detail: string,
    settingsUrl: string,
  ): Promise<void> {
    // The dialog cannot continue the meeting, and may stay open for long.
    void this.#heldMeeting.releaseHeldOwnMeeting("permission-recovery");
    await showPermissionRecoveryDialog({
      parent: getLiveRootWindow(),
      title: getTitle(kind),
      message: t(
        kind === "interrupted" ? "dialog.transcribeInterrupted.message" : "dialog.transcribeError.message",
      ),
      detail,
      settingsUrl,
    });
  }

  async #showCard(report: TranscriptionProblemReport, detail: string): Promise<Answer> {
    const { kind, canRetry = true } = report;
    const answered = Promise.withResolvers<Answer>();
    const card = showNativeCard({
      kind: "info",
      title: getTitle(kind),
      subtitle: detail,
      primaryLabel: t(canRetry ? "dialog.transcribeError.tryAgain" : "nativeCard.ok"),
      expiresAt: Date.now() + FAILURE_CARD_LIFETIME_MS,
      onAction: (outcome) => {
        this.#heldMeeting.heldMeetingFailureCard = undefined;
        answered.resolve(outcome === "primary" && canRetry ? { retry: this.#tryAgain(report) } : {});
      },
    });
    this.#heldMeeting.heldMeetingFailureCard = {
      dismiss() {
        card.close();
        answered.resolve({});
      },
    };
    return answered.promise;
  }

  #tryAgain({
    retryMeeting,
    retryStartMode = "manual",
    retryWorkspaceIdentity,
  }: TranscriptionProblemReport): Promise<void> {
    // A failure of the new take is shown at once, even if it is the same.
    this.#activeFailureDialog = undefined;
    this.#lastFailureDialogKey = undefined;
    return this.#manualStart({
      meeting: retryMeeting,
      startMode: retryMeeting ? retryStartMode : "manual",
      // Any other meeting is created anew, in the workspace that the user is in by now.
      workspaceIdentity: retryMeeting?.zorbelMeetingHash ? retryWorkspaceIdentity : undefined,
      revealWindow: false,
    });
  }

  /** Closes the held meeting, unless a new take continues it or a new problem offers to. */
  async #settleHeldOwnMeetingAfterCard(retry: Promise<void> | undefined): Promise<void> {
    if (!retry) return this.#heldMeeting.releaseHeldOwnMeeting("failure-card-closed");
    await retry.catch((error) => logger.error("Try again failed:", error));
    if (!this.#activeFailureDialog)
      await this.#heldMeeting.releaseHeldOwnMeeting("retry-did-not-reach-meeting");
  }
}

function logFailure(failure: unknown): void {
  logger.error("Failed to show transcription problem:", failure);
}

function getTitle(kind: TranscriptionProblemReport["kind"]): string {
  return t(kind === "interrupted" ? "dialog.transcribeInterrupted.title" : "dialog.transcribeError.title");
}
