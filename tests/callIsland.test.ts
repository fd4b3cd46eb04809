import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import {
  type PanelBehavior,
  type ProbeBehavior,
  writeIslandHelpers,
} from "../src/testing/nativePrograms/testIslandHelpers.ts";
import { assertAccessible } from "./support/accessibility.ts";
import type { Page } from "./support/page.ts";
import { startSignedIn } from "./support/signedIn.ts";

const resourcesPath = mkdtempSync(join(tmpdir(), "zorbel-island-"));
after(() => rmSync(resourcesPath, { recursive: true, force: true }));
const helpers = writeIslandHelpers(resourcesPath);

const application = await startSignedIn({ platform: "darwin", resourcesPath });
const { automation, waitFor } = application;
const root = await application.page("index.html");
const page = await application.page("Larkspur");
// On a busy machine, a page that axe-core examines would otherwise be reported as hung, and replaced.
await automation.pages.setHangTimeout(60_000);
await page.click("a", { text: /^Meetings/ });

/**
 * A hidden island counts as none, so this gives undefined both before the window exists and while
 * it is not shown.
 */
const findIsland = async () =>
  (await automation.windows.list()).find(({ looks, visible }) => visible && looks.title === "Call");
/**
 * Compares the window's exact bounds, always at the top edge of the screen. A missing island has
 * no bounds and simply keeps the wait going.
 */
async function waitForIsland(description: string, left: number, width: number, height: number) {
  await waitFor(`the island ${description}`, async () => {
    const { bounds } = (await findIsland()) ?? {};
    return bounds?.x === left && bounds.y === 0 && bounds.width === width && bounds.height === height;
  });
  // The page learns its size a little later, and until then its buttons are elsewhere.
  await (await openIslandPage()).waitFor(`innerWidth === ${width} && innerHeight === ${height}`);
}
const waitForNoIsland = () => waitFor("the island to go", async () => !(await findIsland()));
const openIslandPage = () => application.page("call-island.html");
const clickWorkspace = (position: number) =>
  root.click(`.side-bar li:nth-child(${position}) .workspace-button`);

/** Rests the pointer on the notch, so that the island expands. */
async function leaveTab(): Promise<void> {
  // Switching to the second workspace takes the meeting's tab out of view. The pointer then rests
  // at the island's centre in both of its sizes: 772 + 376 / 2 and 762 + 396 / 2 are both 960.
  await clickWorkspace(2);
  await automation.displays.moveCursor({ x: 960, y: 10 });
}

/** Presses a button through the native panel. */
async function press(island: Page, button: string): Promise<void> {
  const { bounds } = (await findIsland())!;
  // Gives the button's centre only once the button, or something inside it, is what lies at that
  // point. Until then the result is falsy and the wait goes on, so a covered or still moving
  // button is not clicked.
  const { x, y } = await island.waitFor<{ x: number; y: number }>(`(() => {
    const { left, top, width, height } = document.getElementById("${button}").getBoundingClientRect();
    const [x, y] = [left + width / 2, top + height / 2];
    return document.elementFromPoint(x, y)?.closest("#${button}") && { x, y };
  })()`);
  // The page measures from its own corner and the helper clicks on the screen, so the window's
  // position is added: with the island at 762, a centre at 100 becomes 862.
  helpers.click(bounds.x + x, bounds.y + y);
}

/**
 * Returns an expression for the page to evaluate, not an answer, so that it can also be negated
 * and waited for.
 */
const isPressed = (button: string) => `document.getElementById("${button}").ariaPressed === "true"`;

test("shows the call around the notch while its tab is out of view, and expands under the pointer", async () => {
  await page.click("button", { text: "Join meeting" });
  // With the meeting's own tab in view, joining alone must not bring up the island.
  assert.equal(await findIsland(), undefined);
  await clickWorkspace(2);
  await waitForIsland("around the notch", 772, 376, 38);
  await leaveTab();
  await waitForIsland("with its controls", 762, 396, 151);
  const island = await openIslandPage();
  assert.match(await island.text(), /Harbour Museum: weekly round\s+4 people\s+·\s+0:\d\d/);
  // Of the twelve hues, the one on which initials are the hardest to read.
  await island.evaluate(`document.querySelector("#speakers .avatar").style.setProperty("--hue", 75)`);
  await assertAccessible(island);
});

