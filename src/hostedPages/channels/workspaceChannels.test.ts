/*
 * Tests the workspace channels by calling their registered handlers directly with made-up events.
 * A fake runtime collects the handlers in a map, and they are registered once, at module load,
 * against one fake window. The tests therefore share that window, the foreground flag and the list
 * of opened tabs, and `showPage` resets the last two for each page it makes. The later part covers
 * moving a live session out of Home, with a fake history that records where the page was sent.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { mock, type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { type BrowserWindow, clipboard, shell } from "electron";
import { installMainRuntime } from "../../platform/mainRuntime.ts";
import { type TabNavigationRequest, tabNavigation } from "../../rootWindow/rootPage/tabNavigation.ts";
import {
  isUpdateCheckAvailableAtom,
  updateOperationStatusAtom,
} from "../../state/live/updateStatus.shared.ts";
import { UPDATES_CHECK_FOR_UPDATES_REQUESTED } from "../../store/actions.shared.ts";
import { desktopStore, listen } from "../../store/store.shared.ts";
import { HERE, loadTabs, TestPage, THERE } from "../../testing/testPages.ts";
import { takeLeavingAttempt } from "../../workspaceContents/pageConsent.ts";
import {
  consumeWorkspaceUserGesture,
  markWorkspaceUserGesture,
} from "../../workspaceContents/userGestures.ts";
import { registerWorkspaceIpcHandlers } from "./workspaceChannels.ts";

type Handler = (event: object, ...args: unknown[]) => unknown;

const handlers = new Map<string, Handler>();
/**
 * Stands in for both `handle` and `on`, so invoked, one-way and synchronous channels all end up in
 * the same map.
 */
const register = (channel: string, handler: Handler) => handlers.set(channel, handler);
// Has to come before `registerWorkspaceIpcHandlers` below, whose handlers are to land in this map.
installMainRuntime({ channels: { handle: register, on: register }, listPages: () => [] } as never);

const openedTabs: unknown[][] = [];
// Records the navigation instead of performing it. A test can then compare the workspace and URL
// of each opened tab.
mock.method(tabNavigation, "navigateTab", ({ serverReference, tabUrl }: TabNavigationRequest) => {
  openedTabs.push([serverReference, tabUrl]);
});
const window = Object.assign(new EventEmitter(), {
  isDestroyed: () => false,
  isMinimized: () => false,
  isNormal: () => false,
  isVisible: () => true,
  focus() {},
  show() {},
  webContents: { isDestroyed: () => false },
});
/**
 * An object rather than a plain boolean, because the handlers are registered once with a closure
 * that reads it at each request.
 */
const root = { isForeground: true };
registerWorkspaceIpcHandlers(window as unknown as BrowserWindow, () => root.isForeground);
loadTabs();

const SUBFRAME = { processId: 0, frameToken: "embedded" };
const CLIPBOARD = "server-view/write-text-to-clipboard";
const DIALOG = "workspace-view/can-show-dialog";
const OPEN = "server-view/open-url-in-new-tab";
const RECOVER = "server-view/recover-workspace-boot";
const UPDATE = "workspace/request-app-update";

/**
 * Shows a new page with a mocked session and puts the shared state back to its start. Call it
 * again only where losing the recorded tabs and a changed foreground flag does no harm.
 */
function showPage(t: TestContext, tabId?: string) {
  root.isForeground = true;
  openedTabs.length = 0;
  const page = new TestPage(t, tabId).show();
  const session = {
    clearCache: t.mock.fn(async () => {}),
    clearStorageData: t.mock.fn(async (_: object) => {}),
  };
  // Being `async`, it turns a handler's synchronous throw into a rejection, so callers can treat
  // both kinds of failure alike.
  const send = async (channel: string, ...args: unknown[]) =>
    handlers.get(channel)!({ sender: page, senderFrame: page.mainFrame }, ...args);
  return Object.assign(page, {
    session,
    send,
    /** Sends the request right after a user gesture. */
    click(channel: string, ...args: unknown[]) {
      // Sets the mark directly, not through the touch channel, so the gesture is there whether or
      // not the page would pass that channel's checks.
      markWorkspaceUserGesture(page.contents);
      return send(channel, ...args);
    },
  });
}

type Page = ReturnType<typeof showPage>;

