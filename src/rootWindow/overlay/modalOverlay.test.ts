/*
 * Drives `ModalOverlay` through test pages and a controlled clock, and checks when it creates,
 * reuses, replaces and destroys its page. `showOverlay` opens About and records the pages, the
 * blocking changes and the dismissals, and `becomeReady` completes a page's start. The waits
 * mirror the delays in `modalOverlay.ts`, so a changed delay there needs a changed number here.
 */
import assert from "node:assert/strict";
import { mock, type TestContext, test } from "node:test";
import { app, type WebContentsView } from "electron";
import { controls } from "../../../runtime/shell/controls.ts";
import { ABOUT_DIALOG_DISMISSED } from "../../store/actions.shared.ts";
import { listen } from "../../store/store.shared.ts";
import { advanceTime, findTestPage, host, settle, type TestViewPage } from "../../testing/testViews.ts";
import { ModalOverlay } from "./modalOverlay.ts";
import { setClearCacheTargetWebContentsId, setOpenDialog } from "./openDialog.shared.ts";

/** Opens About in a new overlay. `pages` lists every page that the overlay creates. */
function showOverlay(t: TestContext) {
  // The recovery limit reads `performance.now`, so it has to follow the same clock as `Date.now`.
  mock.method(performance, "now", Date.now);
  const pages: TestViewPage[] = [];
  const record = (_event: unknown, contents: Electron.WebContents) => pages.push(findTestPage(contents));
  // Must be registered before `setVisible`, which creates the first page.
  app.on("web-contents-created", record);
  const overlay = new ModalOverlay(() => host);
  const blocking: boolean[] = [];
  // Subscribing reports the current state at once, so `blocking` starts with false.
  overlay.subscribeBlocking((isBlocking) => blocking.push(isBlocking));
  const dismissed = t.mock.fn();
  t.after(listen(ABOUT_DIALOG_DISMISSED, dismissed));
  t.after(() => {
    app.removeListener("web-contents-created", record);
    overlay.shutDown();
  });
  // Set before the overlay is shown, because the overlay reads this atom to choose the dismissal
  // action.
  setOpenDialog("about");
  overlay.setVisible(true);
  return { overlay, pages, blocking, dismissed: dismissed.mock };
}

/**
 * Passing another frame as `senderFrame` imitates a signal that doesn't come from the page's own
 * main frame.
 */
async function becomeReady(
  { contents, loads }: TestViewPage,
  senderFrame = contents.mainFrame,
): Promise<void> {
  // The signal may come before the load has finished.
  contents.ipc.emit("overlay/ready", { sender: contents, senderFrame });
  loads[0]!.resolve();
  await settle();
}

const isAttached = ({ contents }: TestViewPage) =>
  (host.contentView.children as WebContentsView[]).some((view) => view.webContents === contents);

test("reuses a hidden page for a minute, then destroys it", async (t) => {
  const { overlay, pages, blocking } = showOverlay(t);
  await becomeReady(pages[0]!);
  overlay.setVisible(true);
  overlay.setVisible(false);
  const { mainFrame } = pages[0]!.contents;
  assert.deepEqual([isAttached(pages[0]!), mainFrame.visibilityState], [false, "hidden"]);
  // One millisecond short of the idle delay. Showing the overlay again must cancel the timer, so
  // the following full minute destroys nothing.
  await advanceTime(59_999);
  overlay.setVisible(true);
  await advanceTime(60_000);
  assert.deepEqual([pages.length, isAttached(pages[0]!), overlay.owns(pages[0]!.contents)], [1, true, true]);
  overlay.setVisible(false);
  await advanceTime(60_000);
  await settle();
  assert.ok(pages[0]!.contents.isDestroyed());
  // The first value comes from subscribing, then two rounds of show and hide follow. The repeated
  // `setVisible(true)` adds no entry, since nothing changed.
  assert.deepEqual(blocking, [false, true, false, true, false]);
});

