/*
 * Rings calls through the test service and answers them by card, by shortcut or in the page
 * itself. All tests but the Wayland one share the application started here, so they depend on
 * their order: the selected workspace, the open tabs and the window's focus carry over from one to
 * the next. A test that answers a call therefore closes the tab it opened, and the test that quits
 * the application has to stay last.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { assertAccessible } from "./support/accessibility.ts";
import { createCardDriver } from "./support/cards.ts";
import { waitForCall } from "./support/media/calls.ts";
import { findNotification } from "./support/notifications.ts";
import type { Page } from "./support/page.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const ACCEPT = "CommandOrControl+Shift+A";
const DECLINE = "CommandOrControl+Shift+D";

const application = await startSignedIn();
const { automation, service, waitFor } = application;
const user = createUser(application);
const cards = createCardDriver(application);
const { calls } = service.member("larkspur");
const windowId = (await automation.windows.list())[0]!.id;
const home = await application.shownPage(/^https:/);
// Without this wait, the first test could ring before the page has connected to hear of it.
await waitFor("the page to follow its member", () =>
  service.requests.some(({ url }) => url.endsWith("/ws/page")),
);
await home.evaluate(`fetch("/api/v1/web/contents").then(({ ok }) => ok)`);

/**
 * Ends the call and closes its tab, so that the next test starts without tabs and with the home
 * page focused.
 */
async function leaveCall(page: Page): Promise<void> {
  await page.click("button", { text: "Leave" });
  await (await user.rootPage()).click(".tab-close");
  await user.waitForTabs("");
  // The focus returns to the home page a little later, which would undo a test's `blur`.
  await home.waitFor("document.hasFocus()");
}

test("a call gets a card only while its page is out of view, and the shortcut accepts it", async () => {
  calls.ring();
  await home.waitFor(`!document.querySelector(".ringing").hidden`);
  // The focused page shows the ringing itself, so there is neither a card nor a shortcut.
  assert.equal(await cards.findCardPage(), undefined);
  assert.deepEqual(await automation.shortcuts.list(), []);

  // Losing the focus is enough to count as out of view, and regaining it removes the card although
  // the call still rings.
  await automation.windows.blur(windowId);
  await cards.waitForCards("Ines Okafor: Incoming voice call");
  await automation.windows.focus(windowId);
  // Without arguments, this waits until no card is left.
  await cards.waitForCards();
  // The shortcuts are taken from the system only while a card is there, and have to be given back
  // with it.
  assert.deepEqual(await automation.shortcuts.list(), []);

  await automation.windows.minimize(windowId);
  await cards.waitForCards("Ines Okafor: Incoming voice call");
  await assertAccessible(await cards.waitForCard("Incoming voice call"));
  assert.ok(await automation.shortcuts.press(ACCEPT));
  const page = await waitForCall(application, "Your microphone is on");
  await cards.waitForCards();
  // Accepting also has to bring the minimized window back, with the focus.
  assert.equal((await automation.windows.list()).find(({ id }) => id === windowId)!.focused, true);
  await leaveCall(page);
});

test("a call gets a card while a dialog covers its page, and its microphone once it is accepted", async () => {
  const root = await user.rootPage();
  // Opens the About dialog by the action its menu item sends. The window keeps the focus, so the
  // dialog alone is what hides the page.
  await root.evaluate(`desktopIpc.send("action-bus/action-forwarded", { type: "menu-bar/about-clicked" })`);
  await application.shownPage("overlay.html");
  calls.ring();
  await cards.answerCard("Ines Okafor: Incoming voice call", "Accept");
  await leaveCall(await waitForCall(application, "Your microphone is on"));
});

test("a call to another workspace than the selected one is declined by button and by shortcut", async () => {
  // The calls below go to Larkspur, whose page is out of view while Tidewater is selected, though
  // the window has the focus.
  await (await user.rootPage()).click(`[aria-label*="Tidewater"]`);
  await user.shownPage("Inbox | Tidewater");
  const byButton = calls.ring({ kind: "video", caller: "Tomás Ferreira" });
  await cards.answerCard("Tomás Ferreira: Incoming video call", "Decline");
  await waitFor("the call to be declined", () => byButton.outcome === "declined");
  await cards.waitForCards();

  const byShortcut = calls.ring();
  await cards.waitForCards("Ines Okafor: Incoming voice call");
  assert.ok(await automation.shortcuts.press(DECLINE));
  await waitFor("the call to be declined", () => byShortcut.outcome === "declined");
  await cards.waitForCards();
  // Declining must not switch to the workspace that was called.
  await user.shownPage("Inbox | Tidewater");
});

