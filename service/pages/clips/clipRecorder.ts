/*
 * Leads the user through a clip: choosing a source, counting down, recording and saving, with each
 * step replacing the panel's content. One busy flag covers that whole run, and also the upload of
 * recovered clips, so that a request to open the recorder cannot replace the panel meanwhile. The
 * desktop application is told of the clip's state along the way, and can send commands back.
 */
import { element } from "../element.ts";
import { type ClipCapture, type ClipSource, captureClip } from "./clipCapture.ts";
import { button, closePanel, showInPanel, title } from "./clipPanel.ts";
import { createReporter, reportUnsaved, runClipCommand } from "./clipReports.ts";
import { uploadClip } from "./clipUpload.ts";
import { isMisbehaving } from "./misbehaviour.ts";
import { countDown, type Recording, recordTake } from "./recording.ts";
import { saveClip } from "./saving.ts";

const SOURCES: Readonly<Record<ClipSource, string>> = {
  screen: "Screen",
  screen_camera: "Screen and camera",
  camera: "Camera only",
};

let isBusy = false;

/** Keeps the recorder from being opened again while a clip is recorded or saved. */
async function occupyRecorder(work: () => Promise<void>): Promise<void> {
  isBusy = true;
  await work();
  isBusy = false;
}

function showSources(note = "For whoever can’t be there"): void {
  // The click reaches the screen capture without any wait in between, which matters because the
  // browser grants it only in response to a click.
  const choices = Object.entries(SOURCES).map(([source, label]) =>
    button(label, () => void occupyRecorder(() => record(source as ClipSource))),
  );
  showInPanel(
    title("Record a clip"),
    element("small", { role: "status" }, note),
    element("div", {}, ...choices),
    element("footer", {}, button("Close", closePanel)),
  );
}

function showSaved(text: string): void {
  const watch = element("a", { href: "/meetings", onclick: closePanel }, "Watch it in Meetings");
  showInPanel(title(text), watch, element("footer", {}, button("Close", closePanel)));
}

export function openClipRecorder(): void {
  if (!isBusy) showSources();
}

function showPreview(camera: MediaStream): HTMLVideoElement {
  const video = element("video", { autoplay: true, "aria-label": "Your camera" });
  video.muted = true;
  video.srcObject = camera;
  return video;
}

async function record(source: ClipSource): Promise<void> {
  showInPanel(title("Getting ready…"));
  let capture: ClipCapture;
  try {
    capture = await captureClip(source);
  } catch (error) {
    const { name, message } = error as Error;
    // These names mean that the user or the system said no, which gets a plain note. Any other
    // failure shows its own message. Either way the choices return for another try.
    const isRefused = name === "NotAllowedError" || name === "AbortError";
    return showSources(isRefused ? "Not recorded: cancelled or not allowed" : message);
  }
  const report = createReporter(source === "camera");
  // Undefined if the camera is already visible elsewhere, for example in the floating bubble.
  const preview = capture.preview && showPreview(capture.preview);
  const recording: Recording = { source, capture, preview, report };
  // Set before the countdown and cleared after saving has settled, so leaving the page is guarded
  // all the way.
  reportUnsaved(true);
  // If the countdown yields nothing, no take is recorded, `clip` is falsy, and nothing is saved.
  const clip = (await countDown(recording)) && (await recordTake(recording));
  // Reports that the clip is being saved before its capture ends.
  const saved = clip && saveClip(clip, report);
  // Saving is not awaited yet, so the devices are released while it still runs.
  capture.end();
  // A started save is a promise and therefore truthy, so this clears the state only when there is
  // nothing to save.
  if (!saved) report(null);
  const isSaved = await saved;
  reportUnsaved(false);
  if (isSaved) showSaved("Your clip is saved");
  else closePanel();
}

/**
 * Uploads the clips that a crash left on this computer. The desktop application offers those that fail again
 * after its next start.
 */
async function saveRecoveredClips(): Promise<void> {
  const desktop = window.Zorbel;
  const counts = { saved: 0, failed: 0 };
  // Takes one clip at a time until none is left. Without the desktop application the loop does not
  // run at all.
  for (let take = await desktop?.takeRecoveredClip(); take; take = await desktop?.takeRecoveredClip()) {
    showInPanel(title("Saving a recovered clip…"));
    const { takeId: id, source, durationMs, mimeType, bytes } = take;
    const video = new Blob([bytes], { type: mimeType });
    const isAccepted = await uploadClip({ id, source, durationMs, video });
    // The copy on disk is released only after the upload was accepted, so a failed clip is not
    // lost.
    if (isAccepted) desktop?.releaseClipSpool(id);
    counts[isAccepted ? "saved" : "failed"] += 1;
  }
  const { saved, failed } = counts;
  // One failure outweighs any successes: with two saved and one failed, the user reads about the
  // failed one. With no clips at all, the recorder simply opens.
  if (failed > 0) showSources("A recovered clip could not be saved. It is still on this computer.");
  else if (saved > 0) showSaved("Your recovered clips are saved");
  else showSources();
}

/** Follows the desktop application's commands, and the URL at which it opens the recorder. */
export function followClipCommands(): void {
  window.Zorbel?.onOpenClipRecorder?.(openClipRecorder);
  window.Zorbel?.onClipRecordingCommand?.((command) => {
    // Only "stop" can be held back here. Other commands always go through.
    if (command !== "stop" || !isMisbehaving("ignore-stop")) runClipCommand(command);
  });
  const isRecorderUrl =
    location.pathname === "/" && new URLSearchParams(location.search).get("record") === "clip";
  // Recovery runs first and ends by showing the choices or its result, so this URL also opens the
  // recorder.
  if (isRecorderUrl) void occupyRecorder(saveRecoveredClips);
}
