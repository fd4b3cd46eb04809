/*
 * Drives the application menu of one signed-in application with two workspaces, by item id and by
 * keyboard shortcut, and checks the effect on pages, tabs, windows, the tray and the OS. The tests
 * must run in order, and each has to leave a state that the next can use, such as the first
 * workspace being visible and focused. The last test relaunches the application, after which the
 * shared checks of the menu items run on it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { getServerId } from "../src/servers/serverIdentity.shared.ts";
import { waitForDialog } from "./support/dialog.ts";
import { testMenuItems } from "./support/menuItems.ts";
import { createMenuDriver } from "./support/menus.ts";
import { watchRootWindow } from "./support/rootWindow.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const [LARKSPUR, TIDEWATER] = [WORKSPACE_SERVERS[0]!, WORKSPACE_SERVERS[1]!];

// The tests share one application: each continues from the state that the previous one leaves.
const application = await startSignedIn({ setsBadges: true }, [LARKSPUR, TIDEWATER]);
const { automation, waitFor } = application;
const { rootPage, shownPage, waitForTabs, answer, pickFromMenuOf } = createUser(application);
const { readWindow, waitForWindow } = watchRootWindow(application);
const window = await rootPage();
/**
 * Bound to the id of this window, so it serves until the relaunch in the last test, which needs a
 * new driver.
 */
const menu = createMenuDriver(application, { window: (await readWindow()).id });
const home = await shownPage(LARKSPUR.workspaceName!);

test("back, forward and reload act on the visible page, and ask before losing work", async () => {
  await home.click("a", { text: "Your profile" });
  await home.waitFor(`document.querySelector("input[name=role]") !== null`);
  await application.press("Alt+ArrowLeft");
  await home.waitFor(`document.querySelector("input[name=role]") === null`);
  await menu.pick("forward");
  await home.click("input[name=role]");
  // The typed character is the unsaved work that makes the items below ask before they act.
  await home.type("!");

  // Each document has its own time origin, so a changed value proves that the page was really
  // reloaded.
  const loadedAt = await home.evaluate("performance.timeOrigin");
  for (const id of ["back", "reload", "disableGpu"]) {
    await menu.pick(id);
    // No button is named here, and the answer must leave the page alone. The text is checked once
    // after all three items, since losing it at any of them would show there.
    await answer();
  }
  assert.equal(await home.evaluate(`document.querySelector("input[name=role]").value.endsWith("!")`), true);
  await menu.pick("reload");
  await answer("Reload and discard");
  await home.waitFor(`performance.timeOrigin !== ${loadedAt}`);
  // Until the new document is painted, Chromium drops its keys, and they would go to the menu.
  await home.evaluate(
    "new Promise((painted) => requestAnimationFrame(() => requestAnimationFrame(painted)))",
  );
});

test("a key that the page handles does not reach the menu, and a dialog disables the actions", async () => {
  // With `once`, the page swallows only the first press. The same shortcut then reaches the menu
  // in the loop below, where it opens the dialog.
  await home.evaluate(`addEventListener("keydown", (event) => event.preventDefault(), { once: true })`);
  await application.press("Control+Shift+R");
  await menu.waitForItem("reload", { enabled: true });
  for (const open of [() => application.press("Control+Shift+R"), () => menu.pick("about")]) {
    await open();
    // Waiting for the disabled state first gives the later wait for the enabled state a meaning:
    // it then shows that Escape has closed the dialog.
    await menu.waitForItem("reload", { enabled: false });
    await waitForDialog(application);
    await application.press("Escape");
    await menu.waitForItem("reload", { enabled: true });
  }
});

test("Find opens the find bar over the visible page", async () => {
  await home.press("Control+f");
  const findBar = await application.shownPage("find-bar");
  // Escape is sent to whatever has the focus, so the input of the find bar must have it first.
  await findBar.waitFor(`document.activeElement.matches("input")`);
  await application.press("Escape");
  await waitForWindow({ focusedPage: home.id });
});

