/*
 * Checks that workspaces whose pages were discarded still notify, count and ring through their
 * notifiers, and when a page has to be loaded again. The service sends messages and calls and
 * disturbs connections, while the tests move two clocks: the window's timers, which discard pages,
 * and the application's own clock, by which notifiers give up. All tests share one application and
 * run in order. Those that need workspaces without pages begin with leaveOtherWorkspaces, and each
 * fault is lifted within its test, so that the next one finds working connections.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MS_PER_MINUTE, MS_PER_SECOND } from "../src/lang/time.shared.ts";
import { createCardDriver } from "./support/cards.ts";
import { waitForCall } from "./support/media/calls.ts";
import { createMenuDriver } from "./support/menus.ts";
import { findNotification } from "./support/notifications.ts";
import { takeOverClock } from "./support/pageClock.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const ACCEPT = "CommandOrControl+Shift+A";

const application = await startSignedIn({ fixtures: ["movableClock"] });
const { automation, service, waitFor } = application;
const { rootPage, selectWorkspace } = createUser(application);
const { waitForCard, answerCard } = createCardDriver(application);
const window = await rootPage();
/**
 * From here on, the window's timers move ahead when a test advances them, which stands for long
 * waits.
 */
const advanceTimers = await takeOverClock(window);
const menu = createMenuDriver(application, { window: (await automation.windows.list())[0]!.id });
const tidewater = service.member("tidewater");
const [room] = tidewater.rooms as [(typeof tidewater.rooms)[0]];
/**
 * The fixture prints the address to which waitForNotifierToGiveUp posts its steps.
 */
const [, clock] = await application.waitForOutput(/Clock: (\S+)/);

/**
 * The dot after the label keeps a longer subdomain with the same beginning from being counted.
 */
const countPages = async (label: string) =>
  (await automation.pages.list()).filter(({ url }) => url.startsWith(`https://${label}.`)).length;
const readTitles = async () => (await automation.notifications.list()).map(({ title }) => title);

/**
 * The ring tone plays in a blank page of its own, so sound from a workspace's page does not count.
 */
const isRingToneAudible = async () =>
  (await automation.pages.list()).some(({ url, audible }) => url === "about:blank" && audible);

/** Waits for the page that an accepted call has opened, and closes it. */
async function leaveCall(state: string): Promise<void> {
  await (await waitForCall(application, state)).click("button", { text: "Leave" });
  // Closes the call's tab too, so that the next test does not start with it.
  await window.click(".workspace:not([hidden]) .tab-close");
}

/** A longer step would be taken for a sleep, after which the notifiers wait anew. */
const CLOCK_STEP_MS = 15 * MS_PER_SECOND;

/**
 * An open connection is not enough. It counts only once it has authenticated.
 */
const isNotifierConnected = (workspace: string) =>
  [...service.notifier.connections].some(
    ({ label, authentications }) => label === workspace && authentications > 0,
  );

/** Lets time pass until a workspace's notifier has given up, after 90 seconds without a connection. */
const waitForNotifierToGiveUp = (workspace: string, hasGivenUp: () => unknown) => {
  const others = ["larkspur", "tidewater", "emberoak"].filter((label) => label !== workspace);
  return waitFor(`the notifier of ${workspace} to give up`, async () => {
    // The others need real time to connect.
    if (others.every(isNotifierConnected))
      await fetch(clock!, { method: "POST", body: String(CLOCK_STEP_MS) });
    return hasGivenUp();
  });
};

/** Visits the other workspaces, and leaves them for longer than their pages are kept. */
async function leaveOtherWorkspaces(): Promise<void> {
  // Larkspur comes last and stays selected, so its page is kept while the other two are discarded.
  for (const name of ["Tidewater", "Ember", "Larkspur"]) await selectWorkspace(name);
  await waitFor("the pages to be discarded", async () => {
    await advanceTimers(10 * MS_PER_MINUTE);
    return (await countPages("tidewater")) + (await countPages("emberoak")) === 0;
  });
}

test("a workspace without a page still notifies and counts, and a click opens the message", async () => {
  await leaveOtherWorkspaces();
  tidewater.receiveMessage("The tide is **high**");
  const { id, title } = await findNotification(application, "The tide is high");
  assert.equal(title, `${room.name} · Ines Okafor`);
  tidewater.notify("Your report is due");
  await findNotification(application, "This is a sample announcement.");
  // Read after both notifications have appeared, so that the counts include them. The badge shows
  // the sum: 1 unseen and 2 unread give "3".
  const { unseen_count, unread_message_count } = tidewater.counts;
  const badge = `.side-bar li:nth-child(2) .badge`;
  await window.waitFor(
    `document.querySelector("${badge}")?.textContent === "${unseen_count + unread_message_count}"`,
  );
  // Shows that the notifications and the badge came about without loading the page.
  assert.equal(await countPages("tidewater"), 0);

  await automation.notifications.click(id);
  await application.shownPage(`/chats/${room.chat_room_hash}?messageId=`);
});

