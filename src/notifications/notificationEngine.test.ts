/*
 * Runs the notification engine against a simulated notification centre and a mocked clock, from
 * the admission of a request to the click, reply or close that ends it. Each test builds its own
 * engine and reads the outcome from the notifications on screen, the events sent back to the page,
 * or the store actions that a click causes. `takeEvents` and `takeActions` empty what they return,
 * so a bare call discards what came before. The history of shown notifications may already hold
 * entries, so sounds are counted from a length noted at the start.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { webFrameMain } from "electron";
import { claimTerminalAction, releaseTerminalAction } from "../lifecycle/terminalAction.ts";
import { tabNavigation } from "../rootWindow/rootPage/tabNavigation.ts";
import { SERVER_TAB_REMOVED } from "../store/actions.shared.ts";
import { getState, internalDispatch } from "../store/store.shared.ts";
import {
  createTestNotifications,
  settle,
  shownNotifications,
} from "../testing/notifications/testNotifications.ts";
import { HERE, readTabs, type TestPage, THERE } from "../testing/testPages.ts";
import { forgetPage } from "../workspaceContents/workspaceContents.ts";

const ICON =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

/** Without the line that names the workspace. */
const readBodies = () => shownNotifications.list().map(({ body }) => body.split("\n").at(-1));
/** The number of notifications shown since `count`, and whether each made a sound. */
const readSounds = (count: number) =>
  shownNotifications
    .readHistory()
    .slice(count)
    .map(({ silent }) => !silent);

test("refuses what is malformed, too frequent or repeated", async (t) => {
  const { notify, takeEvents, advance } = createTestNotifications(t);
  // Each request breaks one rule. The nested `data` reaches its innermost object at depth 4, where
  // only plain values are still accepted. The three strings of 8000 are each below the 8192
  // allowed for one string, but together exceed the 16,384 allowed for the request.
  for (const request of [
    { title: " " },
    { colour: "red" },
    { vibrate: Array(33).fill(1) },
    { data: { a: { b: { c: { d: {} } } } } },
    { data: Array(3).fill("x".repeat(8000)) },
    { actions: [{ title: "Open", run: "calc" }] },
  ]) {
    assert.equal(await notify(request), undefined, JSON.stringify(request).slice(0, 80));
  }
  assert.ok(await notify({ body: "1" }));
  assert.equal(await notify({ body: "1" }), undefined);
  await advance(2000);
  assert.ok(await notify({ body: "1" }));
  takeEvents();

  // With the request accepted just before, these 29 make 30. The next one still resolves to an id,
  // because the rate limit acts after admission and reaches the page only as an error event. One
  // second later there is room for another.
  for (let count = 0; count < 29; count += 1) assert.ok(await notify({ body: `burst ${count}` }));
  assert.ok(await notify({ body: "too much" }));
  assert.deepEqual(takeEvents().slice(-2), ["show", "error rate-limited"]);
  await advance(1000);
  assert.ok(await notify({ body: "later" }));
  assert.deepEqual(takeEvents(), ["show"]);

  // The times recorded so far now lie 15 minutes in the future. Neither the rate limit nor the
  // check for repeats may hold requests back until the clock catches up, which is why the body
  // "later" is used a second time.
  t.mock.timers.setTime(Date.now() - 900_000);
  await notify({ body: "clock set back" });
  await advance(1000);
  takeEvents();
  assert.ok(await notify({ body: "later" }));
  assert.deepEqual(takeEvents(), ["show"]);
});

test("shows text that looks like markup as it was written", async (t) => {
  const { notify } = createTestNotifications(t);
  // The first text would lose its middle if tags were stripped, and the second would change if
  // entities were decoded.
  const texts = ["I <3 this & call me before 5", "Use &lt;b> for <b>bold</b> text"];
  for (const body of texts) await notify({ body });
  assert.deepEqual(readBodies(), texts);
});

test("stops examining a request as soon as it exceeds the size limit", async (t) => {
  const { notify } = createTestNotifications(t);
  let reads = 0;
  let data: unknown = {
    get leaf() {
      reads += 1;
      return 0;
    },
  };
  // Three levels of 64 references to one object take little memory but give 64 × 64 × 64 = 262,144
  // paths to `leaf`. Each leaf object is 10 characters of JSON, so a check that stops at the limit
  // reads it some 1,500 times.
  for (let level = 0; level < 3; level += 1) data = Array(64).fill(data);
  assert.equal(await notify({ data }), undefined);
  assert.ok(reads < 16_384, `${reads} values were read`);
});

