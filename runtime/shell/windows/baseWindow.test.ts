/*
 * Tests the order of window events, the bounds a window keeps through its states, closing, view
 * stacking and the handling of several displays. Most tests open hidden windows with `openWindow`,
 * which logs events into an array, then act and compare what `take` returns. Displays and
 * `process.platform` are shared by the tests, so a test that changes them also puts them back.
 */
import assert from "node:assert/strict";
import { afterEach, test } from "node:test";
import { setImmediate as nextTask, setTimeout as sleep } from "node:timers/promises";
import { BaseWindow, type BaseWindowConstructorOptions, screen, View } from "electron";
import { displayControls } from "./displays.ts";
import { windowControls } from "./windowControls.ts";

// Removes windows that a test left open, so that they cannot take focus or appear in the next
// test.
afterEach(() => {
  for (const window of BaseWindow.getAllWindows()) window.destroy();
});

const EVENTS = [
  ...["show", "hide", "focus", "blur", "minimize", "restore", "maximize", "unmaximize"],
  ...["move", "resize", "enter-full-screen", "leave-full-screen", "close", "closed"],
];

function openWindow(name: string, events: string[], options: BaseWindowConstructorOptions = {}): BaseWindow {
  // Caller options are spread last and can override the hidden state and the position.
  const window = new BaseWindow({ show: false, x: 100, y: 100, ...options });
  // The cast satisfies the typed overloads of `on`; at run time each name in the list is
  // registered.
  for (const event of EVENTS) window.on(event as "show", () => events.push(`${name} ${event}`));
  return window;
}

/** Returns and clears the recorded events. Waits for 'focus', which comes in a later task. */
async function take(events: string[]): Promise<string[]> {
  await nextTask();
  // Empties the array in place, because the listeners hold on to this same array.
  return events.splice(0);
}

test("focuses at most one window and emits 'blur' before 'focus'", async () => {
  const events: string[] = [];
  const [a, b] = [openWindow("a", events), openWindow("b", events)];
  a.focus();
  assert.deepEqual(await take(events), [], "a hidden window cannot be focused");
  a.show();
  b.showInactive();
  // "a focus" comes last although `a` was shown first: 'show' is emitted during the call, 'focus'
  // in a later task. `showInactive` leaves the focus with `a`.
  assert.deepEqual(await take(events), ["a show", "b show", "a focus"]);
  assert.equal(BaseWindow.getFocusedWindow(), a);
  b.focus();
  assert.deepEqual(await take(events), ["a blur", "b focus"]);
  b.hide();
  // Hiding the focused window blurs it first, then passes the focus to the window that is still
  // visible.
  assert.deepEqual(await take(events), ["b blur", "b hide", "a focus"]);
  a.blur();
  assert.equal(BaseWindow.getFocusedWindow(), null);
});

test("a non-focusable window does not take focus from another", async () => {
  const events: string[] = [];
  const [a, b] = [openWindow("a", events), openWindow("b", events, { focusable: false })];
  a.show();
  b.show();
  b.focus();
  // Neither `show()` nor `focus()` moves the focus to `b`, and `a` is not blurred on the way.
  assert.deepEqual(await take(events), ["a show", "b show", "a focus"]);
});

test("a focus() call from a 'blur' listener overrides the focus change in progress", async () => {
  const events: string[] = [];
  const [a, b, c] = [openWindow("a", events), openWindow("b", events), openWindow("c", events)];
  // `a` is shown last so that it holds the focus when the test begins.
  for (const window of [b, c, a]) window.show();
  await take(events);
  // Runs while `b.focus()` is still in progress. The nested call wins, so `b` gets neither the
  // focus nor a 'focus' event.
  a.once("blur", () => c.focus());
  b.focus();
  assert.equal(BaseWindow.getFocusedWindow(), c);
  assert.deepEqual(await take(events), ["a blur", "c focus"]);
});

test("normal bounds survive maximising, minimising and full screen", async () => {
  const events: string[] = [];
  const window = openWindow("a", events, { width: 500, height: 400 });
  const normal = { x: 100, y: 100, width: 500, height: 400 };
  const { bounds, workArea } = screen.getPrimaryDisplay();

  window.maximize();
  assert.deepEqual(
    await take(events),
    ["a show", "a move", "a resize", "a maximize"],
    "shown, but not focused",
  );
  assert.equal(window.getBounds().width, workArea.width);
  window.minimize();
  // Minimised hides the maximised state without forgetting it: `restore()` below returns to
  // maximised, not to normal.
  assert.deepEqual([window.isMinimized(), window.isMaximized(), window.isNormal()], [true, false, false]);
  window.restore();
  assert.equal(window.isMaximized(), true);

  window.setFullScreen(true);
  assert.equal(window.isFullScreen(), false, "entering full screen is asynchronous");
  await sleep(20);
  assert.deepEqual(window.getBounds(), bounds);
  // Still the bounds from before `maximize()`, although the window went to full screen from the
  // maximised state.
  assert.deepEqual(window.getNormalBounds(), normal);
  window.setFullScreen(false);
  await sleep(20);
  // Discards the full screen events, so the last assertion sees only what `unmaximize()` emits.
  await take(events);
  window.unmaximize();
  assert.deepEqual(window.getBounds(), normal);
  assert.deepEqual(await take(events), ["a move", "a resize", "a unmaximize"]);
});

