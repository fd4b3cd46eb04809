/*
 * Opens a popup from the playground page on simulated macOS and sends it the menu's shortcuts, to
 * check that they act on the popup and not on the workspace behind it. Load times and pixel ratios
 * of both pages tell which one was reloaded or zoomed. The popup is closed before the shared
 * checks of the menu items run on the same application.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { POPUP_PATH } from "../service/pages/playground/addresses.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { testMenuItems } from "./support/menuItems.ts";
import { createMenuDriver } from "./support/menus.ts";
import { openPlayground } from "./support/playground.ts";
import { startSignedIn } from "./support/signedIn.ts";

const application = await startSignedIn({ platform: "darwin" }, WORKSPACE_SERVERS.slice(0, 2));

test("darwin: in a popup, the menu reloads, steps and zooms the popup's page and leaves the workspace alone", async () => {
  const { page, click } = await openPlayground(application);
  // `popup` is declared further down, so this may be called only after the popup's page has been
  // found.
  const readLoadTimes = () =>
    Promise.all([page, popup].map((each) => each.evaluate<number>("performance.timeOrigin")));
  const [rootWindow] = await application.automation.windows.list();
  await click("open-popup");
  const popup = await application.page(POPUP_PATH);
  const { id } = await application.waitFor("the focused popup", async () =>
    (await application.automation.windows.list()).find(({ focused, id }) => focused && id !== rootWindow!.id),
  );
  const [workspaceLoad, popupLoad] = await readLoadTimes();

  // Adds a history entry without loading a document, so stepping back and forward changes the hash
  // but not the load time that is compared later.
  await popup.evaluate(`history.pushState(null, "", "#next")`);
  for (const [keys, hash] of [
    ["Meta+[", ""],
    ["Meta+]", "#next"],
  ]) {
    await application.press(keys!);
    await popup.waitFor(`location.hash === "${hash}"`);
  }
  // The keys are sent in a row and their effects checked together afterwards. That the popup still
  // exists and has the focus shows that finding and closing tabs did not affect it.
  for (const keys of ["Meta+=", "Meta+f", "Meta+Shift+R", "Meta+Alt+w", "Meta+r"]) {
    await application.press(keys);
  }
  await popup.waitFor(`performance.timeOrigin !== ${popupLoad}`);
  assert.equal((await readLoadTimes())[0], workspaceLoad);
  assert.equal(await page.evaluate("devicePixelRatio"), 1);
  await popup.waitFor("devicePixelRatio > 1");
  await createMenuDriver(application, "application").pick("resetZoom");
  await popup.waitFor("devicePixelRatio === 1");
  const { focused } = (await application.automation.windows.list()).find((window) => window.id === id)!;
  assert.equal(focused, true);

  await application.press("Meta+w");
  await application.waitFor(
    "the popup to close",
    async () => (await application.automation.windows.list()).length === 1,
  );
});

testMenuItems(application, "darwin");
