import type { TranscriptionIndicatorState } from "../../../state/live/transcriptionIndicator.ts";
import { isWorkspaceIdentityCurrent } from "../../api/currentWorkspace.ts";
import type { WorkspaceIdentity } from "../../api/workspaceIdentity.ts";
import type { ActiveInputProcess, DetectedMeeting } from "../../detection/detectedMeeting.ts";
import type { MeetingCloseContext } from "../closing/meetingCloser.ts";
import { getMeetingLabel } from "../notices/meetingNames.ts";

/** A "detected" take was offered on a card. */
export type StartMode = "manual" | "detected";

export type TakeStatus = TranscriptionIndicatorState["status"];

export interface TakeWorkspace {
  readonly serverId: string;
  /** The origin of the workspace's pages. */
  readonly origin: string;
  readonly apiOrigin: string;
}

/** The meeting on the service that a take transcribes into. */
export interface TakeMeeting {
  readonly meetingHash: string;
  /** Null for a meeting that existed before the take. */
  readonly meetingId: number | null;
  readonly isExistingMeeting: boolean;
  /** True if the take created or started the meeting, or continues one that an interrupted take had started. */
  readonly startedByThisTake: boolean;
}

const SUPERSEDED = "The transcription was superseded";

/** One run of transcribing a meeting. Its fields are filled in while it starts. */
export class Take {
  readonly startMode: StartMode;
  readonly workspaceIdentity: WorkspaceIdentity;
  /** The meeting that the user is in. Undefined if it is not known. */
  meeting: DetectedMeeting | undefined;
  workspace: TakeWorkspace | undefined;
  takeMeeting: TakeMeeting | undefined;
  accessToken = "";
  micLabel: string | null = null;
  indicatorStatus: TakeStatus = "starting";
  /** When streaming began, in epoch milliseconds, like all times here. */
  startedAt: number | null = null;
  pausedAt: number | null = null;
  pausedTotalMs = 0;
  /** True while the last audio is being sent, after the take has ended. */
  isDraining = false;
  readonly #ending = new AbortController();
  readonly #whenEnded = Promise.withResolvers<never>();

  constructor(startMode: StartMode, workspaceIdentity: WorkspaceIdentity, meeting?: DetectedMeeting) {
    this.startMode = startMode;
    this.workspaceIdentity = workspaceIdentity;
    this.meeting = meeting;
    this.#whenEnded.promise.catch(() => {});
  }

  /** Aborts as soon as the take is being stopped. Only the token refresh may act after that, for the last audio. */
  get ended(): AbortSignal {
    return this.#ending.signal;
  }

  end(): void {
    this.#ending.abort();
    this.#whenEnded.reject(new Error(SUPERSEDED));
  }

  /** False once the take has ended, or its workspace is gone or belongs to another account. */
  isCurrent(): boolean {
    return !this.ended.aborted && isWorkspaceIdentityCurrent(this.workspaceIdentity);
  }

  /** Call after every wait of a start. The error is never shown. */
  throwUnlessCurrent(): void {
    if (!this.isCurrent()) throw new Error(SUPERSEDED);
  }

  /** Waits for `work`, but only while the take is current. A quit must not wait for a permission prompt. */
  async whileCurrent<Result>(work: Promise<Result>): Promise<Result> {
    const result = await Promise.race([work, this.#whenEnded.promise]);
    this.throwUnlessCurrent();
    return result;
  }

  /** "" for a browser and for a meeting without a name. */
  get label(): string {
    return this.meeting ? getMeetingLabel(this.meeting) : "";
  }

  /** When the take would have begun without its pauses. */
  get effectiveStartedAt(): number | null {
    return this.startedAt === null ? null : this.startedAt + this.pausedTotalMs;
  }

  /** The application whose release of the microphone ends the take. Without one, the user is asked. */
  get detectedProcess(): ActiveInputProcess | undefined {
    return this.startMode === "detected" ? this.meeting?.processIdentity : undefined;
  }

  /** False if the take has joined a meeting that others started. */
  get isMeetingLiveForThisTake(): boolean {
    return !this.takeMeeting?.isExistingMeeting || this.takeMeeting.startedByThisTake;
  }

  /** Undefined until the take has its meeting. */
  get closeContext(): MeetingCloseContext | undefined {
    if (!this.takeMeeting || !this.workspace) return undefined;
    const { meetingHash, isExistingMeeting, startedByThisTake } = this.takeMeeting;
    return {
      accessToken: this.accessToken,
      meetingHash,
      workspaceOrigin: this.workspace.apiOrigin,
      workspaceIdentity: this.workspaceIdentity,
      isExistingMeeting,
      startedByThisTake,
    };
  }
}