test("a request that needs a gesture is refused for any other reason without spending it", async (t) => {
  // Refusals differ by channel: most answer `false`, preparing a call answers a null id, and
  // opening a tab rejects. The last column is true where the root window has to be in front.
  const requests: [channel: string, args: unknown[], refusal: unknown, needsForeground: boolean][] = [
    [CLIPBOARD, ["text"], false, true],
    ["workspace/open-capture-permission-settings", ["camera"], false, true],
    ["workspace/open-notification-settings", [], false, true],
    [UPDATE, [], false, true],
    ["outgoing-call/prepare", ["voice"], { intentId: null }, false],
    ["server-view/prepare-integration-oauth", [], false, false],
    [RECOVER, [HERE], false, false],
    [OPEN, [HERE], "Opening the workspace URL was declined", false],
  ];
  // Each obstacle is arranged after the page is shown, and so spoils a state that `showPage` has
  // just set up.
  const obstacles: Record<string, (page: Page, t: TestContext) => unknown> = {
    "another tab is active": (_page, t) => new TestPage(t, "other").show(),
    "the page shows another site": (page) =>
      Object.assign(page, { url: "https://evil.example/update-required" }),
    "the window is not in front": () => Object.assign(root, { isForeground: false }),
  };
  for (const [obstacle, arrange] of Object.entries(obstacles)) {
    await t.test(obstacle, async (t) => {
      const page = showPage(t, "update-required");
      arrange(page, t);
      for (const [channel, args, refusal, needsForeground] of requests) {
        // A channel that does not look at the window would admit the request here, so it has no
        // refusal to test.
        if (!root.isForeground && !needsForeground) continue;
        // The `catch` replaces an error by its message, which lets one comparison cover both
        // answers and rejections.
        assert.deepEqual(
          await page.click(channel, ...args).catch(({ message }) => message),
          refusal,
          channel,
        );
        // The gesture must have survived the refusal. Consuming it here also clears it, so the
        // next channel starts with only its own.
        assert.ok(consumeWorkspaceUserGesture(page.contents), channel);
      }
    });
  }
});

test("no channel serves a subframe", async (t) => {
  t.mock.method(console, "warn", () => {});
  const page = showPage(t);
  const event = { sender: page, senderFrame: SUBFRAME };
  const touch = "workspace-view/trusted-touch-gesture";
  handlers.get(touch)!(event);
  // The touch from the subframe has left no gesture behind. The same message from the main frame
  // then leaves one for the clipboard writes below.
  assert.equal(consumeWorkspaceUserGesture(page.contents), false);
  await page.send(touch);
  // The subframe's write is refused without spending the gesture, which is why the main frame's
  // write on the next line still succeeds.
  assert.equal(await handlers.get(CLIPBOARD)!(event, "text"), false);
  assert.equal(await page.send(CLIPBOARD, "text"), true);
  const question = { ...event, returnValue: undefined };
  // A synchronous channel answers through `returnValue`. For a subframe that is `null`, which
  // differs from the `false` that a main frame gets when a dialog may not be shown.
  handlers.get(DIALOG)!(question);
  assert.equal(question.returnValue, null);
  for (const [channel, handler] of handlers) {
    // These four ignore a subframe or give it a refusal value. Every other channel must throw or
    // reject.
    if ([touch, CLIPBOARD, DIALOG, "workspace:color-scheme-report"].includes(channel)) continue;
    await assert.rejects(async () => handler(event), /not permitted from subframe/, channel);
  }
});

test("a page may show a dialog only while the user can see its tab", (t) => {
  const page = showPage(t);
  const ask = () => {
    const question = { sender: page, senderFrame: page.mainFrame, returnValue: undefined };
    handlers.get(DIALOG)!(question);
    return question.returnValue;
  };
  assert.equal(ask(), true);
  // Replacing the method on the shared window works because the handler calls it anew at each
  // request. It is restored before the next step, so that the last refusal can come only from the
  // other tab.
  const { mock } = t.mock.method(window, "isVisible", () => false);
  assert.equal(ask(), false);
  mock.restore();
  new TestPage(t, "other").show();
  assert.equal(ask(), false);
});

test("a clipboard write answers false for too long a text or a failure, and a gesture serves once", async (t) => {
  t.mock.method(console, "warn", () => {});
  const page = showPage(t);
  // This text of 1,000,001 characters is refused before the gesture is looked at. The gesture is
  // therefore still there for "one" and gone for "two".
  assert.equal(await page.click(CLIPBOARD, "a".repeat(1_000_001)), false);
  assert.deepEqual([await page.send(CLIPBOARD, "one"), await page.send(CLIPBOARD, "two")], [true, false]);
  assert.equal(await clipboard.readText(), "one");
  // The click that follows brings a new gesture, so the `false` comes from the rejected write and
  // not from a spent gesture.
  t.mock.method(clipboard, "writeText", () => Promise.reject(new Error("The clipboard is locked")));
  assert.equal(await page.click(CLIPBOARD, "three"), false);
});

