/*
 * Drives the picture-in-picture window of a meeting, once as macOS and once as Windows. Both
 * applications start while the file loads, and the loop registers the same tests for each, with
 * helpers bound to that application. The tests of a platform build on each other: the first joins
 * the meeting, later ones find the window and the selected workspace as the one before left them,
 * and the last crashes the page. The helpers look the window up anew each time, because it moves,
 * closes and is replaced.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { assertAccessible } from "./support/accessibility.ts";
import { waitForDialog } from "./support/dialog.ts";
import type { Page } from "./support/page.ts";
import { startSignedIn } from "./support/signedIn.ts";

/**
 * Serves as a position in the window or on the screen, and also as a distance.
 */
interface Point {
  readonly x: number;
  readonly y: number;
}

/**
 * This first movement shows up in the result: the window ends this much further left than the
 * distance alone would put it.
 */
const NUDGE_PX = 5;

const applications = {
  darwin: await startSignedIn({ platform: "darwin" }),
  win32: await startSignedIn({ platform: "win32" }),
};

for (const [platform, application] of Object.entries(applications)) {
  const { automation, waitFor } = application;
  const root = await application.page("index.html");
  const page = await application.page("Larkspur");
  // On a busy machine, a page that axe-core examines would otherwise be reported as hung, and lose its window.
  await automation.pages.setHangTimeout(60_000);
  await page.click("a", { text: /^Meetings/ });

  // Also finds a window that has been created but not shown yet, and gives undefined if there is
  // none.
  const findWindow = async () =>
    (await automation.windows.list()).find(({ looks }) => looks.title === "Zorbel picture in picture");
  // Being there is not enough: the window must also be visible.
  const waitForWindow = () =>
    waitFor("the window", async () => {
      const window = await findWindow();
      return window?.visible ? window : undefined;
    });
  const waitForNoWindow = () => waitFor("the window to close", async () => !(await findWindow()));
  const readSize = async () => {
    const { width, height } = (await findWindow())!.bounds;
    return `${width} × ${height}`;
  };
  // Counts from 1. The meeting is in workspace 1, and the tests go to workspace 2 to leave it.
  const clickWorkspace = (position: number) =>
    root.click(`.side-bar li:nth-child(${position}) .workspace-button`);

  /** A page that has just opened a window has to wait before it may open the next. */
  async function untilPageMayOpenAgain(): Promise<void> {
    // The 400 ms count from the call of this function, not from the moment the window closed.
    const start = Date.now();
    // Until the page knows that its window has closed, it would use that one again.
    await page.waitFor("documentPictureInPicture.window === null");
    await waitFor("the next window to be allowed", () => Date.now() - start > 400);
  }

  // Also works while a window is already open. The last wait is for a mark on the document itself,
  // since a visible window may not have its content ready.
  async function popOut(): Promise<Page> {
    await page.click("button", { text: "Pop out" });
    const { id } = await waitForWindow();
    const popped = await application.page({ window: id });
    await popped.waitFor("document.documentElement.dataset.desktopPip");
    return popped;
  }

  /** Presses at a point of the window, and drags until the window has moved or changed its size. */
  async function drag(popped: Page, start: Point, distance: Point): Promise<void> {
    const { id } = popped;
    const { x, y, width, height } = (await findWindow())!.bounds;
    // The target is fixed on the screen, so it stays put while the window moves under it.
    const end = { x: x + start.x + distance.x, y: y + start.y + distance.y };
    const input = (type: "mouseMove" | "mouseDown" | "mouseUp", point: Point) =>
      automation.pages.input(id, { type, ...point, button: "left", clickCount: 1 });
    // The same point of the screen has other coordinates in the window once that has moved.
    const inputAtEnd = async (type: "mouseMove" | "mouseUp") => {
      // Read again for every event, because the previous one may have moved the window.
      const { bounds } = (await findWindow())!;
      await input(type, { x: end.x - bounds.x, y: end.y - bounds.y });
      return bounds;
    };
    await input("mouseMove", start);
    await input("mouseDown", start);
    // A drag begins only after a few pixels.
    await input("mouseMove", { x: start.x + NUDGE_PX, y: start.y });
    // The window keeps its distance to where the cursor is when the main process learns of the drag.
    await popped.evaluate("DesktopPip.getState()");
    // Sends the move again and again until it takes effect. A move is recognised by the right edge
    // and a resize by that edge or the height, so a window that is to be moved needs a horizontal
    // distance: a purely vertical one would never end this wait.
    await waitFor("the window to follow", async () => {
      const bounds = await inputAtEnd("mouseMove");
      return bounds.x + bounds.width !== x + width || bounds.height !== height;
    });
    await inputAtEnd("mouseUp");
  }

  test(`on ${platform}, a page in a meeting opens nothing without a click`, async () => {
    await page.click("button", { text: "Join meeting" });
    // Forgets the click.
    await automation.windows.blur((await automation.windows.list())[0]!.id);
    // Turns the rejection into its message, so that `evaluate` returns a text to compare.
    const outcome = page.evaluate("documentPictureInPicture.requestWindow().catch(({ message }) => message)");
    assert.equal(await outcome, "PiP window request was not authorized");
    assert.equal(await page.evaluate("open('about:blank') === null"), true);
  });

  test(`on ${platform}, a click moves the moving picture into a window above all others`, async () => {
    const popped = await popOut();
    const { looks, focused } = await waitForWindow();
    // The window has the focus because a click opened it. One that opens by itself must not take
    // it, as a later test checks.
    assert.deepEqual([looks.alwaysOnTop, looks.frame, focused], [true, false, true]);
    // The rest of the document belongs to the hosted application.
    await assertAccessible(popped, "#__desktop_pip_shell__");
    await popped.waitFor("document.querySelector('video').currentTime > 0");
    const readTime = () => popped.evaluate<number>("document.querySelector('video').currentTime");
    const time = await readTime();
    // A position above zero only shows that the video once played. A growing one shows that it
    // still runs after the move to another document.
    await waitFor("the picture to move on", async () => (await readTime()) > time);
    await popped.click("button", { text: "Unmute" });
    await popped.click("button", { text: "Mute" });
  });

  test(`on ${platform}, the window is dragged by its strip, resized by its grip, and switches its layout`, async () => {
    const popped = await popOut();
    const { bounds } = await waitForWindow();
    // The press at x = 200 is nudged to 205 before the window starts to follow. The cursor then
    // ends at 200 - 300 = -100, which is 305 to the left of 205, so the window moves by -300 - 5.
    // The nudge has no vertical part, so y changes by exactly -200.
    await drag(popped, { x: 200, y: 30 }, { x: -300, y: -200 });
    await waitFor("the window to be where it was dragged", async () => {
      const { x, y } = (await findWindow())!.bounds;
      return x === bounds.x - 300 - NUDGE_PX && y === bounds.y - 200;
    });
    // The page learns its new position a little later, and measures the next drag from it.
    await popped.waitFor(`screenX === ${bounds.x - 300 - NUDGE_PX} && screenY === ${bounds.y - 200}`);
    // The grip is taken at y = 285 and pulled up by 200, which would leave far less than the 228
    // at which the height stops.
    await drag(popped, { x: 445, y: 285 }, { x: 100, y: -200 });
    await waitFor("the smallest height", async () => (await readSize()) === "560 × 228");
    await popped.click("[aria-label='Switch to vertical picture in picture']");
    // The vertical layout brings its own size, whatever the user had dragged the window to before.
    await waitFor("the vertical layout", async () => (await readSize()) === "320 × 460");
    await popped.waitFor("document.querySelector('[data-layout]').dataset.layout === 'vertical'");
  });

  test(`on ${platform}, a touch in the window counts as one in its page, and a drag does not`, async () => {
    const { id } = await popOut();
    // Tells whether the page is granted a call, which here depends on a recent touch. A granted
    // call is cancelled at once, so that none is left over.
    const mayCall = () =>
      page.evaluate(`Zorbel.prepareOutgoingCall("voice").then(async (id) => {
        if (id) await Zorbel.cancelOutgoingCall(id);
        return id !== null;
      })`);
    const touch = { type: "press", by: "touch", x: 200, y: 150 } as const;
    // Moves 60 pixels between touch and release, which makes it a drag. It has to come before the
    // plain touch: once a touch has counted, the page might be granted a call for that reason.
    await automation.pages.input(id, { ...touch, end: { x: 260, y: 150 } });
    assert.equal(await mayCall(), false);
    await automation.pages.input(id, touch);
    assert.equal(await mayCall(), true);
  });

  test(`on ${platform}, the hosted application may switch the layout itself`, async () => {
    const popped = await popOut();
    // The page supplies its own `toggleLayout`, which notes the wish and passes it on to the
    // window. `void` keeps `evaluate` from having to return an object that holds a function.
    await page.evaluate(`void (window.__desktopPipLayoutSelection = {
      toggleLayout({ nextLayout }) {
        document.documentElement.dataset.asked = nextLayout;
        return documentPictureInPicture.window.DesktopPip.setLayout(nextLayout);
      },
    })`);
    await popped.click("[aria-label='Switch to vertical picture in picture']");
    await waitFor("the vertical layout", async () => (await readSize()) === "320 × 460");
    await popped.waitFor("document.querySelector('[data-layout]').dataset.layout === 'vertical'");
    // Proves that the click went through the page's function and did not switch the layout
    // directly.
    assert.equal(await page.evaluate("document.documentElement.dataset.asked"), "vertical");
  });

  test(`on ${platform}, the controls show while the pointer moves, and fade once it rests`, async () => {
    const popped = await popOut();
    const readOpacity = () =>
      popped.evaluate("getComputedStyle(document.getElementById('__desktop_pip_toolbar__')).opacity");
    let x = 100;
    await waitFor("the controls to show", async () => {
      // Each round uses a new position, so that every event is a real movement.
      x += 1;
      await automation.pages.input(popped.id, { type: "mouseMove", x, y: 150 });
      // The computed value is a text, and a fade that is half done gives a fraction, so only the
      // finished state matches.
      return (await readOpacity()) === "1";
    });
    await waitFor("the controls to fade", async () => (await readOpacity()) === "0");
  });

  test(`on ${platform}, the toolbar minimises the window and returns to the tab that opened it`, async () => {
    const popped = await popOut();
    await popped.click("[aria-label='Minimize picture in picture']");
    await waitFor("the window to be minimised", async () => (await findWindow())?.state === "minimized");
    // The same button brings a minimised window back.
    await page.click("button", { text: "Pop out" });
    await waitFor("the window to be restored", async () => (await findWindow())?.state !== "minimized");
    // Leaves the meeting's workspace first, so that the return has to select it again.
    await clickWorkspace(2);
    // This handler objects to closing, and the window must close all the same.
    await popped.evaluate("void (onbeforeunload = (event) => event.preventDefault())");
    await popped.click("[aria-label='Return to main window']");
    await waitForNoWindow();
    await application.shownPage({ id: page.id });
    await page.waitFor("document.querySelector('.call-place video') !== null");
  });

  test(`on ${platform}, the picture comes back whenever the user returns, even before the window is shown`, async () => {
    // The moments run from the earliest to the latest point at which a return can cross with the
    // opening of the window. Each wait ends as soon as its stage is reached, and the user then
    // returns at once.
    const moments: [string, () => unknown][] = [
      ["at once", () => {}],
      ["after the page knows", () => page.waitFor("__desktopWorkspaceVisibility === 'hidden'")],
      ["after the window is created", () => waitFor("the window", findWindow)],
      ["after the picture has moved", () => page.waitFor("!document.querySelector('.call-place video')")],
      ["after the window is shown", waitForWindow],
    ];
    // Every round ends in workspace 1 with the picture back in the page, which is where the next
    // one begins.
    for (const [moment, wait] of moments) {
      await untilPageMayOpenAgain();
      await clickWorkspace(2);
      await wait();
      await clickWorkspace(1);
      await waitForNoWindow();
      await page.waitFor("__desktopWorkspaceVisibility === 'visible'");
      await waitFor(`the picture after a return ${moment}`, () =>
        page.evaluate("document.querySelector('.call-place video') !== null"),
      );
    }
  });

  test(`on ${platform}, the call opens its window by itself when the user leaves the tab, and takes it back on return`, async () => {
    await untilPageMayOpenAgain();
    await clickWorkspace(2);
    assert.equal((await waitForWindow()).focused, false);
    await clickWorkspace(1);
    await waitForNoWindow();

    await untilPageMayOpenAgain();
    // Opened by a click this time, so leaving and returning must not close it.
    await popOut();
    await clickWorkspace(2);
    await clickWorkspace(1);
    // Without this wait, the check could run before the page had reacted to the return, and would
    // pass too early.
    await page.waitFor("__desktopWorkspaceVisibility === 'visible'");
    assert.equal((await findWindow())?.visible, true);
  });

  test(`on ${platform}, a dialog closes the window that has opened by itself`, async () => {
    // The window that the previous test left open was opened by hand. It has to go, so that the
    // next one opens by itself.
    await page.evaluate("documentPictureInPicture.window.close()");
    await waitForNoWindow();
    await untilPageMayOpenAgain();
    await clickWorkspace(2);
    await waitForWindow();
    await root.evaluate(`desktopIpc.send("action-bus/action-forwarded", { type: "menu-bar/about-clicked" })`);
    await waitForNoWindow();
    await page.waitFor("document.querySelector('.call-place video') !== null");
    const dialog = await waitForDialog(application);
    await dialog.click("[role=dialog] button", { text: "Close" });
    // The crash test pops out from the page, so its workspace must be selected again.
    await clickWorkspace(1);
  });

  test(`on ${platform}, the window goes with its opener, also in a crash`, async () => {
    await popOut();
    // Nothing can use this page afterwards, so this test has to stay the last.
    await automation.pages.crash(page.id);
    await waitForNoWindow();
  });
}
