/*
 * Follows notifications on macOS from the page that shows them to the system and back. The
 * playground page raises them, the automation finds, clicks or answers them, and the playground's
 * results or the visible tabs show what arrived. All tests share one application, user and
 * playground and run in order, so a test that leads away from the playground has to bring it back
 * for the next one.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { findNotification, openSettingsFromBlockedCard } from "./support/notifications.ts";
import { openPlayground } from "./support/playground.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const application = await startSignedIn({ platform: "darwin" });
const { automation } = application;
const user = createUser(application);
const playground = await openPlayground(application);
const showHome = async () => (await user.rootPage()).click('[aria-label="Home"]');

test("a notification names its workspace, and a click brings its chat forward", async () => {
  await playground.click("notify");
  const { id, title, subtitle } = await findNotification(application, "The proofs are on your desk.");
  assert.deepEqual([title, subtitle], ["Ada Quill", "Larkspur Studio"]);
  // Another workspace is selected first, so the click has to switch back before the chat can show.
  await user.selectWorkspace("Tidewater");
  await automation.notifications.click(id);
  await user.waitForTabs("Harbour Museum *");
  await showHome();
  await playground.result("notify", /Clicked/);
});

test("a click on a message without a target shows the page that notified, which opens the chat", async () => {
  const window = await user.rootPage();
  // The second round starts with the notifying page at type-club, where the first has left it.
  for (const [room, body] of [
    ["type-club", "Do you have a minute?"],
    // By now, the page that notifies shows the first room.
    ["studio", "Lunch?"],
  ] as const) {
    // Brings a different page forward than the one that notifies, so that the click has something
    // to change.
    await window.click(".workspace:not([hidden]) .tab", { text: /Harbour Museum/ });
    await user.shownPage("/chats/harbour-museum");
    // The body is pasted into the source between double quotes, so it must not contain a double
    // quote or a backslash.
    await playground.page.evaluate(`{
      const notification = new Notification("Ada Quill", { body: "${body}" });
      notification.onclick = () => history.pushState(null, "", "/chats/${room}");
    }`);
    await automation.notifications.click((await findNotification(application, body)).id);
    await user.shownPage(`/chats/${room}`);
    await user.waitForTabs("Harbour Museum");
  }
  // The handlers above have moved this page to a chat, and the following tests need the playground
  // in it again.
  await openPlayground(application, playground.page);
});

test("a notification has its icon, and a pressed button and a reply reach the page", async () => {
  await playground.click("notify-actions");
  const { id, icon, actions } = await findNotification(application, "Shall we print them today?");
  // The first notification may have been shown before the icon had arrived.
  assert.match(icon, /^data:image\/png/);
  assert.deepEqual(actions, ["Print", "Wait"]);
  // Actions count from zero, so 1 presses “Wait”.
  await automation.notifications.pressAction(id, 1);
  await playground.result("notify-actions", /Pressed “Wait”/);
  await playground.click("notify-reply");
  const question = await findNotification(application, "Which paper would you take?");
  await automation.notifications.reply(question.id, "Matte");
  await playground.result("notify-reply", /Answered “Matte”/);
});

test("a service worker's chat link opens in the chat tab, and the page that it took returns", async () => {
  await playground.click("notify-worker");
  await user.shownPage("Harbour Museum");
  await playground.page.waitFor(`location.pathname === "/playground"`);
  await showHome();
});

test("of 40 messages at once, about 30 are shown", async () => {
  // Accepts 26 to 39 shown and at least one refused. “30 shown, 10 refused” passes, while “40
  // shown, 0 refused” fails.
  await playground.click("notify-burst");
  // The page's allowance of 30 may lack what the tests before have used, and grows by one a second.
  await playground.result("notify-burst", /(2[6-9]|3\d) shown, [1-9]\d* refused/);
});

test("if macOS blocks notifications, a card offers to open its settings", () =>
  openSettingsFromBlockedCard(application, playground, /Notifications-Settings/));
