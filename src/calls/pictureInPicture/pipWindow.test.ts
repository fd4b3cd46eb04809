/*
 * Exercises a picture-in-picture window from permission to closing, with the real opening,
 * registry and window code around a fake Electron window. A click or a background permit lets the
 * page authorize an open, the request turns that into window options, and the created window is
 * then shown or retired. Tests therefore call `authorize`, `request` and `create` in that order.
 * The clock moves only through `tick`, which also fires the code's timeouts.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTask } from "node:timers/promises";
import type { BrowserWindow, Rectangle, WebContents } from "electron";
import { registerRootWindow } from "../../rootWindow/rootWindow.ts";
import { currentViewAtom } from "../../state/settings/currentView.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { HERE, loadTabs, TestPage } from "../../testing/testPages.ts";
import { hasLiveOrUnverifiedMediaOwnership } from "../../workspaceContents/mediaOwnership.ts";
import { markWorkspaceUserGesture } from "../../workspaceContents/userGestures.ts";
import { setActiveKey } from "../../workspaceContents/workspaceContents.ts";
import {
  authorizePipWindowOpen,
  hasPipWindowOpenAuthorization,
  mintAutoPipOpenPermit,
} from "./pipAuthorization.ts";
import { handlePipWindowOpenRequest } from "./pipOpening.ts";
import { retirePictureInPicture, setUpPendingPipWindow } from "./pipWindow.ts";

const rootWindow = {
  once() {},
  isDestroyed: () => false,
  isVisible: () => true,
  isMinimized: () => false,
  getBounds: () => ({ x: 0, y: 0, width: 1000, height: 700 }),
};
registerRootWindow(rootWindow as unknown as BrowserWindow);

/** Records how it was shown and closed. */
class FakePipWindow extends EventEmitter {
  /**
   * An emitter, because the setup code attaches navigation and `dom-ready` listeners. No test
   * emits `dom-ready`, so the chrome is never injected.
   */
  readonly webContents = Object.assign(new EventEmitter(), {
    setWindowOpenHandler() {},
    isDestroyed: () => false,
    getURL: () => "about:blank",
  });
  readonly calls: string[] = [];
  bounds: Rectangle = { x: 0, y: 0, width: 460, height: 300 };
  #isDestroyed = false;

  isDestroyed = () => this.#isDestroyed;
  /**
   * Follows from the last recorded call: true after `show` or `showInactive`, false after `hide`
   * or before any call.
   */
  isVisible = () => this.calls.at(-1)?.startsWith("show") === true;
  isMinimized = () => false;
  isFocused = () => false;
  getBounds = () => this.bounds;
  getNormalBounds = () => this.bounds;
  setBounds = (bounds: Rectangle) => void Object.assign(this, { bounds });
  setAlwaysOnTop = () => {};
  setVisibleOnAllWorkspaces = () => {};
  show = () => void this.calls.push("show");
  showInactive = () => void this.calls.push("showInactive");
  hide = () => void this.calls.push("hide");
  /**
   * Only records the call and emits no `closed`, like a page that keeps its window open. The
   * forced `destroy` after the grace period can thus be observed.
   */
  close = () => void this.calls.push("close");

  /**
   * Sets the flag before emitting, so that `closed` listeners, such as the registry's that frees
   * the opener's slot, already see a destroyed window.
   */
  destroy(): void {
    this.#isDestroyed = true;
    this.calls.push("destroy");
    this.emit("closed");
  }
}

function setUp(t: TestContext) {
  // `setImmediate` stays real. A page that has opened nothing counts as last opened at 0, so the
  // clock starts far beyond the 400 ms cooldown.
  t.mock.timers.enable({ apis: ["setTimeout", "Date"], now: 1_000_000 });
  loadTabs();
  desktopStore.set(currentViewAtom, { url: HERE });
  const page = new TestPage(t).show();
  Object.assign(page.mainFrame, { url: page.url });
  // Keeps the URL of this moment. A test that later changes `page.url` leaves the referrer at the
  // old document.
  const referrer = { url: page.url, policy: "default" } as const;
  // The registry's maps outlive a test, so the page's pending open and window are dropped here.
  t.after(() => retirePictureInPicture(page.contents));

  const authorize = (senderFrame: object = page.mainFrame) =>
    authorizePipWindowOpen({ sender: page.contents, senderFrame: senderFrame as WebContents["mainFrame"] });
  const request = (features = "width=460,height=300") =>
    handlePipWindowOpenRequest(page.contents, { features, referrer });
  return {
    page,
    authorize,
    request,
    tick: (ms: number) => t.mock.timers.tick(ms),
    click: () => markWorkspaceUserGesture(page.contents),
    leaveTab() {
      setActiveKey(null);
      mintAutoPipOpenPermit(page.contents);
    },
    create(): FakePipWindow {
      const window = new FakePipWindow();
      setUpPendingPipWindow(page.contents, window as unknown as BrowserWindow, referrer);
      return window;
    },
  };
}

type Page = ReturnType<typeof setUp>;

