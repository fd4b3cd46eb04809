/*
 * Checks where the recorder opens: in the page that is shown, by loading its URL in the home tab,
 * or in a new tab. `RecorderPage` stands for the home tab and lets each test choose how it reacts
 * to being asked. Loads are recorded in the page and new tabs in `openedTabs`, so a test can also
 * show that neither happened. The root window and the tab navigation are replaced once, for all
 * tests.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { mock, type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import type { BrowserWindow } from "electron";
import { type TabNavigationRequest, tabNavigation } from "../../rootWindow/rootPage/tabNavigation.ts";
import { registerRootWindow } from "../../rootWindow/rootWindow.ts";
import { HOME_TAB_ID } from "../../servers/server.shared.ts";
import { NO_SCREEN_SHARING, publishNativeScreenSharingState } from "../../state/live/captureState.ts";
import { currentViewActions } from "../../state/settings/currentView.shared.ts";
import { HERE, loadTabs, TestPage, THERE } from "../../testing/testPages.ts";
import { openClipRecorder } from "./openClipRecorder.ts";

const RECORDER = `${HERE}?record=clip`;

const openedTabs: unknown[] = [];
// Records the tab instead of opening it. `setUp` empties the list, since it is shared by the
// tests.
mock.method(tabNavigation, "navigateTab", ({ serverReference, tabUrl }: TabNavigationRequest) => {
  openedTabs.push([serverReference, tabUrl]);
});
registerRootWindow(
  Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    isMinimized: () => false,
    isNormal: () => false,
    isVisible: () => true,
    focus() {},
    webContents: { isDestroyed: () => false },
  }) as unknown as BrowserWindow,
);

class RecorderPage extends TestPage {
  /** Called when the page is asked to open its recorder. */
  onAsked = () => {};
  wasAsked = false;

  send(channel: string): void {
    assert.equal(channel, "clip-recorder/open");
    this.wasAsked = true;
    this.onAsked();
  }
  /**
   * By default the answer comes from the main frame, the one sender that is accepted.
   */
  acknowledge(senderFrame: object = this.mainFrame): void {
    this.ipc.emit("clip-recorder/open-ack", { senderFrame });
  }
}

function setUp(t: TestContext) {
  // Only `setTimeout` is mocked. `settle` uses the real `setImmediate`, so pending promises can go
  // on while the clock stands still.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  t.mock.method(console, "warn", () => {});
  loadTabs();
  currentViewActions.selectServer(HERE);
  openedTabs.length = 0;
  const page = new RecorderPage(t, HOME_TAB_ID, HERE).show();
  /** Resolves once the launch is over, or 4 seconds after the page was asked. */
  async function open(): Promise<void> {
    const opened = openClipRecorder();
    // Lets the launch get as far as asking the page. If the clock moved before that, the 4 s timer
    // would be set too late to fire.
    await settle();
    t.mock.timers.tick(4000);
    await opened;
    await settle();
    // However the launch ended, it must not leave its listener on the page.
    assert.equal(page.ipc.listenerCount("clip-recorder/open-ack"), 0);
  }
  return { page, open };
}

test("leaves the recorder to the page if that answers, and otherwise loads it in the home tab", async (t) => {
  const { page, open } = setUp(t);
  for (const [name, onAsked, loads] of [
    ["answers", () => page.acknowledge(), []],
    ["a frame answers", () => page.acknowledge({ processId: 0, frameToken: "frame" }), [RECORDER]],
    ["is silent", () => {}, [RECORDER]],
    ["cannot be asked", () => assert.fail("Render frame was disposed"), [RECORDER]],
  ] as const) {
    page.loads.length = 0;
    page.onAsked = onAsked;
    await open();
    assert.deepEqual(page.loads, loads, name);
  }
});

for (const [name, state] of [
  ["loading", { isLoading: true }],
  ["crashed", { hasCrashed: true }],
] as const) {
  test(`replaces a ${name} page at once`, async (t) => {
    const { page } = setUp(t);
    Object.assign(page, state);
    // The clock is not moved here. If the page were asked, the launch would wait for the mocked
    // timer and not end.
    await openClipRecorder();
    await settle();
    assert.deepEqual([page.wasAsked, page.loads], [false, [RECORDER]]);
  });
}

test("opens the recorder in a tab if the home tab is closed or busy", async (t) => {
  const { page, open } = setUp(t);
  // A page in a meeting must not be navigated away, so its `loads` stay empty.
  page.joinMeeting();
  await open();
  page.destroy();
  await open();
  assert.deepEqual(
    [openedTabs, page.loads],
    [
      [
        [HERE, RECORDER],
        [HERE, RECORDER],
      ],
      [],
    ],
  );
});

test("does nothing while a clip is recorded, or if the user has moved on", async (t) => {
  const { page, open } = setUp(t);
  // A countdown already counts as a clip that is being recorded.
  publishNativeScreenSharingState(NO_SCREEN_SHARING, {
    recordingTake: { status: "countdown", elapsedMs: 0 },
    isPillBurnedIntoCapture: false,
  });
  await open();
  publishNativeScreenSharingState(NO_SCREEN_SHARING);
  assert.equal(page.wasAsked, false);

  // The page loses its document while it is asked and gives no answer. After the timeout the
  // launch finds that its page is no longer the same, and gives up instead of loading the
  // recorder.
  page.onAsked = () => page.navigate();
  await open();
  page.onAsked = () => currentViewActions.selectServer(THERE);
  await open();
  assert.deepEqual([openedTabs, page.loads], [[], []]);
});