test("a tagged request updates the earlier one in place, and shows it again at most every 1.5 s", async (t) => {
  const { notify, takeEvents, advance } = createTestNotifications(t);
  const shownBefore = shownNotifications.readHistory().length;
  const id = await notify({ tag: "room", body: "1" });
  assert.equal(id, `${HERE}:room`);
  // Updates that arrive within 1.5 s are merged: "2" never reaches the screen, and at 1500 ms only
  // "3" is shown, with the sound that its `renotify` asks for. The update to "4" comes 1.5 s after
  // that, so it is shown at once, but silently.
  assert.equal(await notify({ tag: "room", body: "2" }), id);
  await notify({ tag: "room", body: "3", renotify: true });
  assert.deepEqual(readBodies(), ["1"]);
  await advance(1500);
  assert.deepEqual([readBodies(), readSounds(shownBefore)], [["3"], [true, true]]);
  await advance(1500);
  await notify({ tag: "room", body: "4" });
  assert.deepEqual([readBodies(), readSounds(shownBefore)], [["4"], [true, true, false]]);
  assert.deepEqual(takeEvents(), ["show", "show", "show"]);
});

test("a notification that was shown again can be dismissed at once", async (t) => {
  const { notify, takeEvents, advance } = createTestNotifications(t);
  await notify({ tag: "room", body: "1" });
  await advance(1500);
  await notify({ tag: "room", body: "2" });
  // Showing a notification again makes the OS report a close of its own, which the page must not
  // see. A dismissal right afterwards must not be mistaken for that one.
  shownNotifications.close(shownNotifications.list()[0]!.id);
  assert.deepEqual(takeEvents(), ["show", "show", "close"]);
});

test("a message alerts again if the user has answered the one that it updates or replaces", async (t) => {
  const { notify, advance } = createTestNotifications(t, { platform: "darwin" });
  const shownBefore = shownNotifications.readHistory().length;
  await notify({ tag: "room", body: "Lunch?", canReply: true });
  // The empty change repeats the same text and updates the notification in place, while the icon
  // forces a new one. Neither asks for `renotify`, so the sound comes from the reply having
  // answered the earlier message.
  for (const change of [{}, { icon: ICON }]) {
    // Moves past the 3 s in which the workspace may sound only once, which would otherwise silence
    // the next message.
    await advance(3000);
    shownNotifications.reply(shownNotifications.list()[0]!.id, "Yes");
    await notify({ tag: "room", body: "Lunch?", canReply: true, ...change });
  }
  assert.deepEqual([readBodies(), readSounds(shownBefore)], [["Lunch?"], [true, true, true]]);
});

test("another icon replaces the notification, which its page does not see close", async (t) => {
  const { notify, takeEvents } = createTestNotifications(t);
  await notify({ tag: "room", body: "1" });
  await notify({ tag: "room", body: "2", icon: ICON });
  assert.deepEqual([readBodies(), shownNotifications.list()[0]!.icon !== ""], [["2"], true]);
  // The old native notification is closed when its replacement appears, but to the page it is
  // still the same id, so no "close" is sent.
  assert.deepEqual(takeEvents(), ["show", "show"]);
});

test("one workspace makes at most one sound in 3 s", async (t) => {
  const { notify, notifierSource, advance } = createTestNotifications(t);
  const shownBefore = shownNotifications.readHistory().length;
  const there = { notifierWorkspace: { serverReference: THERE, serverUrl: THERE } };
  await notify({ body: "1" });
  // A page and a notifier of the same workspace share one limit, so this one is silent, while the
  // other workspace sounds at the same moment.
  await notify({ body: "2" }, notifierSource);
  await notify({ body: "3" }, there);
  await advance(3000);
  await notify({ body: "4" });
  assert.deepEqual(readSounds(shownBefore), [true, false, true, true]);
});

test("closes a notification only after the user could read it", async (t) => {
  const {
    notify,
    takeEvents,
    advance,
    closeNotificationWithMinimumLifetime: close,
  } = createTestNotifications(t);
  for (const [request, lifetime] of [
    [{ body: "no target" }, 2000],
    [{ body: "target", url: "/chats/7" }, 5000],
  ] as const) {
    const id = (await notify(request))!;
    await advance(500);
    close(id);
    // The lifetime runs from when the notification was shown, not from the close. For 2000 ms, 500
    // + 1499 stops at 1999, where it must still be there, and one more millisecond removes it.
    await advance(lifetime - 501);
    assert.equal(readBodies().length, 1);
    await advance(1);
    assert.deepEqual([readBodies(), takeEvents()], [[], ["show", "close"]]);
  }
});