test("mutes, mentions and keywords are honoured, and reading elsewhere withdraws", async () => {
  const ember = service.member("emberoak");
  // Read with the first message.
  ember.setting = { mode: 2, keywords: ["Oven"] };
  ember.receiveMessage("not for you either");
  ember.receiveMessage("the **oven** is hot");
  await findNotification(application, "the oven is hot");
  ember.putRoom({ chat_room_hash: "muted", caller_muted_until: "2999-01-01T00:00:00Z" });
  ember.putRoom({ chat_room_hash: "mentions", caller_notification_mode: "mentions" });
  // The messages that must stay silent go out before the one that must appear. Once “for you” is
  // there, the earlier ones have had their turn, and their absence means something.
  ember.receiveMessage("muted", { chat_room_hash: "muted" });
  ember.receiveMessage("not for you", { chat_room_hash: "mentions" });
  ember.receiveMessage("for you", {
    chat_room_hash: "mentions",
    mentioned_user_hashes: [ember.user.userHash],
  });
  await findNotification(application, "for you");
  const readBodies = async () => (await automation.notifications.list()).map(({ body }) => body);
  // The pattern also covers “not for you either” from the start of the test. The wanted “for you”
  // does not match it.
  assert.deepEqual(
    (await readBodies()).filter((body) => /muted|not for/.test(body)),
    [],
  );
  // Marks the room as read at the service, as another device would. The application has to notice
  // and withdraw its notification.
  ember.readRoom("mentions");
  await waitFor("the notification to be withdrawn", async () =>
    (await readBodies()).every((body) => !body.includes("for you")),
  );
});

test("accepting a call opens its page with the microphone, and declining reaches the service", async () => {
  const { calls } = service.member("emberoak");
  // Rings for two minutes, so that the call does not run out while the lease changes hands.
  const declined = calls.ring({ ringsForMs: 2 * MS_PER_MINUTE });
  // The phone holds the lease first, so the ring tone here may start only when the lease is no
  // longer the phone's.
  calls.takeLease(declined, "phone");
  await waitFor("the ring tone", isRingToneAudible);
  assert.notEqual(declined.lease?.owner, "phone", "only one device rings at a time");
  await answerCard("Incoming voice call", "Decline");
  await waitFor("the call to be declined", () => declined.outcome === "declined");
  // Declining has to give up the lease as well as silence the tone, or the call would stay
  // claimed.
  await waitFor("the ring tone to stop", async () => !declined.lease && !(await isRingToneAudible()));

  const { meeting_hash } = calls.invite();
  await answerCard("Live meeting invite", "Dismiss");
  // Looks through all requests so far, and none may mention the meeting, neither when the
  // invitation arrives nor when it is dismissed.
  assert.ok(!service.requests.some(({ url }) => url.includes(meeting_hash)), "an invitation is silent");

  // A dialog that is open would keep the microphone from the call.
  await window.evaluate(`desktopIpc.send("action-bus/action-forwarded", { type: "menu-bar/about-clicked" })`);
  // Waits until the dialog is really open, so that the call arrives on top of it.
  await application.shownPage("overlay.html");
  calls.ring({ kind: "video" });
  await answerCard("Incoming video call", "Accept");
  await leaveCall("Your microphone and camera are on");
});

test("the shortcut accepts a call to a workspace without a page, unless the call has ended", async () => {
  await leaveOtherWorkspaces();
  const { calls } = tidewater;
  calls.ring();
  await waitForCard("Incoming voice call");
  // While the connection loses its traffic, the cancellation does not reach the application. The
  // card therefore stays, and the shortcut accepts a call that is already over.
  const restore = service.notifier.disturb("lose");
  calls.cancel();
  // Restored before the shortcut is pressed, so that the answer about the ended call can get
  // through.
  restore();
  // A card whose page starts too slowly has no shortcuts for a while.
  const accept = () => waitFor("the shortcut to be taken", () => automation.shortcuts.press(ACCEPT));
  await accept();
  await waitForCard("The call ended before you answered");

  calls.ring();
  await accept();
  await leaveCall("Your microphone is on");
});