test("a card goes when the caller gives up, and an invitation opens the meeting without the microphone", async () => {
  // Tidewater is still selected from the test before, which is why this call to Larkspur gets a
  // card.
  calls.ring();
  await cards.waitForCards("Ines Okafor: Incoming voice call");
  calls.cancel();
  await cards.waitForCards();

  // The other workspace got the microphone for an earlier call, and keeps it.
  const root = await user.rootPage();
  // The invitation goes to Tidewater, so that workspace has to be out of view for its card to
  // appear.
  await root.click(`[aria-label*="Larkspur"]`);
  await user.shownPage("Inbox | Larkspur");
  const { meeting_hash } = service.member("tidewater").calls.invite();
  await cards.answerCard("Ines Okafor: Live meeting invite", "Join");
  const meeting = await application.shownPage(`/meetings/${meeting_hash}/live`);
  // A refusal becomes the error's name instead of a rejection, so the assertion can tell it from a
  // granted microphone, which gives "live".
  const capture = `navigator.mediaDevices.getUserMedia({ audio: true }).then(() => "live", ({ name }) => name)`;
  assert.equal(await meeting.evaluate(capture), "NotAllowedError");
  await root.click(".tab-close");
  await user.waitForTabs("");
  // Joining led away from Larkspur. The next test clicks in its home page, which has to be in view
  // again.
  await root.click(`[aria-label*="Larkspur"]`);
  await user.shownPage("Inbox | Larkspur");
});

test("a call accepted in its page gets the microphone in its tab", async () => {
  calls.ring({ kind: "video" });
  // The ringing is answered in the page, so no card takes part in granting the microphone and
  // camera.
  await home.click(".ringing button", { text: "Accept" });
  await leaveCall(await waitForCall(application, "Your microphone and camera are on"));
});

test("the calls of two workspaces are stacked, and the shortcuts answer the newer one", async () => {
  await automation.windows.blur(windowId);
  const first = calls.ring();
  await cards.waitForCards("Ines Okafor: Incoming voice call");
  const page = await cards.waitForCard("Incoming voice call");
  // Marks the element itself. The mark is lost if the card is built anew when the stack changes,
  // so finding it later proves that the first card stayed.
  await page.evaluate(`document.querySelector(".card").isKept = true`);
  const second = service.member("tidewater").calls.ring({ caller: "Bo Lind" });
  await cards.waitForCards("Ines Okafor: Incoming voice call", "Bo Lind: Incoming voice call");
  // Declines Bo Lind's call, the newer one. The shortcut then passes to the remaining card, which
  // the second press answers.
  await automation.shortcuts.press(DECLINE);
  await cards.waitForCards("Ines Okafor: Incoming voice call");
  assert.ok(await page.evaluate(`document.querySelector(".card").isKept`));
  await automation.shortcuts.press(DECLINE);
  await waitFor(
    "both calls to be declined",
    () => first.outcome === "declined" && second.outcome === "declined",
  );
});

test("on Wayland, a notification goes with the call's card, and a click shows the call", async () => {
  // Needs an application of its own, because the platform is fixed at the start. `await using`
  // ends it even if the test fails.
  await using desktop = await startSignedIn({
    platform: { wayland: true },
    arguments: ["--ozone-platform=wayland"],
  });
  const { notifications, shortcuts, windows } = desktop.automation;
  const { calls } = desktop.service.member("larkspur");
  const home = await desktop.shownPage(/^https:/);
  await desktop.waitFor("the page to follow its member", () =>
    desktop.service.requests.some(({ url }) => url.endsWith("/ws/page")),
  );
  const findCall = () => findNotification(desktop, "Incoming voice call");
  await windows.blur((await windows.list())[0]!.id);
  calls.ring();
  assert.equal((await findCall()).urgency, "critical");
  // The call is announced with a card and a notification here, but no shortcut is registered.
  assert.deepEqual(await shortcuts.list(), []);
  calls.cancel();
  await desktop.waitFor("the notification to go", async () => (await notifications.list()).length === 0);
  // A second call is needed, since the first notification went with the cancelled call.
  calls.ring();
  await notifications.click((await findCall()).id);
  await createCardDriver(desktop).waitForCards();
  // The click only brings the page to the front: the call must still be ringing there, not
  // accepted.
  await home.waitFor(`document.hasFocus() && !document.querySelector(".ringing").hidden`);
});

test("quitting closes the cards", async () => {
  await automation.windows.blur(windowId);
  calls.ring();
  await cards.waitForCards("Ines Okafor: Incoming voice call");
  // Only what is printed from here on counts, so earlier mentions of the cards cannot fail the
  // test.
  const { length } = application.output;
  await application.quit();
  assert.doesNotMatch(application.output.slice(length), /native-card|incoming-call/);
});