for (const [name, prepare, isAuthorized] of [
  ["a click", ({ click }) => click(), true],
  ["nothing", () => {}, false],
  ["a click long ago", ({ click, tick }) => [click(), tick(5001)], false],
  ["a click before the user left", ({ click }) => [click(), setActiveKey(null)], false],
  ["leaving the tab in a meeting", ({ page, leaveTab }) => [page.joinMeeting(), leaveTab()], true],
  ["leaving the tab without a call", ({ leaveTab }) => leaveTab(), false],
  [
    "a permit that has expired",
    ({ page, leaveTab, tick }) => [page.joinMeeting(), leaveTab(), tick(5001)],
    false,
  ],
  [
    "a permit of another document",
    ({ page, leaveTab }) => [page.joinMeeting(), leaveTab(), Object.assign(page, { url: `${page.url}x` })],
    false,
  ],
  [
    "a permit after the user's return",
    ({ page, leaveTab }) => [page.joinMeeting(), leaveTab(), page.show()],
    false,
  ],
] as [string, (page: Page) => unknown, boolean][]) {
  test(`${name} ${isAuthorized ? "authorizes one window" : "authorizes no window"}`, (t) => {
    const page = setUp(t);
    prepare(page);
    assert.equal(page.authorize(), isAuthorized);
    // A click or permit is good for one authorization, so the second call fails even where the
    // first succeeded.
    assert.equal(page.authorize(), false);
  });
}

test("refuses a subframe, and a request without an authorization or after two seconds", (t) => {
  const { page, authorize, request, click, tick } = setUp(t);
  click();
  assert.equal(authorize({ processId: page.id, frameToken: "child" }), false);
  assert.equal(request(), undefined);
  // Still succeeds without a new click, so the refused subframe did not use up the gesture.
  assert.equal(authorize(), true);
  tick(2001);
  assert.equal(hasPipWindowOpenAuthorization(page.contents), false);
  assert.equal(request(), undefined);
});

test("limits the size to the display, and lets the page set nothing else", (t) => {
  const { authorize, request, click } = setUp(t);
  click();
  authorize();
  const { width, height, frame } = request("width=100,height=9000,frame=yes")!;
  // 100 is raised to the width in `PIP_MIN_SIZE`.
  assert.equal(width, 320);
  assert.ok(height! > 328 && height! < 9000);
  assert.equal(frame, false);
});

test("shows a window opened by a click with the focus, and the next only after the first has closed", (t) => {
  const { page, authorize, request, create, click, tick } = setUp(t);
  const open = () => {
    click();
    return authorize() && request() !== undefined;
  };
  assert.equal(open(), true);
  const window = create();
  assert.deepEqual(window.calls, []);
  // No 'ready-to-show' comes.
  tick(1200);
  // The 1200 ms fallback has shown it.
  assert.deepEqual(window.calls, ["show"]);
  // Passes both the 400 ms cooldown and the 2000 ms grace, so the refusal below rests on the
  // window having been shown.
  tick(10_000);
  assert.equal(open(), false);
  window.destroy();
  assert.equal(hasLiveOrUnverifiedMediaOwnership(page.id), false);
  assert.equal(open(), true);
});

test("shows a window that opened by itself without the focus, unless the user has returned", (t) => {
  const { page, authorize, request, create, leaveTab, tick } = setUp(t);
  page.joinMeeting();
  for (const [hasReturned, expected] of [
    [false, ["showInactive"]],
    [true, ["hide", "close", "destroy"]],
  ] as const) {
    leaveTab();
    assert.equal(authorize() && request() !== undefined, true);
    const window = create();
    if (hasReturned) page.show();
    window.emit("ready-to-show");
    // Equals the close grace, so the retired window is destroyed in the second round. In the first
    // it also passes the 1200 ms fallback, which must not show the window again.
    tick(1500);
    assert.deepEqual(window.calls, expected);
    window.destroy();
  }
});

test("closes a window that is created too late or for another document, and lets its opener know", async (t) => {
  const { page, authorize, request, create, click, tick } = setUp(t);
  for (const intervene of [() => tick(2001), () => Object.assign(page, { url: `${page.url}x` })]) {
    tick(1000);
    click();
    assert.equal(authorize() && request() !== undefined, true);
    assert.equal(hasLiveOrUnverifiedMediaOwnership(page.id), true);
    // After 2001 ms the authorization has expired, but the registry's 30 s timeout has not yet
    // removed the pending open. The setup itself must refuse the window.
    intervene();
    const window = create();
    assert.deepEqual(window.calls, []);
    // The refused window is retired in a `setImmediate` queued during `create`, which runs before
    // this one resolves.
    await nextTask();
    // No `destroy` follows, because the mocked clock stands still during the grace period.
    assert.deepEqual(window.calls, ["hide", "close"]);
    // Ownership ended with the pending open. The window was never registered, so this needs no
    // `closed` event.
    assert.equal(hasLiveOrUnverifiedMediaOwnership(page.id), false);
  }
});
