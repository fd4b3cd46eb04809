import assert from "node:assert/strict";
import { test } from "node:test";
import { WORKSPACES } from "../service/workspaces.ts";
import type { Page } from "./support/page.ts";
import { startSignedIn } from "./support/signedIn.ts";

const application = await startSignedIn();
const window = await application.page("index.html");

const IS_SHOWN = `document.querySelector("[role=dialog]") !== null`;

const findOverlay = async () =>
  (await application.automation.pages.list()).find(
    ({ url, crashed }) => url.endsWith("overlay.html") && !crashed,
  );

/** Opens the About dialog with the action that the application menu sends, regardless of focus. */
async function openAbout(): Promise<Page> {
  await window.evaluate(`desktopIpc.send("action-bus/action-forwarded", { type: "menu-bar/about-clicked" })`);
  const dialog = await application.page("overlay.html");
  await dialog.waitFor(IS_SHOWN);
  return dialog;
}

async function describeWindow() {
  const [shown] = await application.automation.windows.list();
  return { focusedPage: shown?.focusedPage, topmostPage: shown?.pages.at(-1)?.id };
}

test("a dialog stays on top and focused across a workspace switch, then hands focus back", async () => {
  const [first, second] = WORKSPACES.map(({ name }) => name);
  const workspace = await application.page(first!);
  await application.waitFor(
    "the workspace to have focus",
    async () => (await describeWindow()).focusedPage === workspace.id,
  );
  const dialog = await openAbout();
  assert.deepEqual(await describeWindow(), { focusedPage: dialog.id, topmostPage: dialog.id });

  await window.evaluate(`document.querySelectorAll(".workspace-button")[1].click()`);
  const neighbour = await application.page(second!);
  await neighbour.waitFor("document.readyState === 'complete'");
  assert.deepEqual(await describeWindow(), { focusedPage: dialog.id, topmostPage: dialog.id });

  await dialog.press("Escape");
  await dialog.waitFor(`!(${IS_SHOWN})`);
  assert.deepEqual(await describeWindow(), { focusedPage: neighbour.id, topmostPage: neighbour.id });
});

test("a crashed dialog is restored twice; the third crash closes it and unblocks the window", async () => {
  await openAbout();
  // The overlay page may be created three times a minute, and the initial one counts.
  for (let crashes = 1; crashes <= 3; crashes += 1) {
    const overlay = await application.waitFor("the dialog", async () => {
      const found = await findOverlay();
      return found && (await application.automation.pages.evaluate(found.id, IS_SHOWN)) ? found : undefined;
    });
    await application.automation.pages.crash(overlay.id);
    await application.waitFor(
      "the crashed overlay to go away",
      async () => (await findOverlay())?.id !== overlay.id,
    );
  }
  await application.waitFor("the overlay to close", async () => !(await findOverlay()));
  await window.click('button[aria-label="New tab"]');
  await window.waitFor(`document.querySelectorAll(".tab").length === 1`);
});
