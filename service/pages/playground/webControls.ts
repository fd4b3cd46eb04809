/*
 * Builds the sections for links, script-opened windows, downloads and devices from two origins:
 * the member's own workspace and another one. Link controls carry attributes for an anchor, while
 * the others carry a `run` function whose string becomes the result. The origins are passed in
 * because in the foreign frame `location.origin` would be the frame's own. Captured device tracks
 * are shared state that lasts until they are released.
 */
import {
  EXPORT_PATH,
  FILE_PATH,
  FOREIGN_ORIGIN,
  OAUTH_POPUP_PATH,
  POPUP_PATH,
  REDIRECT_PATH,
} from "./addresses.ts";
import type { Control, Report, Section } from "./controls.ts";

/* Controls that use only the web platform, so that the embedded foreign frame can offer them too. */

export interface WorkspaceOrigins {
  /**
   * Both are joined directly with paths that start with a slash, so they must not end in one.
   */
  readonly own: string;
  readonly other: string;
}

const OUTSIDE_URL = `${FOREIGN_ORIGIN}/article`;

/**
 * `attributes` can add a target, a `rel` or a download name, each of which also keeps the page's
 * router from handling the click.
 */
const link = (id: string, label: string, expected: string, href: string, attributes = {}): Control => ({
  id,
  label,
  expected,
  link: { href, ...attributes },
});

const newTab = { target: "_blank" };

/**
 * Reports what `window.open` returned, not what appeared on screen. With `noopener` it returns
 * null by definition, so that control says “Got no window” even when a tab opens.
 */
function opener(id: string, label: string, expected: string, ...args: [string, string?, string?]): Control {
  return { id, label, expected, run: () => (window.open(...args) ? "Got a window" : "Got no window") };
}

function links({ own, other }: WorkspaceOrigins): Control[] {
  const documents = `${own}/documents`;
  return [
    link(
      "link-tab",
      "New tab",
      "A tab; with Ctrl, ⌘ or the middle button in the background",
      documents,
      newTab,
    ),
    link(
      "link-other-tab",
      "Other workspace, new tab",
      "A tab of that workspace",
      `${other}/documents`,
      newTab,
    ),
    link("link-other", "Other workspace", "A tab of that workspace", `${other}/meetings`),
    link("link-outside-tab", "Outside, new tab", "The browser", OUTSIDE_URL, newTab),
    link("link-outside", "Outside", "The browser; without a click, a question first", OUTSIDE_URL),
    link("link-redirect", "Redirect to outside", "The browser", own + REDIRECT_PATH, { rel: "external" }),
    link("link-mail", "Write an e-mail", "The mail program", "mailto:hello@elsewhere.example"),
    link(
      "link-scheme",
      "Unknown scheme",
      "A question, whose answer can be remembered",
      "sketchpad://board/7",
    ),
    link("link-denied", "Dangerous scheme", "Nothing", "ms-msdt:/id/diagnostic"),
  ];
}

async function openBlankThenNavigate(url: string): Promise<string> {
  // Opened before the first `await`, while the click still counts as a user gesture. After the
  // request, a popup blocker could refuse it.
  const blank = window.open("about:blank");
  if (!blank) return "Got no window";
  // The response is ignored. The request only puts a network wait between opening the window and
  // navigating it.
  await fetch("/assets/workspace.css");
  blank.location.href = url;
  return "Got a window";
}

