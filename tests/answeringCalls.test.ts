import assert from "node:assert/strict";
import { test } from "node:test";
import { assertAccessible } from "./support/accessibility.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const ACCEPT = "CommandOrControl+Shift+A";
const DECLINE = "CommandOrControl+Shift+D";

const READ_CARDS = `[...document.querySelectorAll(".card")].map((card) =>
  card.querySelector(".title").textContent + ": " + card.querySelector(".subtitle").textContent)`;

const application = await startSignedIn();
const { automation, service, waitFor } = application;
const user = createUser(application);
const { calls } = service.member("larkspur");
const windowId = (await automation.windows.list())[0]!.id;
const home = await application.page(({ url, window }) => url.startsWith("https:") && window !== undefined);
await waitFor("the page to follow its member", () =>
  service.requests.some(({ url }) => url.endsWith("/ws/page")),
);
await home.evaluate(`fetch("/api/v1/web/contents").then(({ ok }) => ok)`);

const findCardPage = async () =>
  (await automation.pages.list()).find(({ url }) => url.includes("native-card.html"));

/** Waits until the cards that the user sees have these texts. */
async function waitForCards(...expected: string[]): Promise<void> {
  let texts: string[] = [];
  const probe = async () => {
    const page = await findCardPage();
    const window = (await automation.windows.list()).find(({ pages }) =>
      pages.some(({ id }) => id === page?.id),
    );
    const read = window?.visible && automation.pages.evaluate(page!.id, READ_CARDS);
    // A card page that starts too slowly is replaced.
    texts = read ? ((await read.catch(() => [])) as string[]) : [];
    return JSON.stringify(texts) === JSON.stringify(expected);
  };
  await waitFor(() => `the cards ${JSON.stringify(expected)}, not ${JSON.stringify(texts)}`, probe);
}

const waitForCall = async (state: string) => {
  const page = await application.page(({ url, window }) => url.includes("autojoin") && window !== undefined);
  await page.waitFor(`document.querySelector("#call-state")?.textContent === ${JSON.stringify(state)}`);
  return page;
};

async function leaveCall(page: Awaited<ReturnType<typeof waitForCall>>): Promise<void> {
  await page.click("button", { text: "Leave" });
  await (await user.rootPage()).click(".tab-close");
  await user.waitForTabs("");
  // The focus returns to the home page a little later, which would undo a test's `blur`.
  await home.waitFor("document.hasFocus()");
}

test("a call gets a card only while its page is out of view, and the shortcut accepts it", async () => {
  calls.ring();
  await home.waitFor(`!document.querySelector(".ringing").hidden`);
  assert.equal(await findCardPage(), undefined);
  assert.deepEqual(await automation.shortcuts.list(), []);

  await automation.windows.blur(windowId);
  await waitForCards("Ines Okafor: Incoming voice call");
  await automation.windows.focus(windowId);
  await waitForCards();
  assert.deepEqual(await automation.shortcuts.list(), []);

  await automation.windows.minimize(windowId);
  await waitForCards("Ines Okafor: Incoming voice call");
  await assertAccessible(await application.page("native-card.html"));
  assert.ok(await automation.shortcuts.press(ACCEPT));
  const page = await waitForCall("Your microphone is on");
  await waitForCards();
  assert.equal((await automation.windows.list()).find(({ id }) => id === windowId)!.focused, true);
  await leaveCall(page);
});

test("a call to another workspace than the selected one is declined by button and by shortcut", async () => {
  await (await user.rootPage()).click(`[aria-label*="Tidewater"]`);
  await user.shownPage("Inbox | Tidewater");
  const byButton = calls.ring({ kind: "video", caller: "Tomás Ferreira" });
  await waitForCards("Tomás Ferreira: Incoming video call");
  await (await application.page("native-card.html")).click("button", { text: "Decline" });
  await waitFor("the call to be declined", () => byButton.outcome === "declined");
  await waitForCards();

  const byShortcut = calls.ring();
  await waitForCards("Ines Okafor: Incoming voice call");
  assert.ok(await automation.shortcuts.press(DECLINE));
  await waitFor("the call to be declined", () => byShortcut.outcome === "declined");
  await waitForCards();
  await user.shownPage("Inbox | Tidewater");
});

test("a card goes when the caller gives up, and an invitation opens the meeting without the microphone", async () => {
  calls.ring();
  await waitForCards("Ines Okafor: Incoming voice call");
  calls.cancel();
  await waitForCards();

  const { meeting_hash } = calls.invite();
  await waitForCards("Ines Okafor: Live meeting invite");
  await (await application.page("native-card.html")).click("button", { text: "Join" });
  const meeting = await application.page(
    ({ url, window }) => url.includes(`/meetings/${meeting_hash}/live`) && window !== undefined,
  );
  const capture = `navigator.mediaDevices.getUserMedia({ audio: true }).then(() => "live", ({ name }) => name)`;
  assert.equal(await meeting.evaluate(capture), "NotAllowedError");
  await (await user.rootPage()).click(".tab-close");
  await user.waitForTabs("");
});

test("a call accepted in its page gets the microphone in its tab", async () => {
  calls.ring({ kind: "video" });
  await home.click(".ringing button", { text: "Accept" });
  await leaveCall(await waitForCall("Your microphone and camera are on"));
});

test("the calls of two workspaces are stacked, and the shortcuts answer the newer one", async () => {
  await automation.windows.blur(windowId);
  const first = calls.ring();
  await waitForCards("Ines Okafor: Incoming voice call");
  const cards = await application.page("native-card.html");
  await cards.evaluate(`document.querySelector(".card").isKept = true`);
  const second = service.member("tidewater").calls.ring({ caller: "Bo Lind" });
  await waitForCards("Ines Okafor: Incoming voice call", "Bo Lind: Incoming voice call");
  await automation.shortcuts.press(DECLINE);
  await waitForCards("Ines Okafor: Incoming voice call");
  assert.ok(await cards.evaluate(`document.querySelector(".card").isKept`));
  await automation.shortcuts.press(DECLINE);
  await waitFor(
    "both calls to be declined",
    () => first.outcome === "declined" && second.outcome === "declined",
  );
});

test("quitting closes the cards", async () => {
  await automation.windows.blur(windowId);
  calls.ring();
  await waitForCards("Ines Okafor: Incoming voice call");
  const { length } = application.output;
  await application.quit();
  assert.doesNotMatch(application.output.slice(length), /native-card|incoming-call/);
});