test("clamps and rounds sizes, and setContentSize() keeps the position", () => {
  // A maximum of 0 means no limit, which is why the height of 5000 below is accepted.
  const window = openWindow("a", [], { minWidth: 300, minHeight: 200, maxWidth: 900, maxHeight: 0 });
  window.setBounds({ width: 10, height: 5000.4 });
  // The width 10 is raised to the minimum of 300, and 5000.4 is rounded to 5000.
  assert.deepEqual(window.getSize(), [300, 5000]);
  window.setSize(2000, 100);
  // Here 2000 is cut to the maximum of 900, and 100 is raised to the minimum of 200.
  assert.deepEqual(window.getSize(), [900, 200]);
  window.setContentSize(640, 480);
  assert.deepEqual(window.getContentSize(), [640, 480]);
  assert.deepEqual(window.getPosition(), [100, 100]);
});

test("preventing 'close' keeps the window, and a closed window's members throw", async () => {
  const events: string[] = [];
  const window = openWindow("a", events);
  const child = openWindow("child", events, { parent: window });
  // Registered with `once`, so only the first `close()` is vetoed and the second goes through.
  window.once("close", (event) => event.preventDefault());
  window.close();
  await sleep(5);
  assert.equal(window.isDestroyed(), false);

  window.close();
  await sleep(5);
  // The first "a close" is the prevented one. The child is closed before its parent and emits no
  // 'close' of its own, so it has no chance to veto.
  assert.deepEqual(await take(events), ["a close", "a close", "child closed", "a closed"]);
  assert.deepEqual([window.isDestroyed(), child.isDestroyed()], [true, true]);
  assert.throws(() => window.getBounds(), /Object has been destroyed/);
  assert.throws(() => window.id, /Object has been destroyed/);
  assert.doesNotThrow(() => window.removeAllListeners());
});

test("the last child view is topmost, and re-adding a view raises it", () => {
  const window = openWindow("a", []);
  const [first, second, third] = [new View(), new View(), new View()];
  for (const view of [first, second]) window.contentView.addChildView(view);
  // Index 0 is the bottom of the stack, so `third` ends up beneath the two views added before it.
  window.contentView.addChildView(third, 0);
  assert.deepEqual(window.contentView.children, [third, first, second]);
  window.contentView.addChildView(first);
  assert.deepEqual(window.contentView.children, [third, second, first]);
  // Removing a view that is not a child leaves the list alone and does not throw.
  window.contentView.removeChildView(new View());
  window.contentView.removeChildView(second);
  assert.deepEqual(window.contentView.children, [third, first]);
  assert.throws(() => first.addChildView(first));
});

test("a maximised window follows changes to its display", async () => {
  const events: string[] = [];
  const window = openWindow("a", events);
  const second = displayControls.add({ bounds: { x: -1280, y: 0, width: 1280, height: 800 } });
  // Moves the window onto the second display, left of the primary one, so that `maximize()` fills
  // that display.
  window.setBounds({ x: -1000, y: 200 });
  window.maximize();
  assert.equal(window.getBounds().x, -1280);
  displayControls.change(second.id, { bounds: { x: -1600, y: 0, width: 1600, height: 900 } });
  assert.deepEqual([window.getBounds().x, window.getBounds().width], [-1600, 1600]);
  await take(events);
  displayControls.remove(second.id);
  // With its display gone, the window moves to the primary display, whose left edge is at 0.
  assert.equal(window.getBounds().x, 0);
  assert.deepEqual(await take(events), ["a move", "a resize"]);
});

test("a move by the user emits 'will-move' and 'moved' on Windows but not on Linux", (context) => {
  const window = openWindow("a", []);
  const received: string[] = [];
  for (const event of ["will-move", "move", "moved"]) window.on(event as "move", () => received.push(event));
  // `place` acts as the user's drag, unlike `setPosition` further down, which is the application's
  // own move.
  windowControls.place(window.id, { x: 10 });
  assert.deepEqual(received.splice(0), ["move"]);

  const { platform } = process;
  // Registered before the override, so the real platform returns even if an assertion fails.
  context.after(() => Object.defineProperty(process, "platform", { value: platform }));
  Object.defineProperty(process, "platform", { value: "win32" });
  windowControls.place(window.id, { x: 20 });
  assert.deepEqual(received.splice(0), ["will-move", "move", "moved"]);
  window.setPosition(30, 30);
  assert.deepEqual(received.splice(0), ["move"]);
});

test("Windows converts new bounds as on the display that the window is on", (context) => {
  context.mock.property(process, "platform", "win32");
  const { id, bounds } = screen.getPrimaryDisplay();
  displayControls.change(id, { scaleFactor: 1.5 });
  const second = displayControls.add({ bounds: { x: 1920, y: 0, width: 1920, height: 1080 } });
  // Undoes both display changes, which would otherwise carry over into other tests.
  context.after(() => {
    displayControls.remove(second.id);
    displayControls.change(id, { bounds, scaleFactor: 1 });
  });
  const window = openWindow("a", []);
  const wanted = { x: 2000, y: 900, width: 400, height: 100 };
  // The primary display takes 1920 × 1.5 = 2880 physical pixels, so the second one starts there.
  // The point 2000 lies 80 inside it, which gives 2960.
  assert.deepEqual(screen.dipToScreenRect(null, wanted), { ...wanted, x: 2960 });
  window.setBounds(wanted);
  // The window is still on the primary display, so its scale applies: x becomes 2000 × 1.5 = 3000,
  // which is 120 past 2880 and reads back as 1920 + 120 = 2040; y becomes 900 × 1.5 = 1350.
  assert.deepEqual(window.getBounds(), { ...wanted, x: 2040, y: 1350 });
  window.setBounds(wanted);
  // The window is now on the second display with scale 1, so the same request gives exactly the
  // wanted bounds.
  assert.deepEqual(window.getBounds(), wanted);
});
