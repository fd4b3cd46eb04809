/*
 * Shows meetings with their transcribed lines and lets the person start or stop transcription
 * through window.Zorbel. The application reports its state through a callback, which sets the hash
 * that decides between the "Stop" and "Transcribe" buttons. That hash and the last start's outcome
 * live in the module, so a view built anew by a refresh reads the current values.
 */
import type { TranscribedMeeting, WorkspaceContents } from "../sampleContent.ts";
import { avatar, element, icon } from "./element.ts";
import { refresh } from "./router.ts";
import type { View } from "./views.ts";

/* Meetings that the desktop application transcribes, and what the service has heard of them. */

const STATUS_NAMES = { SCHEDULED: "Scheduled", DELAYED: "Delayed", LIVE: "Live", ENDED: "Ended" };

/** The meeting that the desktop application transcribes now. */
let transcribedHash: string | null = null;
/**
 * Text of a start that did not succeed, or empty. It is read while the view is built, so a change
 * shows only after a refresh.
 */
let result = "";

/** False on Linux, where the application has no channels for transcription. */
export const canTranscribe = () => window.Zorbel?.capabilities.includes("meeting-transcription-v1") ?? false;

/** Returns the meeting of a "/meetings/<hash>" URL. A live call has a page of its own. */
export function findTranscript({ meetings }: WorkspaceContents): TranscribedMeeting | undefined {
  // "/meetings/abc" gives the hash "abc". "/meetings" and "/meetings/abc/notes" do not match,
  // which leaves the hash undefined.
  const [, hash] = /^\/meetings\/([^/]+)$/.exec(location.pathname) ?? [];
  return meetings.find((meeting) => meeting.hash === hash);
}

/**
 * Takes a function instead of the contents because the workspace replaces its contents object on
 * each update, and the callback needs the current one.
 */
export function followTranscription(contents: () => WorkspaceContents): void {
  if (!canTranscribe()) return;
  window.Zorbel?.onTranscriptionState((state) => {
    transcribedHash = state?.meetingHash ?? null;
    // The hash is stored whichever page is open, but only an open transcript needs redrawing for
    // it.
    if (findTranscript(contents())) refresh();
  });
}

async function start({ hash, name }: TranscribedMeeting): Promise<void> {
  // Without window.Zorbel the optional call gives undefined, which is reported as "unavailable".
  const outcome =
    (await window.Zorbel?.startTranscription({ meetingHash: hash, title: name })) ?? "unavailable";
  result = outcome === "started" ? "" : `Not started: ${outcome}`;
  refresh();
}

function controls(meeting: TranscribedMeeting): HTMLElement | false {
  // Checked before the status, so a meeting that has ended can still be stopped while the
  // application transcribes it.
  if (meeting.hash === transcribedHash)
    return element(
      "button",
      { class: "danger", onclick: () => void window.Zorbel?.stopTranscription() },
      "Stop",
    );
  if (meeting.status === "ENDED" || !canTranscribe()) return false;
  return element("button", { class: "primary", onclick: () => void start(meeting) }, "Transcribe");
}

/**
 * Puts the latest line at the top. toReversed returns a copy, so the order in the shared contents
 * stays as it is.
 */
export function showTranscript(meeting: TranscribedMeeting): View {
  const { name, status, lines } = meeting;
  const content = element(
    "div",
    { class: "meetings" },
    element("h1", {}, name),
    element(
      "section",
      { class: "card", id: "transcription" },
      element(
        "footer",
        {},
        status === "LIVE" && element("i", { class: "live" }),
        element("span", {}, element("b", {}, STATUS_NAMES[status]), element("output", {}, result)),
        controls(meeting),
      ),
      ...lines
        .toReversed()
        .map(({ speaker, text }) =>
          element("footer", {}, avatar(speaker), element("span", {}, element("b", {}, speaker), text)),
        ),
      lines.length === 0 && element("footer", {}, element("small", {}, "Nothing has been heard yet.")),
    ),
  );
  return { title: name, content };
}

export function listTranscripts({ meetings }: WorkspaceContents): HTMLElement {
  return element(
    "section",
    { class: "card" },
    ...meetings
      .toReversed()
      .map(({ hash, name, status }) =>
        element(
          "footer",
          {},
          icon("documents"),
          element("span", {}, element("a", { href: `/meetings/${hash}` }, name)),
          element("small", {}, STATUS_NAMES[status]),
        ),
      ),
  );
}
