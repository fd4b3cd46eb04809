/*
 * Wires up the objects that accompany one take. They share the same `Take`, whose `ended` signal
 * tells them to stop, and reach the outside only through the services handed to them. The
 * transcript feeds the indicator, and the audio watch gets the indicator and is itself passed on
 * to the pause and end detection, which fixes the order of construction.
 */
import type { AudioCaptureWindow } from "../../capture/audioCaptureWindow.ts";
import type { MeetingDetection } from "../../detection/meetingDetection.ts";
import type { AnsweredSources } from "../answeredSources.ts";
import type { HeldMeeting } from "../closing/heldMeeting.ts";
import type { MeetingCloser } from "../closing/meetingCloser.ts";
import type { ManualStart } from "../manualStart.ts";
import type { TranscriptionProblems } from "../notices/transcriptionProblems.ts";
import { AudioWatch } from "./audioWatch.ts";
import { EndDetection } from "./endDetection.ts";
import { LiveTranscript } from "./liveTranscript.ts";
import type { StopReason } from "./stopReasons.ts";
import type { Take } from "./take.ts";
import { TakeIndicator } from "./takeIndicator.ts";
import { TakePause } from "./takePause.ts";
import { TokenRefresh } from "./tokenRefresh.ts";

/** Services that all takes share. */
export interface TakeServices {
  readonly captureWindow: Pick<
    AudioCaptureWindow,
    "prepare" | "start" | "stop" | "setPaused" | "reauthenticate"
  >;
  readonly detection: MeetingDetection;
  readonly answeredSources: AnsweredSources;
  readonly closer: MeetingCloser;
  readonly heldMeeting: HeldMeeting;
  readonly problems: TranscriptionProblems;
  /** Starts another take, for the button of a card. */
  readonly manualStart: ManualStart;
  /**
   * Takes a reason but no take, so a caller must make sure that its own take is still running
   * before it calls this.
   */
  readonly stopTranscription: (reason: StopReason) => Promise<void>;
}

/** A take with the objects that follow it. They all stop when it ends. */
export interface RunningTake {
  readonly take: Take;
  readonly indicator: TakeIndicator;
  readonly audio: AudioWatch;
  readonly pause: TakePause;
  readonly tokens: TokenRefresh;
  readonly endDetection: EndDetection;
}

/**
 * Call it once per take: end detection creates a prompt that registers a listener on `take.ended`
 * straight away. Its polling begins later, with the streaming.
 */
export function createRunningTake(
  take: Take,
  { captureWindow, detection, stopTranscription: stop }: TakeServices,
): RunningTake {
  // Not part of the result; only the indicator reaches it, through the callback below.
  const transcript = new LiveTranscript(take);
  const indicator = new TakeIndicator(take, () => transcript.fetchRecentTranscript());
  const audio = new AudioWatch(take, indicator);
  return {
    take,
    indicator,
    audio,
    pause: new TakePause({ take, indicator, audio, captureWindow, stop }),
    tokens: new TokenRefresh({ take, captureWindow, stop }),
    endDetection: new EndDetection({ take, audio, detection, stop }),
  };
}