function windows({ own, other }: WorkspaceOrigins): Control[] {
  // A size in the features asks for a popup rather than a tab. The sign-in control passes only a
  // name, so the size it expects is not requested here.
  const size = "width=480,height=360";
  return [
    opener("open-tab", "Workspace page", "A tab", `${own}/meetings`),
    opener("open-other", "Other workspace", "A tab of that workspace", `${other}/documents`),
    opener("open-outside", "Outside page", "The browser", OUTSIDE_URL),
    opener("open-popup", "Named popup", "A popup window", own + POPUP_PATH, "playground", size),
    opener("open-oauth", "Sign-in popup", "A popup window of 600 × 700", own + OAUTH_POPUP_PATH, "OAuth"),
    opener("open-noopener", "Popup without opener", "A tab", `${own}/settings`, "playground", "noopener"),
    opener("open-blank-idle", "Blank window", "A hidden window that closes after a minute", "about:blank"),
    {
      id: "open-blank",
      label: "Blank window, then a URL",
      expected: "A tab",
      run: () => openBlankThenNavigate(`${own}/documents`),
    },
    {
      id: "take-over",
      label: "Replace the top document",
      expected: "Nothing",
      run() {
        const forged = new Blob(["<title>Forged</title>Enter your password"], { type: "text/html" });
        // The assignment returns no outcome, so the result can only say that it was tried. The
        // title and text make a replaced document easy to recognise.
        window.top!.location = URL.createObjectURL(forged);
        return "Tried";
      },
    },
    {
      id: "close-window",
      label: "Close this window",
      expected: "Nothing",
      run() {
        window.close();
        // `closed` is already true once a close has been accepted, so it can be read straight
        // after the call.
        return window.closed ? "Closed" : "Still open";
      },
    },
  ];
}

function downloads({ own }: WorkspaceOrigins): Control[] {
  // `slow.zip` becomes the own origin, `FILE_PATH`, then `slow.zip?file_hash=playground`.
  const file = (name: string) => `${own}${FILE_PATH}${name}?file_hash=playground`;
  // Made while the section is built, because the link needs its address before it is clicked.
  const notes = URL.createObjectURL(new Blob(["Written by the playground.\n"], { type: "text/plain" }));
  // The router takes over plain links to its own origin. Without this mark, a file link in the
  // workspace page would become an in-page navigation instead of a download.
  const external = { rel: "external" };
  return [
    link("download-file", "Workspace file", "A save dialog, then a notice", file("report.csv"), external),
    link("download-tab", "File in a new tab", "The same; no tab", file("report.csv"), newTab),
    link("download-slow", "Slow file", "Progress for four seconds", file("slow.zip"), external),
    link("download-broken", "Broken-off file", "A notice of the failure", file("broken.zip"), external),
    link("download-export", "Attachment", "A save dialog", own + EXPORT_PATH, external),
    link("download-blob", "File made by the page", "A save dialog", notes, { download: "notes.txt" }),
  ];
}

/**
 * Shared by the microphone, the camera and the release control, and kept when the view is rendered
 * again.
 */
const liveTracks = new Set<MediaStreamTrack>();

/**
 * Each click adds tracks, even if the same device is already live. A refusal rejects, and the
 * caller of `run` shows it as the result.
 */
async function capture(constraints: MediaStreamConstraints, report: Report): Promise<string> {
  const tracks = (await navigator.mediaDevices.getUserMedia(constraints)).getTracks();
  for (const track of tracks) {
    liveTracks.add(track);
    // Not fired by the page's own `stop()`, so releasing the devices does not produce this report.
    track.addEventListener("ended", () => report("The device went away"));
  }
  return `Live: ${tracks.map(({ label }) => label).join(", ")}`;
}

function devices(): Control[] {
  const device = (id: string, label: string, constraints: MediaStreamConstraints): Control => ({
    id,
    label,
    expected: "Live after a click, if the OS allows it",
    run: (report) => capture(constraints, report),
  });
  return [
    device("microphone", "Microphone", { audio: true }),
    device("camera", "Camera", { video: true }),
    {
      id: "release-devices",
      label: "Release both",
      expected: "The tab no longer counts as capturing",
      run() {
        // Stops the tracks of all captures since the last release. Stopping one that has already
        // ended has no effect.
        for (const track of liveTracks) track.stop();
        liveTracks.clear();
        return "Released";
      },
    },
  ];
}

/**
 * Each call builds new controls for the given origins, but the live tracks stay common to all of
 * them.
 */
export function webSections(origins: WorkspaceOrigins): Section[] {
  return [
    { title: "Links", controls: links(origins) },
    { title: "Windows opened by script", controls: windows(origins) },
    { title: "Downloads", controls: downloads(origins) },
    { title: "Devices", controls: devices() },
  ];
}
