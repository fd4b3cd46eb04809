/*
 * Joins detection, admission, takes, notices and system events, and passes each event to the
 * object that handles it. A detected meeting comes in through the admission and a user's request
 * through `requests`; both use the same `Takes`. Changes of setting, view and workspace go to
 * `#syncDetectorState`, which decides whether detectors run and whether the take must stop.
 * Detected meetings can start takes only after `start`. `prepareForShutdown` and `stop` both close
 * the requests, after which `start` has no effect.
 */
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { supportsScreenlessSystemAudioCapture } from "../../platform/meetingSupport.shared.ts";
import { revealRootWindowForUserActivation } from "../../rootWindow/visibility.ts";
import {
  onTranscriptionIndicatorCommand,
  type TranscriptionIndicatorCommand,
} from "../../state/live/transcriptionIndicator.ts";
import { currentViewAtom } from "../../state/settings/currentView.shared.ts";
import { isExternalMeetingDetectionEnabledAtom } from "../../state/settings/externalMeetingSettings.shared.ts";
import { desktopStore, watch } from "../../store/store.shared.ts";
import { resolveCurrentWorkspaceTarget } from "../api/currentWorkspace.ts";
import type { WorkspaceIdentity } from "../api/workspaceIdentity.ts";
import { AudioCaptureWindow } from "../capture/audioCaptureWindow.ts";
import { createMeetingDetection, type MeetingDetection } from "../detection/meetingDetection.ts";
import { normalizeExternalMeetingAppName } from "../meetingApps.shared.ts";
import { ANSWERED_SOURCE_RETAIN_MS, AnsweredSources } from "./answeredSources.ts";
import { HeldMeeting } from "./closing/heldMeeting.ts";
import { MeetingCloser } from "./closing/meetingCloser.ts";
import { DetectionAdmission } from "./detectionAdmission.ts";
import type { ManualStart } from "./manualStart.ts";
import { TranscriptionProblems } from "./notices/transcriptionProblems.ts";
import { ResumeOffer } from "./resumeOffer.ts";
import { SystemPresence } from "./systemPresence.ts";
import { openMeetingTab } from "./take/meetingTab.ts";
import type { RunningTake, TakeServices } from "./take/runningTake.ts";
import { isSystemInterruptionReason, type StopReason, type SystemInterruption } from "./take/stopReasons.ts";
import { Take } from "./take/take.ts";
import { Takes } from "./take/takes.ts";
import { TakeRequests } from "./takeRequests.ts";

const logger = createLogger("external-meeting");

/** After a start has failed, no meeting is offered for this long. */
const FAILURE_DETECTION_SUPPRESS_MS = 30_000;

interface OrchestratorOptions {
  /**
   * Replaces the window that captures the audio. The constructor builds an `AudioCaptureWindow`
   * without it.
   */
  readonly createCapture?: (
    ...options: ConstructorParameters<typeof AudioCaptureWindow>
  ) => TakeServices["captureWindow"];
  readonly detection?: MeetingDetection;
}

/** Transcribes meetings that are held in other applications. Joins the objects that each do a part of it. */
export class ExternalMeetingOrchestrator {
  readonly requests: TakeRequests;
  readonly #detection: MeetingDetection;
  readonly #takes: Takes;
  readonly #admission: DetectionAdmission;
  readonly #answeredSources: AnsweredSources;
  /**
   * Shared by `#takes` and `#heldMeeting`, so that one flush at quit covers both. It must stay
   * above `#heldMeeting`, because field initialisers run in order and the next one reads it.
   */
  readonly #closer = new MeetingCloser();
  readonly #heldMeeting = new HeldMeeting(this.#closer);
  readonly #resumeOffer: ResumeOffer;
  readonly #presence: SystemPresence;
  /**
   * True from `start` until `#close`. While it is false, `canStartTake` turns detected meetings
   * down.
   */
  #isStarted = false;
  #unwatch: Undo | undefined;