test("its buttons switch the devices without a click in the page, which gets them in no other way", async () => {
  // Catches the refusal inside the page and returns its name, which can be compared more exactly
  // than a failed evaluation.
  const capture = `navigator.mediaDevices.getUserMedia({ audio: true }).catch(({ name }) => name)`;
  assert.equal(await page.evaluate(capture), "NotAllowedError");
  const island = await openIslandPage();
  for (const device of ["microphone", "camera"]) {
    await press(island, device);
    await island.waitFor(isPressed(device));
  }
  // The page reports what it really has, so the buttons would be off again by now if it had been refused.
  await waitFor("the devices to be in use", async () => {
    // The call's popped-out page labels its buttons with what they would do next, so "Mute" and
    // "Stop video" mean that both devices are on.
    const popped = await application.page("about:blank");
    return /Mute\s+Stop video/.test(await popped.text());
  });
  // A second press on the same button must switch the microphone off again.
  await press(island, "microphone");
  await island.waitFor(`!(${isPressed("microphone")})`);
});

test("stays after Command+H, opens the meeting, and leaves it", async () => {
  const island = await openIslandPage();
  // The application's window is the one whose first page is the root page. Its id is kept because
  // its visibility and focus are read again later.
  const { id } = (await automation.windows.list()).find(({ pages }) => pages[0]?.id === root.id)!;
  const readWindow = async () => (await automation.windows.list()).find((window) => window.id === id)!;
  await automation.menus.pick("application", "hide");
  await waitFor(
    "only the island to return",
    async () => (await findIsland()) !== undefined && !(await readWindow()).visible,
  );
  await press(island, "open");
  await waitFor("the window to come back", async () => (await readWindow()).focused);
  await waitForNoIsland();
  await application.shownPage({ id: page.id });

  // Opening the meeting brought its tab back into view, so it must be left again before the island
  // can end the call.
  await leaveTab();
  await waitForIsland("with its controls", 762, 396, 151);
  await press(island, "end");
  await waitForNoIsland();
  await page.waitFor(`document.body.innerText.includes("Join meeting")`);
});

// The last column says whether the island's own window has to take the mouse. Only in the last row
// does a working panel take the clicks instead.
for (const [probe, panel, takesMouse] of [
  ["fail", "missing", true],
  ["hang", "exits", true],
  ["nonsense", "never ready", true],
  ["missing", "ok", false],
] as [ProbeBehavior, PanelBehavior, boolean][]) {
  test(`works with a notch probe: ${probe}, and an island panel: ${panel}`, async () => {
    rmSync(resourcesPath, { recursive: true });
    writeIslandHelpers(resourcesPath, probe, panel);
    // Another layout needs another probe. Without one, a built-in display's high menu bar means a notch.
    const [display] = await automation.displays.list();
    // The scale factor grows by one in each round, so every round has a layout that differs from
    // the one before.
    await automation.displays.change(display!.id, { internal: true, scaleFactor: display!.scaleFactor + 1 });
    await clickWorkspace(1);
    await page.click("button", { text: "Join meeting" });
    await leaveTab();
    // The island is 145 high here and not 151 as before, since its height no longer comes from a
    // working probe.
    await waitForIsland("with its controls", 762, 396, 145);
    await waitFor("the mouse to be taken or let through", async () => {
      const { looks } = (await findIsland())!;
      // Waits for the two to differ: an island that takes the mouse must not ignore mouse events,
      // and the other way round.
      return looks.ignoresMouseEvents !== takesMouse;
    });
    const island = await openIslandPage();
    // While the window lets the mouse through, a click sent to it would not arrive, so the button
    // is clicked by script.
    if (takesMouse) await island.click("#end");
    else await island.evaluate(`document.getElementById("end").click()`);
    await page.waitFor(`document.body.innerText.includes("Join meeting")`);
    await waitForNoIsland();
  });
}
