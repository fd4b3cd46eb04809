/*
 * Checks how windows behave through the public `BaseWindow` interface: focus, bounds, closing,
 * child views and displays. Most tests record events as short lines in a shared array, then
 * compare and empty it with `take`, so each assertion covers only what happened since the previous
 * one. The control objects play the part of the user and the operating system, changing displays
 * and moving windows from outside the application.
 */
import assert from "node:assert/strict";
import { afterEach, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { app, BaseWindow, type BaseWindowConstructorOptions, screen, View } from "electron";
import { displayControls } from "./displays.ts";
import { windowControls } from "./windowControls.ts";

// What happens to windows here would otherwise quit the test.
app.removeAllListeners("window-all-closed");

afterEach(() => {
  // `destroy` asks no 'close' listener, so a veto left by a test cannot carry a window over into
  // the next one.
  for (const window of BaseWindow.getAllWindows()) window.destroy();
});

const EVENTS = [
  ...["show", "hide", "focus", "blur", "minimize", "restore", "maximize", "unmaximize"],
  ...["move", "resize", "enter-full-screen", "leave-full-screen", "close", "closed"],
];

/**
 * Windows start hidden at 100, 100 unless `options` says otherwise, and the listeners are attached
 * after construction, so events fired while constructing are not recorded.
 */
function openWindow(name: string, said: string[], options: BaseWindowConstructorOptions = {}): BaseWindow {
  const window = new BaseWindow({ show: false, x: 100, y: 100, ...options });
  for (const event of EVENTS) window.on(event as "show", () => said.push(`${name} ${event}`));
  return window;
}

/** What was said since the last time. */
const take = (said: string[]) => said.splice(0);

test("one window at most has the focus, and whoever loses it hears so first", () => {
  const said: string[] = [];
  const [a, b] = [openWindow("a", said), openWindow("b", said)];
  a.focus();
  assert.deepEqual(take(said), [], "a hidden window takes no focus");
  a.show();
  b.showInactive();
  assert.deepEqual(take(said), ["a show", "a focus", "b show"]);
  assert.equal(BaseWindow.getFocusedWindow(), a);
  b.focus();
  assert.deepEqual(take(said), ["a blur", "b focus"]);
  b.hide();
  // The focus moves on to the remaining window before the hidden one reports 'hide'.
  assert.deepEqual(take(said), ["b blur", "a focus", "b hide"]);
  a.blur();
  assert.equal(BaseWindow.getFocusedWindow(), null);
});

test("a window that takes no focus lets the others keep it", () => {
  const said: string[] = [];
  const [a, b] = [openWindow("a", said), openWindow("b", said, { focusable: false })];
  a.show();
  b.show();
  b.focus();
  // Neither `show` nor `focus` takes the focus from a, so a hears no 'blur'.
  assert.deepEqual(take(said), ["a show", "a focus", "b show"]);
});

test("whoever gives the focus away while it changes has the last word", () => {
  const said: string[] = [];
  const [a, b, c] = [openWindow("a", said), openWindow("b", said), openWindow("c", said)];
  for (const window of [b, c, a]) window.show();
  take(said);
  // Runs in the middle of the change to b, when a has lost the focus and b has not yet received
  // it.
  a.once("blur", () => c.focus());
  b.focus();
  assert.equal(BaseWindow.getFocusedWindow(), c);
  // b hears nothing at all, because c already has the focus when the blur listener returns.
  assert.deepEqual(take(said), ["a blur", "c focus"]);
});

test("normal bounds survive maximising, minimising and full screen", async () => {
  const said: string[] = [];
  const window = openWindow("a", said, { width: 500, height: 400 });
  const normal = { x: 100, y: 100, width: 500, height: 400 };
  const { bounds, workArea } = screen.getPrimaryDisplay();

  window.maximize();
  assert.deepEqual(take(said), ["a show", "a move", "a resize", "a maximize"], "shown, but not focused");
  assert.equal(window.getBounds().width, workArea.width);
  window.minimize();
  // Minimising does not clear the maximised state, which is why `restore` below leads back to a
  // maximised window.
  assert.deepEqual([window.isMinimized(), window.isMaximized(), window.isNormal()], [true, true, false]);
  window.restore();
  assert.equal(window.isMaximized(), true);

  window.setFullScreen(true);
  assert.equal(window.isFullScreen(), false, "the system takes its time");
  await sleep(20);
  assert.deepEqual(window.getBounds(), bounds);
  // The normal bounds are still those from before `maximize`, although the window has since been
  // maximised, minimised and made full screen.
  assert.deepEqual(window.getNormalBounds(), normal);
  window.setFullScreen(false);
  await sleep(20);
  // Drops the full-screen events, so that the last assertion sees only those of `unmaximize`.
  take(said);
  window.unmaximize();
  assert.deepEqual(window.getBounds(), normal);
  assert.deepEqual(take(said), ["a move", "a resize", "a unmaximize"]);
});

test("sizes stay within their limits and whole, and the content ends where the frame begins", () => {
  const window = openWindow("a", [], { minWidth: 300, minHeight: 200, maxWidth: 900, maxHeight: 0 });
  window.setBounds({ width: 10, height: 5000.4 });
  // The width 10 rises to the minimum 300 and 5000.4 is rounded to 5000. A `maxHeight` of 0 means
  // no limit, otherwise the height could not be this large.
  assert.deepEqual(window.getSize(), [300, 5000]);
  window.setSize(2000, 100);
  assert.deepEqual(window.getSize(), [900, 200]);
  window.setContentSize(640, 480);
  assert.deepEqual(window.getContentSize(), [640, 480]);
  // Changing the content size leaves the window's corner where it was.
  assert.deepEqual(window.getPosition(), [100, 100]);
});

test("a veto keeps the window, a closed one throws whatever it is asked", async () => {
  const said: string[] = [];
  const window = openWindow("a", said);
  const child = openWindow("child", said, { parent: window });
  // `once` makes this veto apply to the first `close` only; the second goes through.
  window.once("close", (event) => event.preventDefault());
  window.close();
  await sleep(5);
  assert.equal(window.isDestroyed(), false);

  window.close();
  await sleep(5);
  // The child goes before its parent and is not asked: it has no 'close' line of its own.
  assert.deepEqual(take(said), ["a close", "a close", "child closed", "a closed"]);
  assert.deepEqual([window.isDestroyed(), child.isDestroyed()], [true, true]);
  assert.throws(() => window.getBounds(), /Object has been destroyed/);
  assert.throws(() => window.id, /Object has been destroyed/);
  // Detaching listeners must still work on a destroyed window, so that late clean-up code does not
  // fail.
  assert.doesNotThrow(() => window.removeAllListeners());
});

test("the last child lies on top, and adding it again lifts it", () => {
  const window = openWindow("a", []);
  const [first, second, third] = [new View(), new View(), new View()];
  for (const view of [first, second]) window.contentView.addChildView(view);
  // Index 0 is the bottom, as `children` runs from the lowest view to the topmost.
  window.contentView.addChildView(third, 0);
  assert.deepEqual(window.contentView.children, [third, first, second]);
  window.contentView.addChildView(first);
  assert.deepEqual(window.contentView.children, [third, second, first]);
  // Removing a view that was never added is ignored, and the list stays as it was.
  window.contentView.removeChildView(new View());
  window.contentView.removeChildView(second);
  assert.deepEqual(window.contentView.children, [third, first]);
  assert.throws(() => first.addChildView(first));
});

test("windows that fill a display follow it", () => {
  const said: string[] = [];
  const window = openWindow("a", said);
  // Lies to the left of the primary display, hence the negative coordinates; x -1000 falls inside
  // it, so the window maximises there.
  const second = displayControls.add({ bounds: { x: -1280, y: 0, width: 1280, height: 800 } });
  window.setBounds({ x: -1000, y: 200 });
  window.maximize();
  assert.equal(window.getBounds().x, -1280);
  displayControls.change(second.id, { bounds: { x: -1600, y: 0, width: 1600, height: 900 } });
  assert.deepEqual([window.getBounds().x, window.getBounds().width], [-1600, 1600]);
  take(said);
  displayControls.remove(second.id);
  assert.equal(window.getBounds().x, 0);
  // The window moves to the remaining display without an 'unmaximize', so it still counts as
  // maximised.
  assert.deepEqual(take(said), ["a move", "a resize"]);
});

test("a person's moves are told apart from the application's on the platforms that do so", (context) => {
  const window = openWindow("a", []);
  const heard: string[] = [];
  for (const event of ["will-move", "move", "moved"]) window.on(event as "move", () => heard.push(event));
  // `place` acts as the person here, and the coordinate left out stays unchanged.
  windowControls.place(window.id, { x: 10 });
  assert.deepEqual(take(heard), ["move"]);

  const { platform } = process;
  // Registered before the platform is replaced, so that the real value returns even if an
  // assertion fails.
  context.after(() => Object.defineProperty(process, "platform", { value: platform }));
  Object.defineProperty(process, "platform", { value: "win32" });
  windowControls.place(window.id, { x: 20 });
  assert.deepEqual(take(heard), ["will-move", "move", "moved"]);
  window.setPosition(30, 30);
  // The application's own move brings neither 'will-move' nor 'moved', even on the platform that
  // reports them for a person.
  assert.deepEqual(take(heard), ["move"]);
});
