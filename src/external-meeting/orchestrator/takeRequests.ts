import type { WebContents } from "electron";
import type { DesktopIpcResult } from "../../ipc/contracts.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { isWorkspaceIdentityCurrent, resolveCurrentWorkspaceTarget } from "../api/currentWorkspace.ts";
import type { DetectionAdmission } from "./detectionAdmission.ts";
import type { ManualStartOptions } from "./manualStart.ts";
import { externalMeetingActions } from "./meetingStateActions.ts";
import { GENERIC_MEETING } from "./notices/meetingNames.ts";
import type { TranscriptionProblems } from "./notices/transcriptionProblems.ts";
import { type MeetingTranscriptionTarget, PageMeetings, resolvePageWorkspace } from "./pageMeetings.ts";
import type { ResumeOffer } from "./resumeOffer.ts";
import type { StopReason } from "./take/stopReasons.ts";
import { Take } from "./take/take.ts";
import type { ExternalMeetingBridgeState } from "./take/takeIndicator.ts";
import type { Takes } from "./take/takes.ts";

const logger = createLogger("external-meeting");

type MeetingStartResult = DesktopIpcResult<"external-meeting/start">["result"];

interface TakeRequestsOptions {
  readonly takes: Takes;
  readonly admission: DetectionAdmission;
  readonly problems: TranscriptionProblems;
  readonly resumeOffer: ResumeOffer;
  /** True while the computer is asleep or locked. */
  readonly isAway: () => boolean;
  readonly stopTranscription: (reason: StopReason) => Promise<void>;
}

/** Starts and stops takes for the user, who asks in the toolbar, in a menu, on a card or in a workspace's page. */
export class TakeRequests {
  readonly #options: TakeRequestsOptions;
  readonly #pageMeetings = new PageMeetings();
  /** Set when the application quits. */
  #isClosed = false;

  constructor(options: TakeRequestsOptions) {
    this.#options = options;
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  close(): void {
    this.#isClosed = true;
  }

  /** Resolves once the take is streaming, or has ended. Does nothing if another one is running. */
  async manualStart({
    meeting,
    workspaceIdentity,
    startMode = "manual",
    revealWindow = true,
  }: ManualStartOptions = {}): Promise<void> {
    const { takes, admission, resumeOffer } = this.#options;
    const identity = workspaceIdentity ?? resolveCurrentWorkspaceTarget()?.identity;
    const waitingForDrain = takes.phase === "clearing";
    if (waitingForDrain && !(await takes.waitUntilCleared())) return;
    if (this.#isClosed || takes.phase !== "free") {
      logger.info("Skipping — transcription lifecycle transition already in progress");
      return;
    }
    if (!identity || !isWorkspaceIdentityCurrent(identity)) {
      if (waitingForDrain) externalMeetingActions.ended();
      this.#reportMissingManualStartWorkspace(identity !== undefined);
      return;
    }
    const offered = admission.takePendingCardFor(identity);
    admission.stopDetectors();
    resumeOffer.forget();
    await takes.startTranscriptionFlow(new Take(startMode, identity, meeting ?? offered), revealWindow);
  }

  /** Call with a page whose user has asked for it. */
  startForMeeting(page: WebContents, { meetingHash, title }: MeetingTranscriptionTarget): MeetingStartResult {
    const { takes, isAway } = this.#options;
    const { running } = takes;
    if (
      running?.take.takeMeeting?.meetingHash === meetingHash &&
      running.indicator.isSessionWorkspaceContents(page)
    ) {
      return "already-transcribing";
    }
    if (this.#isClosed || isAway()) return "unavailable";
    if (takes.phase === "running" || takes.hasQueuedStart) return "busy";
    const workspaceIdentity = resolvePageWorkspace(page);
    if (!workspaceIdentity) return "unavailable";
    this.manualStart({
      meeting: {
        ...GENERIC_MEETING,
        title: title || undefined,
        zorbelMeetingHash: meetingHash,
        isStartedOnMeetingPage: true,
      },
      workspaceIdentity,
      revealWindow: false,
    }).catch((error) => logger.error("Failed to start transcribing the meeting:", error));
    return "started";
  }

  /** Transcribes the meeting that the page shows, or else whatever the user is in. */
  async startFromToolbar(activePage: WebContents | null): Promise<void> {
    const declared = activePage && this.#pageMeetings.getDeclaredMeeting(activePage);
    if (!declared) return this.manualStart();
    if (this.startForMeeting(activePage, declared) !== "unavailable") return;
    void this.#options.problems.showTranscriptionProblem({
      kind: "failed-to-start",
      canRetry: false,
      error: this.#options.isAway()
        ? "Unlock your computer before starting transcription."
        : "The Zorbel workspace for this meeting is not available.",
    });
  }

  /** Lasts until the page navigates. Null takes the declaration back. */
  declarePageMeeting(page: WebContents, meeting: MeetingTranscriptionTarget | null): void {
    this.#pageMeetings.declarePageMeeting(page, meeting);
  }

  /** Returns false unless a take runs in the page's workspace. */
  stopFromWorkspace(page: WebContents): boolean {
    const { takes, stopTranscription } = this.#options;
    if (!takes.running?.indicator.isSessionWorkspaceContents(page)) return false;
    stopTranscription("workspace-stop-click").catch((error) =>
      logger.error("Failed to stop from the workspace page:", error),
    );
    return true;
  }

  getBridgeState(page: WebContents): ExternalMeetingBridgeState {
    return this.#options.takes.running?.indicator.getBridgeState(page) ?? null;
  }

  #reportMissingManualStartWorkspace(hadWorkspace: boolean): void {
    logger.info("No Zorbel workspace is available — cannot start");
    void this.#options.problems.showTranscriptionProblem({
      kind: "failed-to-start",
      error: hadWorkspace
        ? "The original Zorbel workspace or signed-in account is no longer available. Start a new transcription from the workspace you want to use."
        : "Open a Zorbel workspace and sign in to a stable account before starting transcription.",
    });
  }
}
