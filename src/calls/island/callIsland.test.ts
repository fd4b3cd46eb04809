/*
 * Drives a real `CallIsland` and `LiveCalls` with fake windows, a mocked clock and a mocked
 * cursor. `report` stores a call, `LiveCalls` tells the island, and the island acts on the newest
 * fake window, whose state the tests then read. A fake window is not ready until the test calls
 * `load`, so nothing is shown before that.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { type Point, type Rectangle, screen } from "electron";
import type { NotchedDisplay } from "../../platform/nativeHelpers/notchProbe.ts";
import { loadTabs, TestPage, THERE } from "../../testing/testPages.ts";
import { sanitizeActiveCall } from "./activeCall.ts";
import { CallIsland } from "./callIsland.ts";
import { type CallIslandState, getIslandWindowSize } from "./islandProtocol.shared.ts";
import type { IslandWindow, IslandWindowListeners } from "./islandWindow.ts";
import { LiveCalls } from "./liveCalls.ts";

const NOTCH = {
  display: screen.getPrimaryDisplay(),
  notch: { width: 200, height: 38 },
  centerX: 960,
} satisfies NotchedDisplay;

/**
 * The delays in the tests are multiples of this, so a limit can be checked one step before it and
 * again when it is reached.
 */
const STEP_MS = 10;

/**
 * Keeps the last state and bounds it was given, in place of a real window.
 */
class FakeIslandWindow {
  readonly listeners: IslandWindowListeners;
  isReady = false;
  isVisible = false;
  isDestroyed = false;
  bounds: Rectangle = { x: 0, y: 0, width: 1, height: 1 };
  state: CallIslandState | undefined;
  startHiding = () => {};
  movePointer = () => {};

  constructor(listeners: IslandWindowListeners) {
    this.listeners = listeners;
  }

  get isOnScreen(): boolean {
    return this.isVisible;
  }

  /**
   * Uses the real size function, so the heights that the tests expect, 38 and 151, are those of
   * the actual island.
   */
  positionWindow({ notch, centerX }: NotchedDisplay, isWindowExpanded: boolean): void {
    const { width, height } = getIslandWindowSize(notch, isWindowExpanded);
    this.bounds = { x: centerX - width / 2, y: 0, width, height };
  }

  /**
   * Leaves out the `isRestack` option that the island also passes.
   */
  show(state: CallIslandState): void {
    this.state = state;
    this.isVisible = true;
  }

  hide(): void {
    this.isVisible = false;
  }

  destroy(): void {
    this.isVisible = false;
    this.isDestroyed = true;
  }

  load(): this {
    // Must be set before `onReady`, which evaluates at once and would skip a window that is not
    // ready.
    this.isReady = true;
    this.listeners.onReady();
    return this;
  }
}

function setUp(t: TestContext) {
  // Enabled before the island is created, so that its timers run on the mocked clock.
  t.mock.timers.enable({ apis: ["setTimeout", "Date"], now: 1_000_000 });
  loadTabs();
  // Starts far below the island. Tests change this same object, because the mock keeps returning
  // it.
  const cursor = { x: 0, y: 900 };
  t.mock.method(screen, "getCursorScreenPoint", (): Point => cursor);
  const windows: FakeIslandWindow[] = [];
  // A display, null for no notched display, or undefined while the probe has not answered.
  const notch = { target: NOTCH as NotchedDisplay | null | undefined };
  // The callback may name `island` before its declaration, because it first runs when a call is
  // reported, after both exist.
  const calls: LiveCalls = new LiveCalls((isOtherCall) => island.callChanged(isOtherCall));
  const island: CallIsland = new CallIsland({
    calls,
    notch: { findNotchedDisplay: () => notch.target, onNotchProbeSettled: () => () => {} },
    createWindow(listeners) {
      const window = new FakeIslandWindow(listeners);
      windows.push(window);
      return window as unknown as IslandWindow;
    },
  });
  t.after(() => {
    island.tearDown();
    calls.clear();
  });
  const page = Object.assign(new TestPage(t), { sent: [] as unknown[][] });
  Object.assign(page, { send: (...message: unknown[]) => page.sent.push(message) });
  // The changes must leave the hash and the start valid, because the `!` takes the sanitized
  // report for granted.
  const report = (meetingHash = "daily", changes = {}, from: TestPage = page) =>
    calls.set(from.contents, sanitizeActiveCall({ meetingHash, joinedAt: 1, ...changes })!);
  return {
    page,
    calls,
    windows,
    notch,
    cursor,
    report,
    /** In small steps, because a mocked clock jumps to the end before it runs any timer. */
    tick(milliseconds: number): void {
      for (let passed = 0; passed < milliseconds; passed += STEP_MS) t.mock.timers.tick(STEP_MS);
    },
    // Undefined if no window is visible.
    shownCall: () => windows.findLast(({ isVisible }) => isVisible)?.state?.call.meetingHash,
  };
}