test("dismisses the dialog after three pages that never signal readiness", async (t) => {
  const { overlay, pages, dismissed } = showOverlay(t);
  for (let attempt = 1; attempt <= 3; attempt += 1) {
    assert.deepEqual([pages.length, overlay.isBlocking], [attempt, true]);
    // The signal comes from the host's frame and doesn't count, so the page never becomes ready
    // although its load finishes.
    await becomeReady(pages.at(-1)!, host.webContents.mainFrame);
    // The start fails after ten seconds, and the next attempt follows 250 ms later. Attempts
    // therefore begin at 0, 10.25 and 20.5 seconds, and the one due at 30.75 is refused because
    // three already fall within the last minute.
    await advanceTime(10_000);
    await advanceTime(250);
  }
  assert.deepEqual([pages.length, overlay.isBlocking, dismissed.callCount()], [3, false, 1]);
  assert.deepEqual(host.contentView.children, []);
});

test("sends a replacement page the current values, not those from when the dialog opened", async (t) => {
  setClearCacheTargetWebContentsId(1);
  const { pages } = showOverlay(t);
  await becomeReady(pages[0]!);
  setClearCacheTargetWebContentsId(2);
  pages[0]!.emit("render-process-gone", { reason: "crashed" });
  // Covers the pause before a replacement is created.
  await advanceTime(100);
  await becomeReady(pages[1]!);
  assert.deepEqual(pages[1]!.receivedOn("atom-state/openDialog"), ["about"]);
  assert.deepEqual(pages[1]!.receivedOn("atom-state/clearCacheTargetWebContentsId"), [2]);
});

test("kills a page that hangs for five seconds, and replaces it even if that fails", async (t) => {
  const { pages } = showOverlay(t);
  const page = pages[0]!;
  await becomeReady(page);
  // Makes the kill fail, to show that the replacement doesn't depend on it.
  const crash = t.mock.method(page.contents, "forcefullyCrashRenderer", () => {
    throw new Error("refused");
  }).mock;
  page.emit("unresponsive");
  // The page recovers just before the limit, which must cancel the kill; the next five seconds
  // prove that no timer was left running.
  await advanceTime(4999);
  page.emit("responsive");
  await advanceTime(5000);
  assert.equal(crash.callCount(), 0);
  page.emit("unresponsive");
  await advanceTime(5000);
  await advanceTime(100);
  assert.deepEqual([crash.callCount(), pages.map(isAttached).at(-1), pages.length], [1, true, 2]);
});

test("creates nothing for a dialog that closed during a recovery, or after shutdown", async (t) => {
  const { overlay, pages } = showOverlay(t);
  await becomeReady(pages[0]!);
  pages[0]!.emit("render-process-gone", { reason: "crashed" });
  // Closes the dialog during the replacement pause, so the recovery finds after its wait that no
  // view is wanted.
  overlay.setVisible(false);
  await advanceTime(1000);
  overlay.shutDown();
  overlay.setVisible(true);
  await advanceTime(1000);
  assert.deepEqual([pages.length, overlay.isBlocking], [1, false]);
});

test("returns the focus only once the window has it again", async (t) => {
  const { overlay, pages } = showOverlay(t);
  await becomeReady(pages[0]!);
  const focus = t.mock.method(host.webContents, "focus").mock;
  // The window loses focus before the dialog closes, so the page must not take it until the window
  // is focused again.
  host.blur();
  overlay.setVisible(false);
  assert.equal(focus.callCount(), 0);
  controls.windows.focus(host.id);
  await advanceTime(0);
  assert.equal(focus.callCount(), 1);

  overlay.setVisible(true);
  host.blur();
  overlay.setVisible(false);
  // Shutting down drops the pending return of the focus, so the count stays at 1 below.
  overlay.shutDown();
  controls.windows.focus(host.id);
  await advanceTime(0);
  assert.equal(focus.callCount(), 1);
});

test("on macOS, locks full screen while shown and restores the earlier setting", (t) => {
  const { platform } = process;
  Object.defineProperty(process, "platform", { value: "darwin" });
  t.after(() => Object.defineProperty(process, "platform", { value: platform }));
  const { overlay } = showOverlay(t);
  // `showOverlay` has already locked full screen, so this releases it before the loop sets its own
  // starting values.
  overlay.setVisible(false);
  // Starting from false proves that the earlier setting is restored, not just switched on.
  for (const wasFullScreenable of [false, true]) {
    host.setFullScreenable(wasFullScreenable);
    overlay.setVisible(true);
    assert.equal(host.isFullScreenable(), false);
    overlay.setVisible(false);
    assert.equal(host.isFullScreenable(), wasFullScreenable);
  }
});
