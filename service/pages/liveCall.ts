/*
 * Shows the page of a call and opens the devices for it on the first render. `showCall` starts
 * `join`, which asks for the media while the page already stands, and a refresh then shows the
 * outcome. `state` links them: it is the text on the page, the mark that joining has begun, and,
 * once cleared, the sign that the user has left.
 */
import type { WorkspaceContents } from "../sampleContent.ts";
import { avatar, element } from "./element.ts";
import { setInMeeting } from "./meetings.ts";
import { navigate, refresh } from "./router.ts";
import type { View } from "./views.ts";

/* The page that an accepted call opens. It takes the microphone, and in a video call the camera, at once. */

let media: MediaStream | undefined;
/** Undefined once the user has left, which can be before the devices have started. */
let state: string | undefined;

const getKind = () => new URLSearchParams(location.search).get("call");

/**
 * Both parameters are needed: `?prejoin=skip&call=voice` alone does not make a call page.
 */
export const isCallPage = () => getKind() !== null && new URLSearchParams(location.search).has("autojoin");

function stopMedia(): void {
  for (const track of media?.getTracks() ?? []) track.stop();
}

async function join(video: boolean): Promise<void> {
  // Set before the first await, so that rendering again during the permission prompt does not ask
  // for the devices twice.
  state = "Joining…";
  try {
    media = await navigator.mediaDevices.getUserMedia({ audio: true, video });
    // The user left during the prompt, when `leave` had no stream to stop yet. The new one must be
    // stopped here, or the microphone would stay on.
    if (!state) return stopMedia();
    state = video ? "Your microphone and camera are on" : "Your microphone is on";
    setInMeeting(true);
  } catch (error) {
    if (!state) return;
    state = `You cannot be heard: ${(error as Error).name}`;
    // The failing path has to refresh by itself, whereas `setInMeeting` does so on success.
    refresh();
  }
}

async function leave(): Promise<void> {
  stopMedia();
  state = undefined;
  await navigate("/meetings");
  setInMeeting(false);
}

export function showCall({ me, callers }: WorkspaceContents): View {
  // "/meetings/abc/live" splits into "", "meetings", "abc" and "live", so the third part is the
  // hash.
  const [, , hash = ""] = location.pathname.split("/");
  const caller = callers[hash];
  const isVideo = getKind() === "video";
  if (state === undefined) void join(isVideo);
  const title = isVideo ? "Video call" : "Voice call";
  const content = element(
    "div",
    { class: "meetings" },
    element("h1", {}, title),
    element(
      "section",
      { class: "card" },
      element(
        "ul",
        { class: "stage" },
        caller && element("li", {}, avatar(caller), caller),
        element("li", { class: "me" }, avatar(me.name), "You"),
      ),
      element(
        "footer",
        {},
        element("span", {}, element("output", { id: "call-state" }, state)),
        element("button", { class: "danger", onclick: () => void leave() }, "Leave"),
      ),
    ),
  );
  return { title, content };
}