test("a close holds although the notification was updated before, but not if it is updated later", async (t) => {
  const { notify, advance, closeNotificationWithMinimumLifetime: close } = createTestNotifications(t);
  const id = (await notify({ tag: "room", body: "1" }))!;
  await notify({ tag: "room", body: "2" });
  close(id);
  // The waiting update to "2" is shown again here, between the close request and its deadline. It
  // must neither cancel the close nor restart the 2000 ms, which end 500 ms later.
  await advance(1500);
  await advance(500);
  assert.deepEqual(readBodies(), []);

  await notify({ tag: "room", body: "3" });
  close(id);
  // Even an update with the same text shows that the page still wants the notification, so it
  // cancels the pending close. The 5000 ms below are well beyond the time at which that close was
  // due.
  await notify({ tag: "room", body: "3" });
  await advance(5000);
  assert.deepEqual(readBodies(), ["3"]);
});

test("a close cancels a notification that is still waiting for its icon", async (t) => {
  const { handleCreateEvent, pageSource, closeNotificationWithMinimumLifetime } = createTestNotifications(t);
  // The id is returned before the icon is ready, so the close finds a record without a native
  // notification. It has to stop the creation that is still under way.
  const id = await handleCreateEvent({ title: "Ada", icon: ICON }, pageSource);
  closeNotificationWithMinimumLifetime(id!);
  await settle();
  assert.deepEqual(readBodies(), []);
});

test("evicts the oldest of 100 notifications", async (t) => {
  const { notify, advance } = createTestNotifications(t);
  // The loop sends 101 requests, so "0" is evicted and "1" becomes the oldest. The second between
  // them keeps the rate limit out of the way.
  for (let count = 0; count <= 100; count += 1) {
    await notify({ body: `${count}` });
    await advance(1000);
  }
  assert.deepEqual([readBodies().length, readBodies()[0]], [100, "1"]);
});

test("a shutdown closes all notifications except Windows toasts, and nothing is shown after it", async (t) => {
  for (const [platform, remaining] of [
    ["darwin", 0],
    ["win32", 1],
  ] as const) {
    await t.test(platform, async (t) => {
      const { notify, prepareNotificationsForShutdown } = createTestNotifications(t, { platform });
      await notify({ body: "before" });
      prepareNotificationsForShutdown();
      assert.equal(readBodies().length, remaining);
      assert.equal(await notify({ body: "after" }), undefined);
    });
  }
  const { notify, registry } = createTestNotifications(t);
  // A claimed terminal action blocks requests only until it is released, unlike the engine's own
  // shutdown, which is final. The size of 1 at the end shows that the refused request left no
  // record behind.
  claimTerminalAction("quit");
  assert.equal(await notify({}), undefined);
  releaseTerminalAction("quit");
  assert.ok(await notify({}));
  assert.equal(registry.notificationStates.size, 1);
});

test("names the workspace where there are several", async (t) => {
  const { notify } = createTestNotifications(t, { platform: "darwin" });
  await notify({ subtitle: "Kitchen" });
  assert.equal(shownNotifications.list()[0]!.subtitle, "here.example — Kitchen");
});

test("a Windows toast keeps its page's events after it has moved to the action centre", async (t) => {
  const { notify, takeEvents, advance } = createTestNotifications(t, { platform: "win32" });
  await notify({ actions: [{ title: "Join" }], canReply: true });
  const { id, actions } = shownNotifications.list()[0]!;
  // A toast that times out has only left the screen, so the page gets no "close" yet and the click
  // still reaches it. The "close" follows after the click.
  shownNotifications.close(id, "timedOut");
  shownNotifications.click(id);
  await advance(120);
  assert.deepEqual([actions, takeEvents()], [["Join"], ["show", "click", "close"]]);
});

const FOCUS = ["side-bar/server-selected", "workspace-view/focus-requested"];
/**
 * The tab action goes between the other two, so the expected order is to select the workspace,
 * then open or activate the tab, then move the focus.
 */
const OPENS = FOCUS.toSpliced(1, 0, "server/tab/added");
const ACTIVATES = FOCUS.toSpliced(1, 0, "server/tab/activated");

// A star marks the active tab. A target may also come from `data`, and its trailing slash does not
// keep it from matching the open tab. A target on another site is not opened, and a notifier
// without a target has no tab to return to, so both only focus the workspace.
test("a click leads to the target, to the page that notified, or to the workspace", async (t) => {
  type Case = [name: string, tabs: string[], request: object, actions: string[], isFromNotifier?: boolean];
  const cases: Case[] = [
    ["a new tab for the target", ["notes*"], { url: "/boards/3" }, OPENS],
    ["the target's tab", ["notes*", "boards"], { data: { url: `${HERE}boards/` } }, ACTIVATES],
    ["another site's target", ["notes*"], { url: "https://elsewhere.example/" }, FOCUS],
    ["no target", ["notes*"], {}, ACTIVATES],
    ["a notifier's target", ["notes*"], { url: "/chats/7" }, OPENS, true],
    ["a notifier without target", ["notes*"], {}, FOCUS, true],
  ];
  for (const [name, tabs, request, expected, isFromNotifier] of cases) {
    await t.test(name, async (t) => {
      const { notify, notifierSource, pageSource, takeActions } = createTestNotifications(t, { tabs });
      await notify(request, isFromNotifier ? notifierSource : pageSource);
      takeActions();
      shownNotifications.click(shownNotifications.list()[0]!.id);
      assert.deepEqual(takeActions(), expected);
    });
  }
});

