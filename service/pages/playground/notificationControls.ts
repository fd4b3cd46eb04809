/*
 * Offers controls that create notifications and show what becomes of them. The message controls go
 * through `notify`, which turns each event of the notification into the control's result. The
 * burst control counts outcomes instead, and the last control asks the service worker to open a
 * chat.
 */
import type { WorkspacePage } from "../../sampleContent.ts";
import { PORTRAIT_PATH, WORKER_PATH } from "./addresses.ts";
import type { Control, Report, Section } from "./controls.ts";

/* Controls that show notifications. The desktop application replaces the page's `Notification`. */

interface Options extends NotificationOptions {
  readonly actions?: readonly { readonly title: string }[];
  /** Known to the desktop application only. */
  readonly canReply?: boolean;
}

/**
 * Above the 30 that the burst control expects to appear, so that refusals occur as well.
 */
const BURST = 40;

let updates = 0;

/**
 * Takes the first room from the page data that is embedded in the document as JSON.
 */
function getChatUrl(): string {
  const page: WorkspacePage = JSON.parse(document.getElementById("page")?.textContent ?? "");
  return `${location.origin}/chats/${page.contents.rooms[0]?.id ?? ""}`;
}

/** Reports what becomes of the notification. */
function notify(title: string, options: Options, report: Report): void {
  // The options come last, so a caller could replace the icon.
  const notification = new Notification(title, { icon: PORTRAIT_PATH, ...options });
  const on = (type: string, describe: (event: CustomEvent) => string) =>
    notification.addEventListener(type, (event) => report(describe(event as CustomEvent)));
  on("show", () => "Shown");
  on("click", () => "Clicked");
  on("close", () => "Closed");
  // A plain `Event` has no `detail`, so the reason is optional.
  on("error", ({ detail }) => `Refused${detail?.reason ? `: ${detail.reason}` : ""}`);
  // The event carries only an index into the actions passed above: 1 in Print, Wait gives “Pressed
  // “Wait””.
  on("action", ({ detail }) => `Pressed “${options.actions?.[detail.index]?.title}”`);
  on("reply", ({ detail }) => `Answered “${detail.reply}”`);
}

function notifyOften(report: Report): void {
  const counts = { shown: 0, refused: 0 };
  // Returns a listener for one outcome. All listeners share `counts`, so the result is a running
  // total, such as “30 shown, 2 refused”.
  const count = (outcome: keyof typeof counts) => () => {
    counts[outcome] += 1;
    report(`${counts.shown} shown, ${counts.refused} refused`);
  };
  for (let number = 1; number <= BURST; number += 1) {
    const notification = new Notification("Ada Quill", { body: `Message ${number} of ${BURST}` });
    notification.addEventListener("show", count("shown"));
    notification.addEventListener("error", count("refused"));
  }
}

async function openChatByServiceWorker(): Promise<string> {
  const { serviceWorker } = navigator;
  await serviceWorker.register(WORKER_PATH);
  // A page that was loaded before the worker became active has no controller, and the message
  // below would go nowhere. The wait ends only when a worker takes control of this page.
  if (!serviceWorker.controller) {
    await new Promise((resolve) => serviceWorker.addEventListener("controllerchange", resolve));
  }
  serviceWorker.controller?.postMessage(`${getChatUrl()}?zorbel_sw_nav=1`);
  return "Asked the service worker";
}

/**
 * `getOptions` runs at each click rather than when the section is defined, because the chat URL
 * needs the document and the update control needs a new count.
 */
const message = (
  id: string,
  label: string,
  expected: string,
  body: string,
  getOptions: () => Options,
): Control => ({
  id,
  label,
  expected,
  // The options may override `body`, as the update control does.
  run: (report) => notify("Ada Quill", { body, ...getOptions() }, report),
});

export const NOTIFICATION_SECTION: Section = {
  title: "Notifications",
  controls: [
    message("notify", "Message", "A click opens the chat", "The proofs are on your desk.", () => ({
      data: { url: getChatUrl() },
    })),
    message(
      "notify-plain",
      "Message without a target",
      "A click returns to this page",
      "Have a minute?",
      () => ({}),
    ),
    message(
      "notify-actions",
      "Message with buttons",
      "Two buttons on macOS and Windows",
      "Shall we print them today?",
      () => ({ actions: [{ title: "Print" }, { title: "Wait" }], requireInteraction: true }),
    ),
    message(
      "notify-reply",
      "Message with a reply",
      "A field on macOS and Windows",
      "Which paper would you take?",
      () => ({ canReply: true }),
    ),
    message(
      "notify-update",
      "Update a message",
      "One notification, whose text changes",
      "Counting the sheets…",
      () => {
        // The first click gives 20 sheets, the second 40. The shared tag makes each notification
        // replace the one before it.
        updates += 1;
        return { tag: "sheets", body: `${updates * 20} sheets counted` };
      },
    ),
    {
      id: "notify-burst",
      label: `${BURST} messages at once`,
      expected: "30 appear; then one a second is allowed",
      run: notifyOften,
    },
    {
      id: "notify-worker",
      label: "Chat link of the service worker",
      expected: "The chat opens in its own tab, and this page stays",
      run: openChatByServiceWorker,
    },
  ],
};
