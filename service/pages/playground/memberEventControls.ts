/*
 * Renders a workspace selector and a row of two buttons for each event: one sends it at once, the
 * other after a delay. Both post the event to the service with the selected workspace's label, and
 * the answer appears in the row's output.
 */
import { element } from "../element.ts";
import { post } from "../serviceApi.ts";
import { canTranscribe } from "../transcript.ts";
import { showResult } from "./controls.ts";

/* Controls with which users send themselves a message or a call, as if it came from someone else. */

const LATER_SECONDS = 10;

/**
 * The first entry is sent to the service and also forms the ids, as in `event-voice`. `as const`
 * keeps the tuple types that `row` relies on.
 */
const EVENTS = [
  ["message", "A chat message", "A notification and a badge"],
  ["mention", "A mention", "Notifies even in a room that is limited to mentions"],
  ["notification", "An announcement", "A notification that opens the inbox"],
  ["voice", "A voice call", "Rings for 45 seconds"],
  ["video", "A video call", "Rings for 45 seconds"],
  ["invitation", "An invitation to a meeting", "A card without a tone"],
  ["hang-up", "The caller gives up", "The card goes"],
  ["calendar", "A scheduled Zoom call", "Within five minutes, a card offers to transcribe it"],
] as const;

export function showEvents(workspaces: readonly { label: string; name: string }[]): HTMLElement[] {
  const target = element(
    "select",
    { id: "event-workspace", "aria-label": "Workspace" },
    ...workspaces.map(({ label, name }) => element("option", { value: label }, name)),
  );

  // Returns the click handler. It reads the selector when clicked, so a changed workspace applies
  // without rendering again.
  const send = (event: string, delaySeconds: number) => async () => {
    const isSent = await post("event", { event, label: target.value, delaySeconds });
    // The service does the waiting: the request goes out at once, and 10 gives “Arrives in 10
    // seconds”.
    const when = delaySeconds > 0 ? `Arrives in ${delaySeconds} seconds` : "Sent";
    showResult(`event-${event}`, isSent ? when : "Refused");
  };
  const row = ([event, label, expected]: (typeof EVENTS)[number]) =>
    element(
      "li",
      {},
      element("button", { id: `event-${event}`, onclick: send(event, 0) }, label),
      element("span", {}, element("small", {}, expected), element("output", { for: `event-${event}` })),
      element(
        "button",
        {
          class: "later",
          "aria-label": `${label}, in ${LATER_SECONDS} seconds`,
          onclick: send(event, LATER_SECONDS),
        },
        `In ${LATER_SECONDS} s`,
      ),
    );

  // The calendar row appears only if `canTranscribe()` holds.
  return [
    element("h2", {}, "Send yourself something in ", target),
    element(
      "ul",
      { class: "card" },
      ...EVENTS.filter(([event]) => event !== "calendar" || canTranscribe()).map(row),
    ),
  ];
}