test("a click leads back to the meeting that the user is in, and does not load it again", async (t) => {
  const { notify, notifierSource, page } = createTestNotifications(t, { tabs: ["call", "notes*"] });
  // The address of the running meeting is longer than the target, so the tab must be recognised
  // without an exact match. The target must not be waiting to load either, as that would replace
  // the page that holds the call.
  page.joinMeeting().url = `${HERE}meetings/7/live`;
  const url = `${HERE}meetings/7`;
  await notify({ url }, notifierSource);
  shownNotifications.click(shownNotifications.list()[0]!.id);
  assert.deepEqual([readTabs(), tabNavigation.getWaitingUrls().includes(url)], [["call*", "notes"], false]);
});

test("a click on a message without a target leads to its chat once the page that notified is gone", async (t) => {
  const returnRoute = { href: `${HERE}chats/7`, isReturnRoute: true };
  const close = (page: TestPage) => {
    page.destroy();
    forgetPage(page.id);
  };
  // A return route counts only once the document that notified is gone, so "shown" ignores it and
  // goes back to the notes tab. A reload already counts as gone, although the tab is still there.
  // Without a route, the click falls back to the tab's own chat, or else to the chat overview.
  for (const [name, tabs, request, leave, expected] of [
    ["shown", ["notes", "boards*"], returnRoute, () => {}, "notes"],
    ["reloaded", ["notes", "boards*"], returnRoute, (page) => page.navigate(), "chats/7"],
    ["discarded", ["notes", "boards*"], returnRoute, close, "chats/7"],
    ["discarded without a route", ["notes", "boards*"], {}, close, "chats"],
    ["discarded chat without a route", ["chats/7", "chats/8*"], {}, close, "chats/7"],
  ] as [string, string[], object, (page: TestPage) => void, string][]) {
    await t.test(name, async (t) => {
      const { notify, page } = createTestNotifications(t, { tabs });
      await notify(request);
      leave(page);
      shownNotifications.click(shownNotifications.list()[0]!.id);
      const shown = getState().servers[0]!.tabs!.find(({ active }) => active);
      assert.equal(shown?.url, HERE + expected);
    });
  }
});

test("a reply or a pressed button opens the target if the page is no longer there to handle it", async (t) => {
  const leave = {
    "frame gone": (t: TestContext) => void t.mock.method(webFrameMain, "fromId", () => undefined),
    // Chromium may reuse the frame, so that it is still found by its id.
    reloaded: (_: TestContext, page: TestPage) => page.navigate(),
  };
  for (const [name, leavePage] of Object.entries(leave)) {
    await t.test(name, async (t) => {
      const { notify, page, takeActions, takeEvents } = createTestNotifications(t, { platform: "darwin" });
      const request = { url: "/chats/7", canReply: true, actions: [{ title: "Join" }] };
      // Two notifications are needed, because answering one uses it up. The reply to the first
      // opens a tab for the target, and the button on the second finds that tab and activates it.
      // The page gets no event for either.
      for (const body of ["1", "2"]) await notify({ ...request, body });
      takeActions();
      takeEvents();
      leavePage(t, page);
      const [first, second] = shownNotifications.list();
      shownNotifications.reply(first!.id, "Yes");
      assert.deepEqual(takeActions(), OPENS);
      shownNotifications.pressAction(second!.id, 0);
      assert.deepEqual([takeActions(), takeEvents()], [ACTIVATES, []]);
    });
  }
});

test("clicks share the chat tab that the first one opens, unless the user has closed it", async (t) => {
  const { notify, notifierSource, takeActions } = createTestNotifications(t);
  for (const room of ["7", "8", "9"]) await notify({ body: room, url: `/chats/${room}` }, notifierSource);
  takeActions();
  const [first, second, third] = shownNotifications.list();
  shownNotifications.click(first!.id);
  const { id: tabId } = getState().servers[0]!.tabs!.at(-1)!;
  // Stands for the user closing the shared tab. The second click must notice that the remembered
  // tab is gone and add a new one, which the third click then reuses although its room differs.
  internalDispatch({ type: SERVER_TAB_REMOVED, payload: { serverUrl: HERE, tabId } });
  shownNotifications.click(second!.id);
  shownNotifications.click(third!.id);
  assert.deepEqual(
    takeActions().filter((type) => type.startsWith("server/tab")),
    ["server/tab/added", "server/tab/removed", "server/tab/added", "server/tab/activated"],
  );
});
