/*
 * Uploads a finished clip, showing and reporting the progress, and asks the user what to do when
 * the service does not accept it. `saveClip` repeats the upload until it succeeds or the user
 * gives up, and only then releases the clip.
 */
import { element } from "../element.ts";
import { button, showInPanel, title } from "./clipPanel.ts";
import { REPORT_INTERVAL_MS, type ReportClip } from "./clipReports.ts";
import { uploadClip } from "./clipUpload.ts";
import type { FinishedClip } from "./recording.ts";
import { formatDuration } from "./savedClips.ts";

async function upload(clip: FinishedClip, report: ReportClip): Promise<boolean> {
  let uploadProgress = 0;
  const bar = element("progress", { max: "100", "aria-label": "Upload" });
  function update(): void {
    bar.value = uploadProgress;
    report({ status: "saving", elapsedMs: clip.durationMs, uploadProgress });
  }
  showInPanel(title("Saving your clip…"), bar);
  update();
  // Repeats the last known progress, so that reports go on even while the upload sends no progress
  // events.
  const timer = setInterval(update, REPORT_INTERVAL_MS);
  const isAccepted = await uploadClip(clip, (percent) => {
    uploadProgress = percent;
    update();
  });
  // The timer has to stop before null is reported, or a later tick would report "saving" again.
  clearInterval(timer);
  report(null);
  return isAccepted;
}

const askWhetherToRetry = ({ durationMs }: FinishedClip) =>
  new Promise<boolean>((resolve) => {
    showInPanel(
      title("Your clip could not be saved"),
      element("small", {}, `${formatDuration(durationMs)} are waiting to be uploaded`),
      element(
        "footer",
        {},
        button("Discard", () => resolve(false)),
        button("Try again", () => resolve(true), "primary"),
      ),
    );
  });

/** Uploads a clip and releases it. Resolves to false if that fails and the user then discards the clip. */
export async function saveClip(clip: FinishedClip, report: ReportClip): Promise<boolean> {
  let isAccepted = await upload(clip, report);
  // The user is asked only after a failure, and each "Try again" starts a whole new upload of the
  // same clip.
  while (!isAccepted && (await askWhetherToRetry(clip))) isAccepted = await upload(clip, report);
  // Runs after success and after a discard, but not earlier, since a retry may still follow a
  // failure.
  clip.release();
  return isAccepted;
}
