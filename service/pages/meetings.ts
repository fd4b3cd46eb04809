/*
 * Renders the meetings page and keeps the state of being in a meeting. Joining or leaving changes
 * `call` first and then goes through `setInMeeting`, which stores the flag, tells the desktop
 * application and renders the view again. The flag can also be set from the page of an accepted
 * call, so it may be true while `call` is undefined.
 */
import type { WorkspaceContents } from "../sampleContent.ts";
import { type Call, startCall } from "./call/call.ts";
import { openClipRecorder } from "./clips/clipRecorder.ts";
import { listClips } from "./clips/savedClips.ts";
import { avatar, element } from "./element.ts";
import { refresh } from "./router.ts";
import { listTranscripts } from "./transcript.ts";
import type { View } from "./views.ts";

/*
 * A simulated meeting. It uses no camera or microphone until the user turns them on, but reports its state to
 * the desktop application. The state survives in-page navigation and is lost when the document unloads.
 */

let isInMeeting = false;
/** The meeting that was joined here. */
let call: Call | undefined;

export const isLive = () => isInMeeting;

export function setInMeeting(isIn: boolean): void {
  // Must come before the refresh, which reads it. The second `?.` below allows for a bridge that
  // lacks this member.
  isInMeeting = isIn;
  window.Zorbel?.setMeetingActive?.(isIn);
  refresh();
}

function joinMeeting(title: string, others: readonly string[]): void {
  // If nobody else is there, the meeting's title stands in for the colleague.
  const [colleague = title] = others;
  const participantCount = others.length + 1;
  // Assigned before `setInMeeting`, whose refresh shows the call. The call gets `leaveMeeting` so
  // that it can end the meeting from its own side.
  call = startCall({ hash: "weekly-round", title, colleague, participantCount }, leaveMeeting);
  setInMeeting(true);
}

function leaveMeeting(): void {
  // Works without a call too, and then only clears the flag. `call` is emptied before the refresh
  // so that the card no longer shows it.
  call?.end();
  call = undefined;
  setInMeeting(false);
}

const button = (label: string, className: string | undefined, onclick: () => void) =>
  element("button", { class: className, onclick }, label);

const caption = (title: string, ...details: (Node | string)[]) =>
  element("span", {}, element("b", {}, title), element("small", {}, ...details));

function meetingCard({ rooms, me }: WorkspaceContents): HTMLElement {
  // Relies on there being at least one room, as the first one supplies the meeting's name and
  // people.
  const { name, messages } = rooms[0]!;
  // Each sender counts once, in the order of their first message, without the user. Messages from
  // A, B, the user and A give A and B.
  const others = [...new Set(messages.map(({ from }) => from))].filter((person) => person !== me.name);
  const title = `${name}: weekly round`;
  const tile = (person: string) =>
    element("li", { class: person === me.name && "me" }, avatar(person), person === me.name ? "You" : person);
  // The user's own tile and the leave button follow `isInMeeting`, but the call's view and "Pop
  // out" need `call` itself. "Pop out" also needs a browser with document picture-in-picture.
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
      element(
        "footer",
        {},
        caption("Say it in a clip", "For whoever can’t be there"),
        button("Record a clip", undefined, openClipRecorder),
      ),
    ),
    listClips(contents),
  );
  return { title: "Meetings", content };
}