  constructor({
    createCapture = (options) => new AudioCaptureWindow(options),
    detection = createMeetingDetection(),
  }: OrchestratorOptions = {}) {
    this.#detection = detection;
    // Reads `this.requests` only when it is called. The objects below need a manual start before
    // `requests` exists, which is built last because it needs all of them.
    const manualStart: ManualStart = (options) => this.requests.manualStart(options);
    const stopTranscription = (reason: StopReason) => this.stopTranscription(reason);
    const problems = new TranscriptionProblems(this.#heldMeeting, manualStart);
    this.#answeredSources = new AnsweredSources(detection);
    this.#resumeOffer = new ResumeOffer(manualStart);
    this.#presence = new SystemPresence({
      onAway: (reason) => this.#suspendForSystem(reason),
      onBack: () => this.#resumeForSystem(),
      onUserActive: () => this.#admission.pollNow(),
    });
    this.#admission = new DetectionAdmission({
      detection,
      answeredSources: this.#answeredSources,
      // A detected meeting must not compete with another take: it needs a free phase and no start
      // waiting in the queue. The callback reads `#takes`, which is assigned further down, so it
      // must not run during construction.
      canStartTake: () =>
        this.#isStarted &&
        !this.#presence.isAway &&
        this.#takes.phase === "free" &&
        !this.#takes.hasQueuedStart,
      // A take that begins from a new meeting makes an earlier offer to resume pointless, so the
      // offer is dropped first.
      startAcceptedDetectedMeeting: (meeting, identity) => {
        this.#resumeOffer.forget();
        return this.#takes.startTranscriptionFlow(new Take("detected", identity, meeting));
      },
    });
    this.#takes = new Takes({
      detection,
      captureWindow: createCapture({
        // Without a running take there is no token to rotate: the optional chain then skips the
        // whole expression, including `catch`.
        onAuthExpired: () => {
          this.#takes.running?.tokens
            .refreshTranscriptionToken(true)
            .catch((error) => logger.error("Failed to rotate the expired transcription token:", error));
        },
      }),
      answeredSources: this.#answeredSources,
      closer: this.#closer,
      heldMeeting: this.#heldMeeting,
      problems,
      manualStart,
      onStartFailed: () => this.#admission.suppressFor(FAILURE_DETECTION_SUPPRESS_MS),
      onStopped: (take, reason) => {
        // A stop caused by the system leaves the detectors' records untouched. `#suspendForSystem`
        // has already remembered such a take as one to resume, so its meeting must not count as
        // dealt with.
        if (isSystemInterruptionReason(reason)) return;
        // The detector does not run during a take, so it has not seen the break that has ended this one.
        const hasRested = reason === "detector-mic-idle";
        detection.appDetector.retainSource(take?.detectedProcess, ANSWERED_SOURCE_RETAIN_MS, hasRested);
        detection.appDetector.retainActiveSourcesOnNextPoll(ANSWERED_SOURCE_RETAIN_MS);
        if (take?.startedAt) detection.calendarDetector.markTranscribed(take.startedAt);
      },
      onSettled: () => this.#admission.startDetector(),
    });
    this.requests = new TakeRequests({
      takes: this.#takes,
      admission: this.#admission,
      resumeOffer: this.#resumeOffer,
      problems,
      isAway: () => this.#presence.isAway,
      stopTranscription,
    });
  }

  /** Detects meetings, and follows the system's events and the dock's buttons. Further calls do nothing. */
  start(): void {
    // `#close` sets `#isStarted` back to false, so it is the check of `isClosed` that keeps a late
    // `start` from subscribing again.
    if (this.#isStarted || this.requests.isClosed) return;
    this.#isStarted = true;
    const sync = () => this.#syncDetectorState();
    this.#unwatch = combineUndos(
      this.#presence.start(),
      onTranscriptionIndicatorCommand((command) => this.#followCommand(command)),
      desktopStore.sub(isExternalMeetingDetectionEnabledAtom, sync),
      desktopStore.sub(currentViewAtom, sync),
      watch(() => this.#getWorkspaceKey(), sync),
    );
    logger.info("Orchestrator started — waiting for auth");
  }

  /**
   * Also takes away the card of an offered meeting, so that it cannot be accepted while the take
   * is being stopped. The pill, the system events, sign-out and quit all end a take through here.
   */
  stopTranscription(reason: StopReason): Promise<void> {
    this.#admission.dismissPendingNotification();
    return this.#takes.stopTranscription(reason);
  }

  /**
   * Ends the running take and the meeting that is kept live for "Try again", if they belong to one of these
   * accounts, or to any without a list. Call before a sign-out, while the service still accepts the tokens.
   */
  async closeMeetingsForAccounts(accountUserHashes?: readonly string[]): Promise<void> {
    const userHash = this.#takes.running?.take.workspaceIdentity.accountUserHash;
    // Without a list every account matches. With the list ["ada"], a take of "grace" goes on, and
    // a take of "ada" is stopped before the held meeting is looked at.
    if (userHash && (accountUserHashes?.includes(userHash) ?? true)) {
      await this.stopTranscription("workspace-identity-changed");
    }
    await this.#heldMeeting.closeHeldMeetingForAccounts(accountUserHashes);
  }

  /** Resolves once the running take has been sent, and all meetings are closed as far as that is possible. */
  async prepareForShutdown(): Promise<void> {
    // Comes first, so that no request or detector begins a new take while the present one is being
    // ended.
    this.#close();
    // The stop is requested before the wait for pending starts and awaited after it. Its failure
    // is only logged, so that the remaining meetings still get closed.
    const stopped = this.stopTranscription("app-quit");
    await this.#takes.waitForStarts();
    await stopped.catch((error) => logger.error("Failed to stop transcription at quit:", error));
    // Not awaited itself. The held meeting works with the same `#closer`, so the flush has to come
    // after this line.
    void this.#heldMeeting.releaseHeldOwnMeeting("app-quit");
    await this.#closer.flushPendingMeetingCloses();
  }

  /** Drops whatever `prepareForShutdown` had no time for. */
  stop(): void {
    this.#close();
    this.#takes.abandon();
    void this.#heldMeeting.releaseHeldOwnMeeting("orchestrator-stopped");
  }

  /**
   * May run twice, since `stop` can follow `prepareForShutdown`. Clearing `#unwatch` ensures that
   * the subscriptions are undone only once.
   */
  #close(): void {
    this.requests.close();
    this.#isStarted = false;
    this.#unwatch?.();
    this.#unwatch = undefined;
    this.#admission.dismissPendingNotification();
    this.#answeredSources.clearRemindLater();
    this.#admission.disposeDetectors();
  }

  /** Changes when `#syncDetectorState` may have something to do. */
  #getWorkspaceKey(): string {
    const current = resolveCurrentWorkspaceTarget(this.#pinnedWorkspace)?.identity;
    // As a string, the key compares by content: a new identity object with the same values gives
    // the same key.
    return JSON.stringify([current, this.#heldMeeting.isHeldOwnMeetingWorkspaceCurrent()]);
  }

  /** The workspace that the take, or the meeting on the card, belongs to. */
  get #pinnedWorkspace(): WorkspaceIdentity | undefined {
    // The running take comes before the offered meeting. The result is undefined if there is
    // neither.
    return this.#takes.running?.take.workspaceIdentity ?? this.#admission.offeredWorkspace;
  }

  #syncDetectorState(): void {
    this.#heldMeeting.releaseHeldOwnMeetingOfRemovedWorkspace();
    const pinned = this.#pinnedWorkspace;
    const current = resolveCurrentWorkspaceTarget(pinned)?.identity;
    this.#admission.syncCalendarWorkspaceContext(current);
    // Something was pinned, but its workspace no longer resolves. With nothing pinned, a missing
    // workspace stops nothing. If only a card was pinned, the same call takes the card away. The
    // last condition avoids a second request while a stop is under way.
    if (pinned && !current && !this.#takes.isStoppingTranscription) {
      logger.info("Active workspace identity changed; stopping transcription immediately");
      this.stopTranscription("workspace-identity-changed").catch((error) =>
        logger.error("Failed to stop after workspace identity change:", error),
      );
    }
    // If detection is enabled but not wanted at the moment, the detectors are only stopped; if the
    // setting is off, they are disposed of.
    if (this.#admission.shouldRunDetector()) this.#admission.startDetector();
    else if (desktopStore.get(isExternalMeetingDetectionEnabledAtom)) this.#admission.stopDetectors();
    else this.#admission.disposeDetectors();
  }

  /**
   * Without a running take, `pause` and `resume` do nothing. Nobody waits for these commands, so
   * their failures end in the log.
   */
  #followCommand(command: TranscriptionIndicatorCommand): void {
    const logFailure = (error: unknown) => logger.error(`Failed to ${command} from the capture pill:`, error);
    const { running } = this.#takes;
    if (command === "stop") this.stopTranscription("pill-stop-click").catch(logFailure);
    else if (command === "pause") running?.pause.pauseTranscription().catch(logFailure);
    else if (command === "resume") running?.pause.resumeTranscription().catch(logFailure);
    else openCurrentMeeting(running);
  }

  /**
   * Handles both a suspend and a lock. A suspend always ends the take; a lock ends it only where
   * the platform cannot record system audio without a screen. Otherwise a take with a detected
   * process keeps recording, and one without is examined by `#holdUnlessInMeeting`.
   */
  #suspendForSystem(reason: SystemInterruption): void {
    if (reason === "system-suspend") this.#admission.disposeDetectors();
    else this.#admission.stopDetectors();
    this.#admission.dismissPendingNotification();
    const { running, isStoppingTranscription } = this.#takes;
    if (!running || isStoppingTranscription) return;
    const canRecordWhileLocked = supportsScreenlessSystemAudioCapture(
      process.platform,
      process.getSystemVersion(),
    );
    if (reason === "system-suspend" || !canRecordWhileLocked) {
      // Remembered before the stop begins, so that `#resumeForSystem` has a take to offer.
      this.#resumeOffer.rememberResumeCandidate(running.take, reason);
      this.stopTranscription(reason).catch((error) =>
        logger.error(`Failed to stop transcription at ${reason}:`, error),
      );
    } else if (!running.take.detectedProcess) {
      void this.#holdUnlessInMeeting(running);
    }
  }

  /** Pauses a take while the screen is locked, unless a meeting application shows that the meeting goes on. */
  async #holdUnlessInMeeting({ take, pause }: RunningTake): Promise<void> {
    const { meeting } = await this.#detection.detectExternalMeetingStatus();
    // Detection takes time, and the user may have unlocked the screen meanwhile. A hold set now
    // would come after `#resumeForSystem` had run, and the take would stay paused.
    if (!this.#presence.isAway || take.ended.aborted) return;
    // Both a missing meeting and an application name that is not recognised lead to the hold.
    if (normalizeExternalMeetingAppName(meeting?.platform) === undefined) pause.holdTakeForLock();
  }

  /**
   * Reverses each outcome of `#suspendForSystem`: a held take goes on, detection starts again, and
   * a take that was stopped is offered for resuming.
   */
  #resumeForSystem(): void {
    void this.#takes.running?.pause.resumeTakeHeldForLock();
    this.#admission.startDetector();
    this.#resumeOffer.offerResume();
  }
}

function openCurrentMeeting(running: RunningTake | undefined): void {
  // The empty object lets a missing take be destructured. The window is then revealed without
  // opening a tab.
  const { workspace, takeMeeting, isMeetingLiveForThisTake } = running?.take ?? {};
  if (workspace && takeMeeting) {
    openMeetingTab(
      { ...workspace, meetingHash: takeMeeting.meetingHash },
      { isLiveMeeting: isMeetingLiveForThisTake === true },
    );
  }
  revealRootWindowForUserActivation().catch((error) =>
    logger.warn("Failed to reveal Zorbel for the transcript:", error),
  );
}
