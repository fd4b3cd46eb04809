/*
 * Shares screens and windows from a playground page and checks how a share starts, is refused and
 * ends on Windows, Linux, macOS and Wayland. `startCapturing` gives each test an application of
 * its own, with helpers for the picker, where a source is chosen, and for the pill, the small
 * window that controls a running share. The playground reports the outcome as text, such as `Live:
 * 1920 × 1080` or `Refused: AbortError`, which `playground.result` matches. Several tests wait for
 * the pill to go before they ask for the next share, so that they do not find the old one.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { WORKSPACES } from "../service/workspaces.ts";
import { createLinuxSession } from "../src/testing/nativePrograms/testLinuxSession.ts";
import { assertAccessible } from "./support/accessibility.ts";
import { createCaptureDriver, startCapturing } from "./support/media/capturing.ts";
import { createMenuDriver } from "./support/menus.ts";
import { openPlayground } from "./support/playground.ts";
import { watchRootWindow } from "./support/rootWindow.ts";

const OTHER_WINDOW = "Quarterly report";

test("Windows: the user picks a window and its sound by keyboard, and stops the share in the pill", async () => {
  const { application, automation, playground, waitForPicker, waitForPill, waitForPillToGo } =
    await startCapturing({
      platform: "win32",
    });
  // The size returns in the result below: `Live: 400 × 300` shows that this window was captured
  // and not a screen.
  const other = await automation.windows.openForeign({
    title: OTHER_WINDOW,
    x: 1500,
    width: 400,
    height: 300,
  });
  await playground.click("share-window");
  const { id: crashed } = await waitForPicker();
  await automation.pages.crash(crashed);
  // The crashed page's id must be gone first, or the next `waitForPicker` could return the dead
  // page.
  await application.waitFor("the picker's page to be replaced", async () =>
    (await automation.pages.list()).every(({ id }) => id !== crashed),
  );
  const picker = await waitForPicker();
  await assertAccessible(picker);
  // Sound is on without any action by the user, which is why the result says "with sound".
  assert.equal(await picker.evaluate(`document.querySelector("[type=checkbox]").checked`), true);
  await picker.click(".source-filter input");
  // Part of the title in capitals, so the filter has to ignore case and accept a fragment to find
  // "Quarterly report".
  await picker.type("QUARTER");
  await picker.press("Tab");
  await picker.press("Enter");
  await playground.result("share-window", /^Live: 400 × 300, with sound/);

  const { pill, window } = await waitForPill();
  await assertAccessible(pill);
  assert.match(await pill.text(), /Sharing Quarterly report/);
  const tray = (await automation.tray.list())[0]!;
  assert.match(tray.tooltip, /Quarterly report/);

  // `isHeld` stands for a drag that is still going on. Placing the window at the same spot without
  // it, a few lines below, ends the drag.
  await automation.windows.place(window.id, { x: 100, y: 200 }, { isHeld: true });
  const { x, y } = (await waitForPill()).window.bounds;
  assert.deepEqual([x, y], [100, 200], "the pill follows the pointer");
  await automation.windows.place(window.id, { x, y });
  await pill.click("#toggle");
  // Collapsing may change the width to 92 but must leave the top left corner at 100, 200.
  await application.waitFor("the pill to collapse", async () => {
    const { bounds } = (await waitForPill()).window;
    return bounds.width === 92 && bounds.x === 100 && bounds.y === 200;
  });
  await createMenuDriver(application, { tray: tray.id }).pick("showSharingControls");
  await pill.click("#stop");
  await playground.result("share-window", /The share was stopped/);
  await waitForPillToGo();

  await playground.click("share-window");
  // A double click on a source shares it at once, without Enter or the dialog's button.
  await (await waitForPicker()).click(".source", { text: OTHER_WINDOW, clickCount: 2 });
  const { bounds } = (await waitForPill()).window;
  // The new pill opens where the user left the previous one, although that one has closed in
  // between.
  assert.deepEqual([bounds.x, bounds.y], [100, 200]);

  await playground.result("share-window", /^Live/);
  // Closing the shared window has to end the share by itself; nobody presses stop here.
  await automation.windows.close(other);
  await waitForPillToGo();
});

test("Linux: a share ends at the lock screen, with its display, and for another workspace's share", async (t) => {
  const session = createLinuxSession();
  t.after(session.remove);
  // The application runs with the session's PATH, through which it notices the lock state that
  // `setLocked` changes below.
  const { application, automation, playground, user, waitForPicker, waitForPill, waitForPillToGo } =
    await startCapturing({ platform: "linux", environment: { PATH: session.PATH } });
  // Starts where the first display ends, at x = 1920. A pill with x of 1920 or more is therefore
  // on the projector, outside the shared picture.
  const display = await automation.displays.add({
    bounds: { x: 1920, y: 0, width: 1280, height: 800 },
    label: "Projector",
  });
  await playground.click("share-screen");
  // Enter without a choice takes the source that is already selected, here the first display with
  // 1920 × 1080.
  await (await waitForPicker()).press("Enter");
  await playground.result("share-screen", /^Live: 1920 × 1080/);
  const { window } = await waitForPill();
  assert.ok(window.bounds.x >= 1920, "the pill is on the display that is not shared");

  // The second entry of WORKSPACES belongs to the second button in the side bar, which is index 1
  // in the page code below.
  const [, second] = WORKSPACES;
  await (await user.rootPage()).evaluate(`document.querySelectorAll(".workspace-button")[1].click()`);
  const others = await openPlayground(application, await user.shownPage(second!.name));
  await others.click("share-screen");
  // The request from the second workspace raises a question first, and the answer ends the share
  // of the first workspace, as its own playground then reports.
  assert.match(await user.answer("Stop other share"), /Another Zorbel workspace/);
  await playground.result("share-screen", /The share was stopped/);

  await waitForPillToGo();
  await others.click("share-screen");
  const picker = await waitForPicker();
  // As if Enter were still held from pressing the page's button.
  await automation.pages.input(picker.id, { type: "keyDown", key: "Enter", isAutoRepeat: true });
  await picker.click(".source", { text: /Projector/ });
  await picker.press("Enter");
  // Had the repeated Enter been accepted, the picker would have shared the first display, and the
  // size would read 1920 × 1080.
  await others.result("share-screen", /^Live: 1280 × 800/);
  await automation.displays.remove(display.id);
  await others.result("share-screen", /The share was stopped/);

  await waitForPillToGo();
  await others.click("share-window");
  await (await waitForPicker()).press("Enter");
  await others.result("share-window", /^Live/);
  session.setLocked(true);
  await others.result("share-window", /The share was stopped/);

  // Finds the window to minimise below. The pill's window, known by its title, has to be left out
  // because it can be in the same list.
  const { id } = (await automation.windows.list()).find(({ looks }) => looks.title !== "Capture controls")!;
  session.setLocked(false);
  // These interruptions come while the picker is open and nothing is shared yet, so the page gets
  // an AbortError instead of a stopped share.
  for (const interrupt of [
    () => session.setLocked(true),
    () => automation.power.raise("suspend"),
    () => automation.windows.minimize(id),
  ]) {
    await others.click("share-screen");
    const picker = await waitForPicker();
    await interrupt();
    await others.result("share-screen", /^Refused: AbortError/);
    // Needed after the round that locks the session, and without effect after the others.
    // Otherwise the next request would meet a locked session.
    session.setLocked(false);
    // The overlay page outlives its dialog, so the old sources must be gone before the next round
    // looks for a picker.
    await picker.waitFor(`document.querySelector(".source") === null`);
  }
});

test("the picker ignores clicks and keys that the user meant for the page behind it", async () => {
  // The injected script runs one series per selector, with `used` preventing a second one. A
  // series acts at once and then every 100 ms for 1000 ms. `isQuiet` is set after 1600 ms and
  // becomes true only for the series of the primary button, because the dialog element does not
  // match `button`.
  const { playground, waitForPicker } = await startCapturing({
    platform: "linux",
    // Repeats a click and a key for a second, from when the dialog opens and from when a screen can be shared.
    pageScript: `if (location.pathname.endsWith("overlay.html")) {
      const used = new Set();
      new MutationObserver(() => {
        for (const selector of ["[role=dialog]", ".dialog-footer [data-variant=primary]:enabled"]) {
          const element = document.querySelector(selector);
          if (!element || used.has(selector)) continue;
          used.add(selector);
          const act = () => {
            element.click();
            element.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
          };
          act();
          const series = setInterval(act, 100);
          setTimeout(() => clearInterval(series), 1000);
          setTimeout(() => (globalThis.isQuiet = element.matches("button")), 1600);
        }
      }).observe(document, { attributes: true, childList: true, subtree: true });
    }`,
  });
  await playground.click("share-screen");
  const picker = await waitForPicker();
  // If a stray click or Escape had been accepted, the picker would have shared or closed by now,
  // and the Enter below would have nothing to confirm. That Enter also shows that the picker does
  // not stay deaf to real input.
  await picker.waitFor("globalThis.isQuiet");
  await picker.press("Enter");
  await playground.result("share-screen", /^Live/);
});

test("the picker opens beside a call that is in a window of its own", async () => {
  const { automation, playground, waitFor, waitForPicker } = await startCapturing({ platform: "win32" });
  const [display] = await automation.displays.list();
  // A small display and a maximised window leave the picker and the call little room, so a picker
  // that ignores the call would be likely to overlap it.
  await automation.displays.change(display!.id, { bounds: { x: 0, y: 0, width: 1440, height: 900 } });
  await automation.windows.maximize((await automation.windows.list())[0]!.id);
  // `requestWindow` demands a recent user gesture, which this key press supplies.
  await playground.page.press("Shift");
  // The empty `then` drops the new Window object, which could not be handed back to the test as a
  // value.
  await playground.page.evaluate("documentPictureInPicture.requestWindow().then(() => {})");
  const call = await waitFor("the call's window", async () =>
    (await automation.windows.list()).find(({ looks, visible }) => visible && looks.alwaysOnTop),
  );
  await playground.click("share-screen");
  const picker = await waitForPicker();
  const right = await picker.evaluate<number>(
    `document.querySelector("[role=dialog]").getBoundingClientRect().right`,
  );
  const { content } = (await automation.windows.list()).find(({ looks }) => !looks.alwaysOnTop)!;
  // `right` is relative to the page, and adding `content.x` turns it into a screen coordinate.
  // With `content.x` 0 and `right` 900, the call's window has to begin beyond 900.
  assert.ok(content.x + right < call.bounds.x, `${content.x + right} < ${call.bounds.x}`);
});

test("a page that cannot stop keeps sharing, and loses its process when the computer goes to sleep", async () => {
  const { automation, playground, waitForPicker, waitForPill, waitForPillToGo } = await startCapturing({
    platform: "win32",
  });
  const { page } = playground;
  await playground.click("share-screen");
  await (await waitForPicker()).press("Enter");
  await playground.result("share-screen", /^Live/);
  const { pill } = await waitForPill();
  // A hung page cannot run the code that would end its capture, so the stop below gets no answer
  // and the pill offers another try.
  await automation.pages.hang(page.id);
  await pill.click("#stop");
  await pill.waitFor(`document.querySelector("#label").textContent === "Couldn’t stop — try again"`);
  await automation.power.raise("suspend");
  await waitForPillToGo();
  // A hung page could not answer this. The playground appears only once the page has been loaded
  // again in a working process.
  await page.waitFor(`document.querySelector(".playground") !== null`);
});

test("a page that never confirms its capture is reloaded, though it has unsaved work", async () => {
  // The replaced `getDisplayMedia` still starts the real capture but returns a promise that never
  // settles. The application therefore sees a share begin that the page never confirms.
  const { playground, waitForPicker, waitForPillToGo } = await startCapturing({
    platform: "win32",
    // The second delay gives the page time to reload on a busy machine.
    delays: ["30000:1000:awaitConfirmation", "1500:6000"],
    // Comes before the bridge's capture observer, which then never gets the stream.
    pageScript: `if (globalThis.MediaDevices) {
      const { getDisplayMedia } = MediaDevices.prototype;
      MediaDevices.prototype.getDisplayMedia = function (options) {
        getDisplayMedia.call(this, options);
        return new Promise(() => {});
      };
    }`,
  });
  const { page } = playground;
  // `isOld` marks this document and disappears with it. The `beforeunload` handler objects to
  // leaving the page, as one with unsaved work would, and the reload has to go ahead regardless.
  await page.evaluate("isOld = true; onbeforeunload = (event) => event.preventDefault(); 0");
  await playground.click("share-screen");
  await (await waitForPicker()).press("Enter");
  // Both conditions are needed: the old document has a playground too, and the new one lacks it
  // while it loads.
  await page.waitFor(`!globalThis.isOld && document.querySelector(".playground") !== null`);
  await waitForPillToGo();
});

test("Wayland shows its own picker also for X11 windows, and the pill stays out of the picture", async () => {
  // The session is Wayland while the application itself draws through X11, so the session type has
  // to decide which picker is used.
  const { playground, user, readPill } = await startCapturing({
    environment: { XDG_SESSION_TYPE: "wayland", WAYLAND_DISPLAY: "wayland-0" },
    arguments: ["--ozone-platform=x11"],
  });
  await playground.click("share-screen");
  await user.answer("Screen 1");
  await playground.result("share-screen", /^Live: 1920 × 1080, sound declined/);
  // Passes if there is no pill as well as if there is a hidden one; only a visible pill is ruled
  // out.
  assert.notEqual((await readPill())?.visible, true);

  await playground.click("share-screen");
  // An answer without a choice dismisses the system's picker, and the page sees that as an
  // ordinary AbortError.
  await user.answer();
  await playground.result("share-screen", /^Refused: AbortError/);
});

test("macOS: the picker closes if the app is hidden, but not if it is covered, and needs a permission", async () => {
  const { application, automation, playground, user, waitForPicker } = await startCapturing({
    platform: "darwin",
  });
  const { id } = await watchRootWindow(application).readWindow();
  await playground.click("share-screen");
  const picker = await waitForPicker();
  // Covers the window and uncovers it again. The Enter that follows works only if the picker has
  // survived both changes.
  for (const isCovered of [true, false]) await automation.windows.setCovered(id, isCovered);
  await picker.press("Enter");
  await playground.result("share-screen", /^Live/);

  await playground.click("share-screen");
  await waitForPicker();
  await application.press("Meta+h");
  await playground.result("share-screen", /^Refused: AbortError/);
  // The window was hidden by the shortcut above and has to be visible again for the next request.
  await automation.windows.show(id);

  // Without the Screen Recording permission, the page learns why it was refused.
  await automation.preferences.setMediaAccess("screen", "denied");
  await playground.click("share-screen");
  // Here the user declines to repair the permission, so the page receives a reason of its own
  // instead of the AbortError above.
  await user.answer("Cancel");
  await playground.result("share-screen", /^permission-recovery-cancelled/);
});

test("after a restart, the workspace whose session is opened ahead can share the screen", async () => {
  // Only `application` is kept, because the restart replaces the pages that the other helpers were
  // made for. The playground and the capture driver are created again below.
  const { application } = await startCapturing({ platform: "linux" });
  await application.quit();
  await application.restart();
  const playground = await openPlayground(application);
  await playground.click("share-screen");
  await (await createCaptureDriver(application).waitForPicker()).press("Enter");
  await playground.result("share-screen", /^Live/);
});