test("shows the latest call, and the one before when it ends", (t) => {
  const { page, calls, windows, report, shownCall } = setUp(t);
  const other = new TestPage(t, "other", THERE);
  report("first");
  windows[0]!.load();
  report("second", {}, other);
  assert.equal(shownCall(), "second");
  // Updates a call that is not the latest, so the island must stay on "second" and show the new
  // title only once that call ends.
  report("first", { title: "Renamed" });
  assert.equal(shownCall(), "second");
  calls.end(other.contents);
  assert.equal(windows[0]!.state?.call.title, "Renamed");
  page.navigate();
  assert.equal(calls.latest, undefined);
  // The same window has served both calls.
  assert.equal(windows.length, 1);
});

test("expands under a resting pointer, and shrinks once the pointer has left and the page has collapsed", (t) => {
  const { windows, cursor, report, tick } = setUp(t);
  report();
  const window = windows[0]!.load();
  const read = () => [window.state!.isExpanded, window.bounds.height];
  Object.assign(cursor, { x: 960, y: 10 });
  // The pointer has to rest first: 200 ms are too few, and 240 are enough.
  tick(200);
  assert.deepEqual(read(), [false, 38]);
  tick(40);
  assert.deepEqual(read(), [true, 151]);
  Object.assign(cursor, { x: 960, y: 400 });
  // The island's own leave delay is 250 ms. The rest of the 330 passes before the pointer watch
  // reports the leave.
  tick(320);
  assert.deepEqual(read(), [true, 151]);
  tick(10);
  // The state collapses first while the window stays 151 high, which leaves room for the
  // animation. The window shrinks 460 ms later.
  assert.deepEqual(read(), [false, 151]);
  tick(460);
  assert.deepEqual(read(), [false, 38]);
});

test("a call that the user leaves on the island returns if its page does not end it", (t) => {
  const { page, windows, report, tick, shownCall } = setUp(t);
  report();
  windows[0]!.load().listeners.onCommand("leave");
  assert.deepEqual(page.sent, [["call-island/page-command", "leave"]]);
  tick(300);
  assert.equal(shownCall(), undefined);
  // A new report of the dismissed call must not bring the island back early.
  report("daily", { title: "Still here" });
  assert.equal(shownCall(), undefined);
  // Together with the 300 ms above, this reaches the recovery delay of 4000 ms.
  tick(3700);
  assert.equal(shownCall(), "daily");
});

test("a disabled device gets no command", (t) => {
  const { page, windows, report } = setUp(t);
  report("daily", { isMicDisabled: true });
  const { onCommand } = windows[0]!.load().listeners;
  onCommand("toggle-mic");
  onCommand("toggle-camera");
  assert.deepEqual(page.sent, [["call-island/page-command", "toggle-camera"]]);
});

test("replaces a window that fails, but gives each call no more than three", (t) => {
  const { windows, report, tick } = setUp(t);
  const crashAll = () => {
    // Runs more rounds than there are windows to replace. After the third failure the last window
    // stays destroyed, and the remaining rounds only pass time.
    for (let count = 0; count < 10; count += 1) {
      const window = windows.at(-1)!;
      if (!window.isDestroyed) window.listeners.onFailure({ kind: "crashed", reason: "oom" });
      // Lets the 60 ms debounce pass, after which the island creates the replacement.
      tick(60);
    }
  };
  report();
  crashAll();
  assert.equal(windows.length, 3);
  // Another call resets the failure count, so a fourth window may open.
  report("another");
  assert.equal(windows.length, 4);
});

test("keeps a hidden window for half a minute of the call, and polls nothing meanwhile", (t) => {
  const { calls, page, windows, notch, report, tick } = setUp(t);
  report();
  const window = windows[0]!.load();
  // An unanswered probe leaves the island as it is, whereas the null below hides it.
  notch.target = undefined;
  report("daily", { title: "New" });
  assert.equal(window.isVisible, true);
  notch.target = null;
  report("daily", { title: "Newer" });
  // The hide animation ends here, and the half minute of retention starts.
  tick(300);
  assert.deepEqual([window.isVisible, window.isDestroyed], [false, false]);
  const polls = t.mock.method(screen, "getCursorScreenPoint").mock;
  tick(29_990);
  assert.deepEqual([window.isDestroyed, polls.callCount()], [false, 0]);
  tick(10);
  assert.equal(window.isDestroyed, true);

  notch.target = NOTCH;
  report("daily", { title: "Newest" });
  const next = windows[1]!.load();
  // Without a call there is nothing to keep the window for, so it goes as soon as the hide
  // animation ends.
  calls.end(page.contents);
  tick(300);
  assert.equal(next.isDestroyed, true);
});
