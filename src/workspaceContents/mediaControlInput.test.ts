/*
 * Checks when input outside a call's page lets that page request the microphone or camera, and
 * when that stops. `openPip` binds a fake picture-in-picture window to an opener and returns
 * helpers that emit raw key and mouse events on the window's page. The tests then ask for a
 * continuation on the opener: undefined means that no input counts, and a returned function tells
 * whether the input still counts later.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { type TestContext, test } from "node:test";
import type { BrowserWindow } from "electron";
import { TestPage } from "../testing/testPages.ts";
import {
  bindPipMediaInput,
  countPipPress,
  forgetAllPipMediaInput,
  getPipMediaPermissionContinuation,
  markShellControlMediaInput,
} from "./mediaControlInput.ts";

const getContinuation = ({ contents }: TestPage) => getPipMediaPermissionContinuation(contents, ["audio"]);

function openPip(t: TestContext, opener = new TestPage(t)) {
  // Input is ignored unless the window's page is at this URL.
  const page = Object.assign(new TestPage(t, "pip"), { url: "about:blank" });
  const window = Object.assign(new EventEmitter(), {
    webContents: page,
    isDestroyed: () => false,
    isVisible: () => true,
    isMinimized: (): boolean => false,
  });
  const onInput = t.mock.fn();
  bindPipMediaInput(opener.contents, window as unknown as BrowserWindow, onInput);
  return {
    opener,
    page,
    window,
    countInputs: () => onInput.mock.callCount(),
    pressKey: (isAutoRepeat = false) =>
      page.emit("before-input-event", {}, { type: "keyDown", isAutoRepeat }),
    /** The window follows a drag, so the position within it never changes. */
    click(...travel: number[]) {
      // Sends a constant `x` and `y`, so a drag is noticeable in the global coordinates alone.
      const send = (type: string, globalX: number) =>
        page.emit("before-mouse-event", {}, { type, x: 9, y: 9, globalX, globalY: 0 });
      send("mouseDown", 0);
      for (const x of travel) send("mouseMove", x);
      send("mouseUp", travel.at(-1) ?? 0);
    },
  };
}

type Pip = ReturnType<typeof openPip>;

// Travel of up to 4 px is still a click. In "there and back", the move to 50 px drops the press,
// so releasing at the starting point does not count.
test("counts key presses, clicks and reported touches in the window, but not drags or key repeats", (t) => {
  for (const [name, act, counts] of [
    ["key", (pip: Pip) => pip.pressKey(), true],
    ["repeat", (pip: Pip) => pip.pressKey(true), false],
    ["touch", ({ page }: Pip) => countPipPress(page.contents), true],
    ["4 px", (pip: Pip) => pip.click(4), true],
    ["5 px", (pip: Pip) => pip.click(5), false],
    ["there and back", (pip: Pip) => pip.click(50, 0), false],
  ] as const) {
    // Each case gets a new opener and window, so that input from an earlier case can't count.
    const pip = openPip(t);
    act(pip);
    assert.deepEqual(
      [pip.countInputs(), Boolean(getContinuation(pip.opener))],
      [Number(counts), counts],
      name,
    );
  }
});

test("input starts a request for five seconds, and the request may then take any time", (t) => {
  // Starts at 1 because a `lastInputAt` of 0 stands for no input.
  t.mock.timers.enable({ apis: ["Date"], now: 1 });
  const { opener, pressKey } = openPip(t);
  pressKey();
  // An age of exactly 5000 ms is still accepted, and one more millisecond is too old. The function
  // obtained in between has no age limit.
  t.mock.timers.tick(5000);
  const stillCounts = getContinuation(opener);
  t.mock.timers.tick(1);
  assert.equal(getContinuation(opener), undefined);
  assert.equal(stillCounts?.(), true);
  // The input at 1 now lies in the future and must not pass as recent.
  t.mock.timers.setTime(0);
  assert.equal(getContinuation(opener), undefined, "after the clock was set back");
});

test("input stops counting when either window changes or the user leaves", (t) => {
  const changes: Record<string, (pip: Pip) => unknown> = {
    forgotten: forgetAllPipMediaInput,
    minimized: ({ window }) => Object.assign(window, { isMinimized: () => true }),
    closed: ({ window }) => window.emit("closed"),
    "window navigated": ({ page }) => page.navigate(),
    "opener navigated": ({ opener }) => opener.navigate(),
    // The second window's mark replaces the first one in the map, so the older continuation no
    // longer finds its own.
    replaced: ({ opener }) => openPip(t, opener),
  };
  for (const [name, change] of Object.entries(changes)) {
    const pip = openPip(t);
    pip.pressKey();
    // Captured before the change, since the test is about a continuation that is already in use.
    const stillCounts = getContinuation(pip.opener)!;
    change(pip);
    assert.equal(stillCounts(), false, name);
  }
});

test("counts input after the blank document is committed late, and after the opener changes its URL", (t) => {
  const { opener, page, pressKey } = openPip(t);
  // Both changes come after binding but before the key press. They do no harm because the
  // documents to compare with are captured at each press.
  page.navigate();
  Object.assign(opener, { url: `${opener.url}/chats` });
  pressKey();
  assert.equal(getContinuation(opener)?.(), true);
});

test("ignores input in a window that outlives its opener's document", (t) => {
  const pip = openPip(t);
  // The opener's document is also captured when the window is bound. Without that, the press would
  // capture the new document and count for it.
  pip.opener.navigate();
  pip.pressKey();
  assert.deepEqual([pip.countInputs(), getContinuation(pip.opener)], [0, undefined]);
});

test("closing an older window leaves the newer one's input alone", (t) => {
  const older = openPip(t);
  openPip(t, older.opener).pressKey();
  // Unbinding removes the opener's entry only if it is still the window's own mark.
  older.window.emit("closed");
  assert.equal(getContinuation(older.opener)?.(), true);
});

test("a call control counts only while it stands for the page's call", (t) => {
  const page = new TestPage(t);
  let isCurrent = false;
  // The control isn't current yet, so nothing is recorded, and becoming current afterwards does
  // not revive the input.
  markShellControlMediaInput(page.contents, () => isCurrent);
  isCurrent = true;
  assert.equal(getContinuation(page), undefined);
  markShellControlMediaInput(page.contents, () => isCurrent);
  const stillCounts = getContinuation(page)!;
  isCurrent = false;
  assert.equal(stillCounts(), false);
});