test("a workspace is in the foreground for all its tabs, while the window is", async (t) => {
  // The second page is shown over the first, so the page that asks is in a background tab
  // throughout the test.
  const [background, page] = [showPage(t, "other"), showPage(t)];
  const ask = () => background.send("server-view/is-workspace-foreground");
  assert.equal(await ask(), true);
  new TestPage(t, "a", THERE).show();
  assert.equal(await ask(), false);
  // Makes the asking page's workspace the active one again, so that only the window flag can cause
  // the next `false`.
  page.show();
  root.isForeground = false;
  assert.equal(await ask(), false);
});

test("a call prepared with a gesture opens its own meeting's tab without another, once", async (t) => {
  const page = showPage(t);
  const live = (meeting: string) => `${HERE}meetings/${meeting}/live?prejoin=skip&call=video`;
  const { intentId } = (await page.click("outgoing-call/prepare", "video")) as { intentId: string };
  // From here on the requests use `send`, as the gesture was spent on preparing the call. Binding
  // the call to meeting "m" is what admits its tab: the URL of "other" is declined without using
  // that up, the first request for "m" opens, and the second is declined.
  assert.deepEqual(await page.send("outgoing-call/bind", intentId, "m"), { accepted: true });
  await assert.rejects(page.send(OPEN, live("other")), /declined/);
  await page.send(OPEN, live("m"));
  await assert.rejects(page.send(OPEN, live("m")), /declined/);
  assert.deepEqual(openedTabs, [[HERE, live("m")]]);
});

test("only the update-required page starts an update check, or opens the store of a store build", async (t) => {
  const page = showPage(t, "update-required/");
  const onCheck = t.mock.fn();
  t.after(listen(UPDATES_CHECK_FOR_UPDATES_REQUESTED, onCheck));
  assert.equal(await page.click(UPDATE), false);
  desktopStore.set(isUpdateCheckAvailableAtom, true);
  // One gesture starts one check, so the request that follows without a click is refused.
  assert.deepEqual([await page.click(UPDATE), await page.send(UPDATE)], [true, false]);
  assert.equal(await showPage(t, "update-required/details").click(UPDATE), false);
  desktopStore.set(updateOperationStatusAtom, "unavailable");
  // The page has to be shown again because the details page above took its place as the active
  // one.
  assert.equal(await page.show().click(UPDATE), false);

  const open = t.mock.method(shell, "openExternal", async (_url: string) => {});
  // Electron sets `process.windowsStore` in a Windows Store build. The update status is still
  // "unavailable" here, yet the request now succeeds by opening the store.
  Object.assign(process, { windowsStore: true });
  t.after(() => Object.assign(process, { windowsStore: undefined }));
  assert.equal(await page.click(UPDATE), true);
  assert.match(open.mock.calls[0]!.arguments[0]!, /^ms-windows-store:/);
  // The single check comes from the first accepted click. Opening the store has not requested
  // another.
  assert.equal(onCheck.mock.callCount(), 1);
});

test("boot recovery needs the exact workspace URL, tries every step, and rests for 30 seconds", async (t) => {
  t.mock.timers.enable({ apis: ["Date"] });
  const warn = t.mock.method(console, "warn", () => {});
  const page = showPage(t);
  // Without its last character the URL no longer matches exactly. The refusal does not start the
  // rest period either, since the next click is accepted.
  assert.equal(await page.click(RECOVER, HERE.slice(0, -1)), false);
  // Fails only the first cache clear. Both storage clears must still run, the answer must still be
  // true, and one warning is logged.
  page.session.clearCache.mock.mockImplementationOnce(() => Promise.reject(new Error("Disk error")));
  assert.equal(await page.click(RECOVER, HERE), true);
  assert.deepEqual(
    page.session.clearStorageData.mock.calls.map((call) => call.arguments[0]),
    [{ storages: ["serviceworkers"] }, { storages: ["filesystem", "shadercache", "cachestorage"] }],
  );
  // The reload happens after the answer, so the test waits a turn before it looks at the recorded
  // loads.
  await nextTurn();
  assert.deepEqual([page.loads, warn.mock.callCount()], [["reload ignoring the cache"], 1]);
  // At 29,999 ms the request is refused and one millisecond later it is accepted, so the refusal
  // in between has not restarted the wait.
  t.mock.timers.tick(29_999);
  assert.equal(await page.click(RECOVER, HERE), false);
  t.mock.timers.tick(1);
  assert.equal(await page.click(RECOVER, HERE), true);
});

