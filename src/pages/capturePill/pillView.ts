/*
 * Derives what the pill shows from a captured state, without touching the page or reading the
 * clock. The state's purpose decides whether the row describes a share or a clip, while the
 * collapsed pill prefers the clip's dot and time whenever there is a clip. Times depend on the
 * `now` that the caller passes, so the caller has to ask again as time goes on, and isTimerRunning
 * tells it whether that is worthwhile.
 */
import { screenSharing } from "../../i18n/en/screenSharing.shared.ts";
import { formatClockDuration } from "../../lang/clockDuration.shared.ts";
import { MS_PER_MINUTE, MS_PER_SECOND } from "../../lang/time.shared.ts";
import type { CapturePillState, ClipCommand } from "../../screenSharing/pill/capturePillState.shared.ts";

const texts = screenSharing.overlay;

interface Dot {
  readonly tone: "live" | "sharing" | "paused" | "pending";
  readonly isPulsing?: boolean;
}

interface Timer {
  readonly text: string;
  /** The clip is about to reach its longest duration. */
  readonly isEnding?: boolean;
}

interface PillRow {
  readonly dot: Dot;
  readonly label: string;
  readonly stop: {
    readonly text: string;
    readonly title: string;
    readonly isBusy: boolean;
    readonly isDisabled: boolean;
  };
  /** Pauses or resumes a clip. */
  readonly middle?: { readonly command: ClipCommand; readonly text: string; readonly isDisabled: boolean };
}

type Clip = NonNullable<CapturePillState["clip"]>;

/**
 * Fills the first placeholder, whatever its name. The replacement is a function because a string
 * would have patterns such as "$&" expanded, and a source name may contain them.
 */
const fill = (text: string, value: string | number) => text.replace(/\{\{\w+\}\}/, () => String(value));

const formatTime = (milliseconds: number) =>
  formatClockDuration(milliseconds / MS_PER_SECOND, { padMinutes: true });

/**
 * A clip that is still being saved counts as captured after sharing has ended, which keeps its
 * progress visible.
 */
export const isCapturing = ({ isSharing, isClipSaving }: CapturePillState) =>
  isSharing || isClipSaving === true;

/** Undefined until something is captured. */
export function describeRow(state: CapturePillState): PillRow | undefined {
  if (!isCapturing(state)) return undefined;
  return state.purpose === "clip" ? describeClip(state) : describeShare(state);
}

/**
 * A failed stop replaces the label and the tone but leaves the button enabled, so that the user
 * can try again. Only a pending stop disables it.
 */
function describeShare({ sourceName, stopFailed, isStopPending }: CapturePillState): PillRow {
  const { share } = texts;
  const label = sourceName ? fill(share.sharing, sourceName) : share.sharingFallback;
  return {
    dot: { tone: stopFailed ? "paused" : "sharing" },
    label: stopFailed ? texts.stopFailed : label,
    stop: {
      text: isStopPending ? texts.stopping : share.stop,
      title: share.stop,
      isBusy: false,
      isDisabled: isStopPending,
    },
  };
}

function describeClip(state: CapturePillState): PillRow {
  const { clip, stopFailed, isStopPending, isClipStopPending = false } = state;
  const status = clip?.status;
  const label = describeClipStatus(clip);
  const isSaving = status === "saving";
  // Busy concerns the clip alone. A pending stop of the whole share disables the button below
  // without marking it as busy.
  const isBusy = isSaving || isClipStopPending;
  const restingText = status === "countdown" ? texts.clip.cancel : texts.clip.stopAndSave;
  const text = isClipStopPending ? texts.stopping : restingText;
  // While saving, the button keeps its text and its title carries the progress instead. Spreading
  // `false` adds nothing, so `middle` exists only for a recording or paused clip.
  return {
    dot: getClipDot(state),
    label: stopFailed ? texts.stopFailed : label,
    stop: { text, title: isSaving ? label : text, isBusy, isDisabled: isBusy || isStopPending },
    ...((status === "recording" || status === "paused") && {
      middle: {
        command: status === "paused" ? "resume" : "pause",
        text: status === "paused" ? texts.clip.resume : texts.clip.pause,
        isDisabled: isStopPending || isClipStopPending,
      },
    }),
  };
}

function describeClipStatus(clip: Clip | undefined): string {
  switch (clip?.status) {
    case "countdown":
      return fill(texts.clip.countdown, clip.remainingSeconds ?? 0);
    case "paused":
      return texts.clip.paused;
    case "saving":
      // Rounded down, so 99.9 still reads as 99 and not as complete.
      return fill(texts.clip.uploading, Math.floor(clip.uploadProgress ?? 0));
    case "recording":
      return texts.clip.recording;
    // Also reached when the state has no clip.
    default:
      return texts.clip.controls;
  }
}

function getClipDot({ clip, stopFailed }: CapturePillState): Dot {
  const status = clip?.status;
  const isPulsing = status === "countdown" || status === "recording";
  // Checked before the other tones, so a failed stop shows as paused whatever the status. Pulsing
  // still follows the status: a clip that goes on recording after a failed stop keeps its pulse.
  if (stopFailed || status === "paused") return { tone: "paused", isPulsing };
  return { tone: status === "countdown" || status === "saving" ? "pending" : "live", isPulsing };
}

/** The dot of the collapsed pill, which shows a clip's state even if it belongs to a share. */
export function getChipDot(state: CapturePillState): Dot {
  if (state.clip && isCapturing(state)) return getClipDot(state);
  return { tone: state.stopFailed ? "paused" : "sharing" };
}

/** `clipSince` is when the clip's state last changed. A recording clip has gone on since then. */
export function describeTimer(state: CapturePillState, clipSince: number, now: number): Timer {
  const { clip, purpose, sharingSinceMs, isCollapsed } = state;
  // A clip that belongs to a share is timed only in the collapsed pill. The expanded one shows how
  // long the share has lasted.
  if (clip && (purpose === "clip" || isCollapsed))
    return describeClipTimer(clip, clipSince, now, isCollapsed);
  // An expanded clip pill that has no clip yet shows no time, rather than the share's.
  const isShare = purpose !== "clip" || isCollapsed;
  return { text: isShare && sharingSinceMs !== undefined ? formatTime(now - sharingSinceMs) : "" };
}

function describeClipTimer(clip: Clip, clipSince: number, now: number, isCollapsed: boolean): Timer {
  const { status, elapsedMs, maxDurationMs = Number.POSITIVE_INFINITY } = clip;
  // elapsedMs was measured when the clip's state arrived, so only a recording adds the time since
  // then: 59 000 ms plus 2000 gives 61 000. The cap stops the display at the limit even if no new
  // state comes.
  const elapsed = Math.min(elapsedMs + (status === "recording" ? now - clipSince : 0), maxDurationMs);
  // Without a limit the threshold is infinite and is not reached. With 120 000 ms it is 60 000.
  // The collapsed pill leaves the note out.
  const isEnding = !isCollapsed && elapsed >= maxDurationMs - MS_PER_MINUTE;
  return { text: formatTime(elapsed) + (isEnding ? texts.clip.oneMinuteLeft : ""), isEnding };
}

export function isTimerRunning({ isSharing, clip, sharingSinceMs }: CapturePillState): boolean {
  // A share's time runs on while its clip is paused, so either source is enough. Once sharing has
  // ended, nothing counts on, even if a clip is still being saved.
  return isSharing && (clip?.status === "recording" || sharingSinceMs !== undefined);
}
