import type { WebContents } from "electron";
import type { DesktopIpcResult } from "../../../ipc/contracts.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import {
  setTranscriptionIndicatorState,
  setTranscriptProvider,
  type TranscriptProvider,
} from "../../../state/live/transcriptionIndicator.ts";
import { getAllWebContents } from "../../../workspaceContents/workspaceContents.ts";
import { isExactWorkspaceContents } from "../../api/workspacePage.ts";
import type { Take, TakeStatus } from "./take.ts";

const logger = createLogger("external-meeting");

/** A take as its workspace's pages know it. */
export type ExternalMeetingBridgeState = DesktopIpcResult<"external-meeting/get-state">;

/** Shows a take in the dock and reports it to the pages of its workspace. */
export class TakeIndicator {
  readonly #take: Take;
  readonly #readTranscript: TranscriptProvider;
  /** The last state sent to the workspace's pages. Null before the first. */
  #lastBridgeState: ExternalMeetingBridgeState = null;

  constructor(take: Take, readTranscript: TranscriptProvider) {
    this.#take = take;
    this.#readTranscript = readTranscript;
  }

  /** Without a status, publishes what else has changed. */
  publishIndicator(status: TakeStatus = this.#take.indicatorStatus): void {
    const take = this.#take;
    take.indicatorStatus = status;
    const { label, startedAt, pausedAt, pausedTotalMs } = take;
    setTranscriptProvider(this.#readTranscript);
    setTranscriptionIndicatorState({ status, label, startedAt, pausedAt, pausedTotalMs });
    this.#publishBridgeState({
      status,
      meetingHash: take.takeMeeting?.meetingHash ?? null,
      startedAt: take.effectiveStartedAt,
      pausedAt,
      label,
      micLabel: take.micLabel,
    });
  }

  clear(): void {
    setTranscriptProvider(undefined);
    setTranscriptionIndicatorState(null);
    this.#publishBridgeState(null);
  }

  getBridgeState(page: WebContents): ExternalMeetingBridgeState {
    return this.isSessionWorkspaceContents(page) ? this.#lastBridgeState : null;
  }

  /** True for each tab of the take's workspace that has not navigated to another origin. */
  isSessionWorkspaceContents(page: WebContents): boolean {
    const { workspace, workspaceIdentity } = this.#take;
    return (
      workspace !== undefined && isExactWorkspaceContents(page, workspaceIdentity.partition, workspace.origin)
    );
  }

  #publishBridgeState(state: ExternalMeetingBridgeState): void {
    if (!this.#take.workspace || JSON.stringify(state) === JSON.stringify(this.#lastBridgeState)) return;
    this.#lastBridgeState = state;
    for (const page of getAllWebContents()) {
      if (!this.isSessionWorkspaceContents(page)) continue;
      try {
        page.send("external-meeting/state", state);
      } catch (error) {
        logger.warn("Failed to push transcription state to a workspace", error);
      }
    }
  }
}
