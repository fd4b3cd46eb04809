/*
 * Checks on macOS how hiding, covering and showing windows affects the application: its menus, its
 * tray item, the dialogs of its pages and the question on quitting. The tests share one signed-in
 * application with a single workspace, so each undoes what it changed, such as the foreign window,
 * the cover or the active meeting, before the next relies on it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { createMenuDriver } from "./support/menus.ts";
import { watchRootWindow } from "./support/rootWindow.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const [server] = WORKSPACE_SERVERS;
const application = await startSignedIn({ platform: "darwin" }, [server!]);
const { automation } = application;
const { readWindow, waitForWindow } = watchRootWindow(application);
const menu = createMenuDriver(application, "application");
const user = createUser(application);

test("Hide Others, Show All and Bring All to Front act on the windows of all applications", async () => {
  await menu.waitForItem("services", {});
  const root = (await readWindow()).id;
  const other = await automation.windows.openForeign({ title: "Notes" });
  const listWindows = async () =>
    (await automation.windows.list()).filter(({ visible }) => visible).map(({ id }) => id);
  assert.deepEqual(await listWindows(), [root, other]);
  await menu.pick("front");
  // The order counts in these comparisons. "front" has to swap the two windows, and "unhide" has
  // to bring both back in that swapped order.
  assert.deepEqual(await listWindows(), [other, root]);
  await menu.pick("hideOthers");
  assert.deepEqual(await listWindows(), [root]);
  await menu.pick("unhide");
  assert.deepEqual(await listWindows(), [other, root]);
  await automation.windows.close(other);
});

test("the tray menu shows the hidden app again", async () => {
  const tray = createMenuDriver(application, { tray: (await automation.tray.list())[0]!.id });
  await application.press("Meta+h");
  // One menu item both hides and shows, so the test waits for the label to change before picking
  // it.
  await tray.waitForItem("toggleWindow", { label: "Show" });
  await tray.pick("toggleWindow");
  await waitForWindow({ visible: true, focused: true });
  await tray.waitForItem("toggleWindow", { label: "Hide" });
});

test("a page's dialogs are dismissed while others cover the window, and the user can end a loop of them", async () => {
  const page = await user.shownPage(server!.workspaceName!);
  const { id } = await readWindow();
  await automation.windows.setCovered(id, true);
  // Nobody answers these dialogs, yet the script returns: `confirm` gives false, and `alert` gives
  // undefined, which is turned into a string so that it can be compared.
  assert.deepEqual(await page.evaluate(`[String(alert("Saved")), confirm("Delete?")]`), ["undefined", false]);
  const confirmInFrame = page.evaluate(`new Promise((resolve) => {
    const frame = document.createElement("iframe");
    frame.srcdoc = "<p>Embedded</p>";
    frame.onload = () => resolve(frame.contentWindow.confirm("Sure?"));
    document.body.append(frame);
  })`);
  assert.equal(await confirmInFrame, false);
  await automation.windows.setCovered(id, false);

  // The timer lets `evaluate` return before the loop starts to block the page. Each "OK" makes
  // `confirm` true and brings up the next dialog. Ticking the checkbox in the second one has to
  // make a later `confirm` false, which ends the loop and sets the mark.
  await page.evaluate(`setTimeout(() => {
    while (confirm("Again?"));
    document.body.dataset.loop = "ended";
  })`);
  await user.answer("OK");
  const second = await user.waitForMessageBox();
  await automation.messageBoxes.answer(second.id, { button: "OK", checkboxChecked: true });
  await page.waitFor("document.body.dataset.loop");
});

test("while the app is hidden, a quit question shows it again", async () => {
  const page = await user.shownPage(server!.workspaceName!);
  await page.waitFor("document.documentElement.dataset.zorbelAppRendered");
  await page.evaluate("Zorbel.setMeetingActive(true)");
  await application.press("Meta+h");
  await waitForWindow({ visible: false });
  await automation.application.quit();
  await user.waitForMessageBox();
  await waitForWindow({ visible: true });
  assert.match(await user.answer(), /call|meeting/i);

  // With the meeting over there is nothing to ask, so the hidden application must quit with code 0
  // straight away.
  await page.evaluate("Zorbel.setMeetingActive(false)");
  await application.press("Meta+h");
  await waitForWindow({ visible: false });
  assert.deepEqual(await application.quit(), { code: 0, signal: null });
});