test("tabs open and close, another workspace gets the focus, and Settings opens in it", async () => {
  await menu.pick("newTab");
  await menu.pick("newTab");
  // The asterisk marks the active tab. Of two new tabs the second is active; closing it activates
  // the first, and closing that one leaves an empty list, with only the home page.
  await waitForTabs("Inbox, Inbox *");
  await menu.pick("close");
  await waitForTabs("Inbox *");
  await application.press("Control+Alt+w");
  await waitForTabs("");

  await menu.pick(getServerId(TIDEWATER));
  const page = await shownPage(TIDEWATER.workspaceName!);
  await waitForWindow({ focusedPage: page.id });
  // The shortcut for the settings needs the workspace's app to be running, not just its page to be
  // visible.
  await page.waitFor("document.documentElement.dataset.zorbelAppRendered");
  await application.press("Control+,");
  await application.page(`${TIDEWATER.url}settings`);
  // Goes back to the first workspace, because the following tests work on `home`.
  await menu.pick(getServerId(LARKSPUR));
  await waitForWindow({ focusedPage: home.id });
});

test("the sign-in view has its own zoom, which never applies around a workspace", async () => {
  // Compared at the end of the test, to show that zooming the sign-in view has not changed the
  // size of the workspace's page.
  const width = await home.evaluate("innerWidth");
  await menu.pick("zoomOut");
  await home.waitFor("devicePixelRatio < 1");
  await menu.pick("resetZoom");
  await home.waitFor("devicePixelRatio === 1");

  await application.press("Control+n");
  await menu.waitForItem("newTab", { enabled: false });
  await window.press("Control+=");
  await window.waitFor("devicePixelRatio > 1");
  // The root window's zoom depends on what it shows: exactly 1 around a workspace, and the
  // enlarged value again when the sign-in view returns. The second visit to the workspace shows
  // that the remembered value does not leak into it.
  for (const [id, zoom] of [
    [getServerId(LARKSPUR), "=== 1"],
    ["addNewServer", "> 1"],
    [getServerId(LARKSPUR), "=== 1"],
  ] as const) {
    await menu.pick(id);
    await window.waitFor(`devicePixelRatio ${zoom}`);
  }
  await waitForWindow({ focusedPage: home.id });
  await home.waitFor(`innerWidth === ${width}`);
});

test("the window, tool and support items reach the OS", async () => {
  // The same key is pressed twice, so the window is back to normal for the steps that follow.
  for (const state of ["fullscreen", "normal"] as const) {
    await application.press("F11");
    await waitForWindow({ state });
    await menu.waitForItem("showFullScreen", { checked: state === "fullscreen" });
  }
  for (const hasMenuBar of [false, true]) {
    await application.press("Control+Shift+M");
    await waitFor("the menu bar", async () => (await readWindow()).looks.menuBarVisible === hasMenuBar);
  }
  for (const open of [
    () => application.press("F10"),
    () => window.evaluate(`desktopIpc.invoke("chrome-bar/show-application-menu", { x: 8.4, y: 38 })`),
  ]) {
    await open();
    const { x, items } = await waitFor("the popup", () => automation.menus.readOpen());
    // The popup's position is on the screen, so the left edge of the window's content is
    // subtracted. Both ways of opening must give 8, which means that the 8.4 sent by the page is
    // rounded, and both must show the 7 top-level items.
    assert.deepEqual([x - (await readWindow()).content.x, items.length], [8, 7]);
    await automation.menus.close();
  }

  for (const id of ["developerMode", "openAllDevTools", "openConfigFolder", "contactSupport"]) {
    await menu.pick(id);
  }
  // Joining the lists makes `$` test the end of the last opened path, and `^` below test the start
  // of the first opened URL.
  assert.match((await automation.systemShell.readOpenedPaths()).join(), /profile$/);
  assert.match((await automation.systemShell.readOpenedUrls()).join(), /^mailto:support@/);
  // The OS reports a failure to open a path as a message in the result and not as an exception, so
  // the application has to look at the result to log it.
  await automation.systemShell.setOpenPathResult("No file manager");
  await menu.pick("openDownloadsFolder");
  await application.waitForOutput(/Could not open the Downloads folder/);
  await menu.pick("resetAppData");
  // Declines the reset, since the following tests still need the signed-in workspaces.
  await answer();
});

