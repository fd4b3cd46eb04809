import type { WorkspaceContents } from "../sampleContent.ts";
import { type Call, startCall } from "./call/call.ts";
import { avatar, element, icon } from "./element.ts";
import { refresh } from "./router.ts";
import { listTranscripts } from "./transcript.ts";
import type { View } from "./views.ts";

/*
 * A simulated meeting and clip recorder. They use no camera or microphone, but report their state to the
 * desktop application. The state survives in-page navigation and is lost when the document unloads.
 */

const STORAGE_KEY = "clips";

interface Clip {
  readonly startedAt: number;
  readonly endedAt?: number;
}

let isInMeeting = false;
/** The meeting that was joined here. */
let call: Call | undefined;
let unsavedClip: Clip | undefined;

export const isLive = () => isInMeeting || unsavedClip !== undefined;

export function setInMeeting(isIn: boolean): void {
  isInMeeting = isIn;
  window.Zorbel?.setMeetingActive?.(isIn);
  refresh();
}

function joinMeeting(title: string, others: readonly string[]): void {
  const [colleague = title] = others;
  const participantCount = others.length + 1;
  call = startCall({ hash: "weekly-round", title, colleague, participantCount }, leaveMeeting);
  setInMeeting(true);
}

function leaveMeeting(): void {
  call?.end();
  call = undefined;
  setInMeeting(false);
}

function setUnsavedClip(clip: Clip | undefined): void {
  unsavedClip = clip;
  void window.Zorbel?.setClipUnsavedState?.(clip !== undefined);
  refresh();
}

const readSavedClips = (): Clip[] => JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "[]");

function saveClip(clip: Clip): void {
  localStorage.setItem(STORAGE_KEY, JSON.stringify([clip, ...readSavedClips()]));
  setUnsavedClip(undefined);
}

function formatDuration({ startedAt, endedAt = Date.now() }: Clip): string {
  const seconds = Math.floor((endedAt - startedAt) / 1000);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

const button = (label: string, className: string | undefined, onclick: () => void) =>
  element("button", { class: className, onclick }, label);

const caption = (title: string, ...details: (Node | string)[]) =>
  element("span", {}, element("b", {}, title), element("small", {}, ...details));

function meetingCard({ rooms, me }: WorkspaceContents): HTMLElement {
  const { name, messages } = rooms[0]!;
  const others = [...new Set(messages.map(({ from }) => from))].filter((person) => person !== me.name);
  const title = `${name}: weekly round`;
  const tile = (person: string) =>
    element("li", { class: person === me.name && "me" }, avatar(person), person === me.name ? "You" : person);
  return element(
    "section",
    { class: "card" },
    call?.show(),
    element("ul", { class: "stage" }, ...[...others, ...(isInMeeting ? [me.name] : [])].map(tile)),
    element(
      "footer",
      {},
      caption(title, isInMeeting ? "You are in this meeting" : "Going on now"),
      call && "documentPictureInPicture" in window && button("Pop out", undefined, () => void call?.popOut()),
      isInMeeting
        ? button("Leave meeting", "danger", leaveMeeting)
        : button("Join meeting", "primary", () => joinMeeting(title, others)),
    ),
  );
}

function runningTime(clip: Clip): HTMLElement {
  const time = element("time", {}, formatDuration(clip));
  const timer = setInterval(() => {
    if (time.isConnected) time.textContent = formatDuration(clip);
    else clearInterval(timer);
  }, 250);
  return time;
}

function recorder(clip: Clip | undefined): HTMLElement[] {
  if (!clip) {
    return [
      caption("Say it in a clip", "For whoever can’t be there"),
      button("Record a clip", undefined, () => setUnsavedClip({ startedAt: Date.now() })),
    ];
  }
  if (clip.endedAt === undefined) {
    return [
      element("i", { class: "live" }),
      caption("Recording", runningTime(clip)),
      button("Stop recording", "danger", () => setUnsavedClip({ ...clip, endedAt: Date.now() })),
    ];
  }
  return [
    caption("Not saved yet", formatDuration(clip)),
    button("Discard", undefined, () => setUnsavedClip(undefined)),
    button("Save clip", "primary", () => saveClip(clip)),
  ];
}

function savedClip(clip: Clip): HTMLElement {
  const when = new Date(clip.startedAt).toLocaleString(undefined, {
    dateStyle: "medium",
    timeStyle: "short",
  });
  return element("footer", {}, icon("meetings"), caption(`Clip of ${when}`, formatDuration(clip)));
}

export function showMeetings(contents: WorkspaceContents): View {
  const content = element(
    "div",
    { class: "meetings" },
    element("h1", {}, "Meetings"),
    meetingCard(contents),
    element("h2", {}, "Transcripts"),
    listTranscripts(contents),
    element("h2", {}, "Clips"),
    element(
      "section",
      { class: "card" },
      element("footer", {}, ...recorder(unsavedClip)),
      ...readSavedClips().map(savedClip),
    ),
  );
  return { title: "Meetings", content };
}