test("after a sleep, a workspace tells once what it missed", async () => {
  await leaveOtherWorkspaces();
  await automation.power.raise("suspend");
  // Everything sent from here to the restore is lost on the way, so after the resume the
  // application has to ask for what it missed.
  const restore = service.notifier.disturb("lose");
  tidewater.receiveMessage("missed");
  tidewater.receiveMessage("missed too");
  tidewater.notify("Missed item");
  restore();
  await automation.power.raise("resume");
  await findNotification(application, "While you were away");
  const titles = await readTitles();
  // Both messages are in the same chat, which makes one chat, and the single notice makes one
  // notification. Exactly one such title proves that the summary is not repeated.
  assert.equal(titles.filter((title) => title === "New messages in 1 chat · 1 new notification").length, 1);
  // What the summary counts must not also appear on its own.
  assert.ok(!titles.includes("Missed item"));
});

test("a failed page reloads as soon as its workspace's notifier can connect again", async () => {
  await selectWorkspace("Larkspur");
  // The fault covers the whole host, so neither the page nor the notifier can connect again after
  // the disconnect.
  const restore = service.injectFault({ host: "larkspur.palvix.test" }, { kind: "reset" });
  service.notifier.disconnect("larkspur");
  await waitForNotifierToGiveUp("larkspur", () =>
    /disconnected too long[^}]*larkspur/.test(application.output),
  );
  await window.click('button[aria-label="Reload"]');
  await window.waitFor(`document.querySelector(".notice") !== null`);
  // Nothing is clicked after this, so the notice can only leave if the page reloads by itself.
  restore();
  await window.waitFor(`!document.querySelector(".notice")`);
});

test("pages come back when their notifiers fail, and when they are not loaded on demand", async () => {
  // Only the socket's path fails, so the page itself can still load and take the notifier's place.
  const restore = service.injectFault({ host: "tidewater.palvix.test", path: "/ws" }, { kind: "reset" });
  service.notifier.disconnect("tidewater");
  await waitForNotifierToGiveUp("tidewater", () => countPages("tidewater"));
  // Only the workspace whose notifier gave up gets its page back.
  assert.equal(await countPages("emberoak"), 0);
  // This error ends the notifier at once, so no time has to pass before the page appears.
  service.member("emberoak").send({ type: "error", data: { key: "FORBIDDEN_ACCESS" } });
  await waitFor("Ember & Oak's page", () => countPages("emberoak"));
  restore();

  // With the fault lifted, the notifier can take over again, so the page may be discarded as
  // before.
  await waitFor("Tidewater's page to be discarded", async () => {
    await advanceTimers(10 * MS_PER_MINUTE);
    return (await countPages("tidewater")) === 0;
  });
  // Turns loading on demand off. The page must then appear although nobody selects its workspace.
  await menu.pick("loadWorkspacesOnDemand");
  await waitFor("Tidewater's page", () => countPages("tidewater"));
});

test("a shown page reloads by itself three times, also if no notifier can replace it", async () => {
  await selectWorkspace("Larkspur");
  const page = await application.page(({ url, loading }) => url.includes("larkspur") && !loading);
  // The fault is limited to the page's own path, so its reloads fail while other paths of the host
  // are not affected.
  const path = await page.evaluate<string>("location.pathname");
  const restore = service.injectFault({ host: "larkspur.palvix.test", path }, { kind: "reset" });
  // Shifts what performance.now returns in the window, so that a countdown can be skipped. Each
  // call of skipMinute adds 60,000 ms, which makes 180,000 after the three rounds. The original is
  // bound because it would fail without its object.
  await window.evaluate(`(() => {
    const now = performance.now.bind(performance);
    let skipped = 0;
    performance.now = () => now() + skipped;
    globalThis.skipMinute = () => { skipped += 60_000; };
  })()`);
  await automation.pages.crash(page.id);
  // Each round waits for a countdown, ends it early and lets the reload fail, which starts the
  // next countdown. After the third, the notice with a plain button has to take its place.
  for (let reloads = 0; reloads < 3; reloads += 1) {
    await window.waitFor(`document.querySelector(".countdown") !== null`);
    await window.evaluate("skipMinute()");
    await window.waitFor(`!document.querySelector(".countdown")`);
  }
  await window.waitFor(`document.querySelector(".notice")?.innerText.includes("Still no luck")`);
  await window.waitFor(`document.querySelector(".notice button")?.innerText === "Reload"`);
  restore();
  await window.click(".notice button");
  await window.waitFor(`!document.querySelector(".notice")`);
});