test("boot recovery outlasts a hanging clear, and reloads only the page that asked", async (t) => {
  type Change = (page: Page, t: TestContext) => unknown;
  const nothing = () => {};
  const navigate: Change = (page) => page.navigate();
  const switchTab: Change = (_page, t) => new TestPage(t, "other").show();
  // The first change is made while the cache clear hangs, the second between the answer and the
  // reload. A change during the clear turns the answer to `false`; a later one can only alter or
  // prevent the reload.
  const cases: [string, duringClear: Change, afterAnswer: Change, answer: boolean, loads: string[]][] = [
    ["nothing changes", nothing, nothing, true, ["reload ignoring the cache"]],
    ["it navigates meanwhile", navigate, nothing, false, []],
    ["the user leaves meanwhile", switchTab, nothing, false, []],
    ["it navigates just before the reload", nothing, navigate, true, []],
    ["the user leaves just before the reload", nothing, switchTab, true, ["reload"]],
  ];
  for (const [name, duringClear, afterAnswer, answer, loads] of cases) {
    await t.test(name, async (t) => {
      t.mock.timers.enable({ apis: ["setTimeout"] });
      t.mock.method(console, "warn", () => {});
      const page = showPage(t);
      // This promise never settles, so the request can finish only through the mocked timer.
      page.session.clearCache.mock.mockImplementation(() => new Promise(() => {}));
      // Awaiting here would block for good, because the clock moves only further down. The timer
      // has to be set during this call, as no turn passes before the tick.
      const request = page.click(RECOVER, HERE);
      duringClear(page, t);
      t.mock.timers.tick(15_000);
      assert.equal(await request, answer);
      afterAnswer(page, t);
      await nextTurn();
      assert.deepEqual(page.loads, loads);
    });
  }
});

const MOVE = "server-view/move-live-session-to-tab";
const LIVE = `${HERE}meetings/m/live`;

/** Puts the page at the end of a history of these URLs. Going back is recorded as "back". */
function visit(page: Page, ...urls: string[]): Page {
  const navigationHistory = {
    getActiveIndex: () => urls.length - 1,
    getEntryAtIndex: (index: number) => ({ url: urls[index] }),
    goToIndex: (index: number) => page.loads.push(`back to ${urls[index]}`),
  };
  // The last URL is both the page's own and the active history entry, as the hand-over compares
  // the request with the page's document.
  return Object.assign(page, { url: urls.at(-1), navigationHistory });
}

test("only an idle Home that shows a live session of its workspace hands it over", async (t) => {
  // A trailing slash, query, fragment or one more segment after `live` is accepted. Two more
  // segments are not.
  const paths = {
    "meetings/m/live/?call=voice#top": true,
    "rooms/r/live/stage/": true,
    "meetings/m": false,
    "meetings/m/lobby": false,
    "meetings/m/live/a/b": false,
  };
  const home = showPage(t);
  for (const [path, isMoved] of Object.entries(paths)) {
    assert.equal(await visit(home, HERE + path).send(MOVE, HERE + path), isMoved, path);
  }
  // Two of the five paths are live sessions, and each gave one opened tab and one load that took
  // Home away.
  assert.deepEqual([openedTabs.length, home.loads.length], [2, 2]);
  // Each of these is refused on its own ground: another workspace, a URL that differs from the
  // shown one, a page already in a meeting, and a tab other than Home.
  assert.equal(await visit(home, `${THERE}meetings/m/live`).send(MOVE, `${THERE}meetings/m/live`), false);
  assert.equal(await visit(home, LIVE).send(MOVE, `${LIVE}?other`), false);
  assert.equal(await home.joinMeeting().send(MOVE, LIVE), false);
  assert.equal(await visit(showPage(t, "tab"), LIVE).send(MOVE, LIVE), false);
});

test("Home goes back after a hand-over, unless that could lead into a meeting again", async (t) => {
  t.mock.timers.enable({ apis: ["Date"] });
  const home = showPage(t);
  const chat = `${HERE}chats`;
  // The time counts from the previous case, and each hand-over renews the stamp. After 9,999 ms
  // the same meeting is a repeat and Home loads the start page; 10,000 ms after that it may go
  // back again. The last three have no earlier entry, another live session, or another workspace
  // before the meeting.
  const cases: [history: string[], afterMs: number, load: string][] = [
    [[chat], 0, `back to ${chat}`],
    [[chat], 9999, HERE],
    [[chat], 10_000, `back to ${chat}`],
    [[], 10_000, HERE],
    [[`${HERE}rooms/r/live`], 10_000, HERE],
    [[THERE], 10_000, HERE],
  ];
  for (const [history, afterMs, load] of cases) {
    t.mock.timers.tick(afterMs);
    await visit(home, ...history, LIVE).send(MOVE, LIVE);
    // `splice(0)` empties the list as it reads it, so the check after the repeat sees only the
    // repeated load.
    assert.deepEqual(home.loads.splice(0), [load], `${history} after ${afterMs} ms`);
    // If `beforeunload` refuses, the user is asked and this runs. Otherwise two pages would be in the meeting.
    takeLeavingAttempt(home.contents)?.repeat();
    assert.deepEqual(home.loads.splice(0), [load]);
  }
});
