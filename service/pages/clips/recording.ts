/*
 * Takes a clip from its countdown to a finished recording, drawing both phases in the clip panel
 * and passing the same state to `report`. The two functions share one `Recording`: `countDown`
 * settles whether to begin, and `recordTake` starts a take on the captured stream and waits for
 * its `finished` promise. Buttons, clip commands and the end of the capture all lead to the same
 * few handlers. What comes out is a clip together with its `release`, which then falls to whoever
 * receives it.
 */
import { element } from "../element.ts";
import type { ClipCapture } from "./clipCapture.ts";
import { button, showInPanel, title } from "./clipPanel.ts";
import { REPORT_INTERVAL_MS, type ReportClip, setClipCommands } from "./clipReports.ts";
import { startTake } from "./clipTake.ts";
import type { Clip } from "./clipUpload.ts";
import { formatDuration } from "./savedClips.ts";

const COUNTDOWN_SECONDS = 3;
const MAX_DURATION_MS = 5 * 60_000;

export interface Recording {
  readonly source: string;
  readonly capture: ClipCapture;
  readonly preview: HTMLElement | undefined;
  readonly report: ReportClip;
}

/** A clip that the service does not have yet. */
export interface FinishedClip extends Clip {
  /** Deletes the desktop application's copy. */
  release(): void;
}

/** Resolves to false if the user cancels. */
export function countDown({ capture, preview, report }: Recording): Promise<boolean> {
  return new Promise((resolve) => {
    let remainingSeconds = COUNTDOWN_SECONDS;
    const timer = setInterval(() => {
      // The panel shows 3 at once, then 2 and 1 at one-second steps. The third tick reaches 0 and
      // finishes, so 0 is never shown.
      remainingSeconds -= 1;
      if (remainingSeconds === 0) finish(true);
      else update();
    }, 1000);

    // A second call changes nothing, because the timer is already cleared and a promise settles
    // only once. A cancel that arrives after the countdown is therefore harmless.
    function finish(isComplete: boolean): void {
      clearInterval(timer);
      resolve(isComplete);
    }
    function update(): void {
      report({ status: "countdown", elapsedMs: 0, remainingSeconds });
      showInPanel(
        preview,
        title(`Starting in ${remainingSeconds}…`),
        element("footer", {}, button("Cancel", cancel)),
      );
    }
    const cancel = () => finish(false);
    setClipCommands({ stop: cancel });
    capture.onEnded(cancel);
    update();
  });
}

/** Resolves to undefined if the user discards the clip, or stops it before anything was recorded. */
export async function recordTake(recording: Recording): Promise<FinishedClip | undefined> {
  const { source, capture, preview, report } = recording;
  const take = startTake(capture.stream, source);
  let isDiscarded = false;

  const dot = element("i", { class: "live" });
  const status = title("Recording");
  const time = element("time");
  const warning = "No copy is kept on this computer. Stay here until the clip is saved.";
  const unprotected = element("small", { role: "alert", hidden: true }, warning);
  const pauseButton = button("Pause", () => setPaused(!take.isPaused));
  const stopButton = button("Stop and save", take.stop, "danger");

  function update(): void {
    const { elapsedMs, isPaused, isEmpty, isProtected } = take;
    time.textContent = formatDuration(elapsedMs);
    // There is nothing to save until the take holds data. Discard stays enabled meanwhile.
    stopButton.disabled = isEmpty;
    unprotected.hidden = isProtected;
    report({ status: isPaused ? "paused" : "recording", elapsedMs, maxDurationMs: MAX_DURATION_MS });
    // The limit of 300,000 ms is checked only here, so a take can run slightly past it until the
    // next update.
    if (elapsedMs >= MAX_DURATION_MS) take.stop();
  }
  // The panel's button and the commands both come through here, which keeps the labels in step
  // with the take. It updates at once instead of waiting for the next tick.
  function setPaused(isPaused: boolean): void {
    if (isPaused) take.pause();
    else take.resume();
    dot.hidden = isPaused;
    status.textContent = isPaused ? "Paused" : "Recording";
    pauseButton.textContent = isPaused ? "Resume" : "Pause";
    update();
  }
  function discard(): void {
    // Has to be set before the take stops, because the code after `take.finished` reads it to tell
    // a discarded clip from one to save.
    isDiscarded = true;
    take.stop();
  }

  showInPanel(
    preview,
    element("header", {}, dot, status, time),
    unprotected,
    element("footer", {}, button("Discard", discard), pauseButton, stopButton),
  );
  setClipCommands({ pause: () => setPaused(true), resume: () => setPaused(false), stop: take.stop });
  capture.onEnded(take.stop);
  update();
  const timer = setInterval(update, REPORT_INTERVAL_MS);
  // Every way of stopping resumes here: either button, the command, the time limit or the end of
  // the capture.
  const video = await take.finished;
  clearInterval(timer);
  setClipCommands({});
  // With nothing to upload, the copy is released here and the result is undefined. Otherwise the
  // caller gets `release` and must call it.
  if (isDiscarded || video.size === 0) return void take.release();
  return { id: take.id, source, durationMs: take.elapsedMs, video, release: take.release };
}