test("with a tray, Close hides the window, and the tray shows the badge and brings it back", async () => {
  await menu.pick("showTrayIcon");
  await home.evaluate("Zorbel.setBadge(40)");
  const readTray = (count: number) =>
    waitFor("the badge", async () => {
      // Returns the tray only when the requested badge has reached the count, so the number of
      // image changes is not read too early.
      const [tray] = await automation.tray.list();
      return (await automation.system.readRequested()).badgeCount >= count && tray;
    });
  const { id, imageChanges } = await readTray(40);
  const readBuilds = async () => [
    await automation.menus.readIdentity({ window: (await readWindow()).id }),
    await automation.menus.readIdentity({ tray: id }),
  ];
  // Taken before the badge and the tabs change. Equal identities at the end show that neither the
  // window's menu nor the tray's was built again for such changes.
  const builds = await readBuilds();
  // Raises the badge 50 times, from 41 to 90. The tray's image must not change again after 40, so
  // the number of image changes stays the same.
  await home.evaluate("for (let count = 41; count <= 90; count++) Zorbel.setBadge(count)");
  assert.equal((await readTray(90)).imageChanges, imageChanges);
  await menu.pick("newTab");
  await waitForTabs("Inbox *");
  await menu.pick("closeAllTabs");
  await waitForTabs("");
  assert.deepEqual(await readBuilds(), builds);

  // The same item closed a tab in an earlier test. Now that no tab is left it acts on the window,
  // which is hidden and not closed because the tray icon is on.
  await menu.pick("close");
  await waitForWindow({ visible: false });
  await createMenuDriver(application, { tray: id }).pick("toggleWindow");
  await waitForWindow({ visible: true, focused: true });
});

test("a hidden workspace is restored from the Workspaces menu", async () => {
  const serverId = getServerId(TIDEWATER);
  await pickFromMenuOf(`.workspace-button[title^="${TIDEWATER.workspaceName}"]`, "Hide from Sidebar");
  await menu.pick(`restore:${serverId}`);
  await menu.waitForItem(serverId, { enabled: true });
  // No workspace is hidden any more, so the submenu for hidden ones must be gone as well.
  assert.ok((await menu.list()).every(({ id }) => id !== "hiddenWorkspaces"));
});

test("sharing error reports offers a restart, and says so until then", async () => {
  await menu.pick("shareErrorReports");
  const offer = await waitFor("the offer", async () => (await automation.messageBoxes.list())[0]);
  // The pages' reports go through the main process, so they too need the restart.
  assert.doesNotMatch(offer.detail ?? "", /already|too/);
  // Putting the restart off keeps the choice: the item is checked, and its label tells that a
  // restart is still due. Switching it off again brings back the plain label.
  await answer("Later");
  const { label } = await menu.waitForItem("shareErrorReports", { checked: true });
  assert.match(label, /Restart Required/);
  await menu.pick("shareErrorReports");
  await menu.waitForItem("shareErrorReports", { checked: false, label: "Share Crash and Error Reports" });
});

test("a restart without the GPU cannot be repeated", async () => {
  await menu.pick("disableGpu");
  await application.waitForRelaunch();
  // The relaunched process has a new window, which may take a moment to appear, so its id is
  // waited for and given to a new driver.
  const relaunched = createMenuDriver(application, { window: (await waitFor("a window", readWindow)).id });
  await relaunched.waitForItem("disableGpu", { enabled: false });
});

// Goes on with the application that the tests above have left.
testMenuItems(application, "linux");
