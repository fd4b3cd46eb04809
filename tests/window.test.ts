/*
 * Runs the application and checks its main window: bounds across restarts, hiding and closing,
 * colours, title and badge, zoom and navigation. The tests read the window again through
 * findWindow after a change instead of keeping an earlier result. Where a change may take a moment
 * to arrive, expectWindow repeats that reading until the selected part equals the expected value.
 * Each test starts its own application, so settings changed in one do not reach the next.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, test } from "node:test";
import { isDeepStrictEqual } from "node:util";
import { startService } from "../service/service.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { type Application, startApplication } from "./support/application.ts";
import { waitForDialog } from "./support/dialog.ts";
import { createMenuDriver } from "./support/menus.ts";
import type { Page } from "./support/page.ts";
import { createSignedInProfile, startSignedIn } from "./support/signedIn.ts";

type Window = Awaited<ReturnType<Application["automation"]["windows"]["list"]>>[number];

async function findWindow(application: Application): Promise<Window> {
  await application.waitForOutput(/initialization completed/);
  return (await application.automation.windows.list())[0]!;
}

async function expectWindow<Value>(
  application: Application,
  select: (window: Window) => Value,
  expected: Value,
) {
  let actual: Value;
  const probe = async () => {
    actual = select(await findWindow(application));
    // Selectors often build a new array for each reading, so the comparison has to be by content;
    // `===` would never match and the wait could not end.
    return isDeepStrictEqual(actual, expected);
  };
  // The description is a function because the value found last is not known yet when the wait
  // begins.
  await application.waitFor(() => `${JSON.stringify(expected)} (found ${JSON.stringify(actual)})`, probe);
}

/**
 * Name and value are pasted into the script, so "isTrayIconEnabled" and false become
 * `desktopIpc.send("atom-state/isTrayIconEnabled/set", false)`. Callers check the effect on the
 * window separately.
 */
function changeSetting(shell: Page, name: string, value: boolean): Promise<void> {
  return shell.evaluate(`desktopIpc.send("atom-state/${name}/set", ${value})`);
}

test("the window reopens on its last display, or at the default bounds if that is unplugged", async () => {
  const addSecondDisplay = [
    "displays",
    "add",
    { bounds: { x: 1920, y: 0, width: 1600, height: 900 } },
  ] as const;
  await using application = await startApplication({ prepare: [addSecondDisplay] });
  const { id, bounds: defaultBounds } = await findWindow(application);
  // The second display covers x from 1920 to 3520 and y from 0 to 900, so this window, from 2100
  // to 3000 and from 150 to 750, lies entirely on it.
  await application.automation.windows.place(id, { x: 2100, y: 150, width: 900, height: 600 });
  const { bounds } = await findWindow(application);
  // Quitting while maximized means that two things must survive the restart: the state, and the
  // smaller bounds that unmaximizing goes back to.
  await application.automation.windows.maximize(id);
  await application.quit();

  await application.restart();
  assert.equal((await findWindow(application)).state, "maximized");
  await application.automation.windows.unmaximize(id);
  assert.deepEqual((await findWindow(application)).bounds, bounds);
  await application.quit();

  // The empty list replaces the step that added the display, so nothing is left at x 2100 and the
  // saved bounds cannot be used.
  await application.restart({ prepare: [] });
  assert.deepEqual((await findWindow(application)).bounds, defaultBounds);
  await application.automation.windows.close(id);
  assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
});

test("macOS: a login launch stays hidden until a dock click, and closing only hides", async () => {
  const service = await startService();
  // `await using` disposes of the application when the test function ends, so it is gone before
  // this hook stops the service it uses.
  after(() => service.stop());
  const { appData, environment, network } = await createSignedInProfile(service, []);
  const settings = { isTransparentWindowEnabled: true };
  writeFileSync(join(environment.ZORBEL_DEV_USER_DATA, "overridden-settings.json"), JSON.stringify(settings));
  const prepare = [["system", "setLoginItems", { openAtLogin: true, wasOpenedAtLogin: true }]] as const;
  await using application = await startApplication({
    platform: "darwin",
    appData,
    environment,
    network,
    prepare,
  });
  const { automation } = application;
  const { id, visible, pages } = await findWindow(application);
  assert.deepEqual([visible, pages.length], [false, 1]);

  await automation.application.activate();
  await expectWindow(application, ({ focused }) => focused, true);
  await automation.theme.set({ dark: true });
  await automation.windows.setFullScreen(id, true);
  await expectWindow(application, ({ state }) => state, "fullscreen");
  await automation.windows.close(id);
  // State and visibility are compared in one reading. A window that has left full screen but is
  // still on show does not pass.
  await expectWindow(application, ({ state, visible }) => [state, visible], ["normal", false]);
  const { looks } = await findWindow(application);
  assert.deepEqual([looks.vibrancy, looks.backgroundColor], ["sidebar", "#00000000"]);
});

test("Windows: the window follows the colour scheme, the unread count and the close settings", async () => {
  const application = await startSignedIn(
    { platform: "win32", setsBadges: true },
    WORKSPACE_SERVERS.slice(0, 1),
  );
  const { automation } = application;
  const { id } = await findWindow(application);
  const [shell, workspace] = [await application.page("index.html"), await application.page("Larkspur")];
  const chrome = ({ looks }: Window) => [looks.backgroundMaterial, looks.backgroundColor];
  const IS_DARK = `getComputedStyle(document.body).color === "rgb(242, 242, 244)"`;
  await expectWindow(application, chrome, ["tabbed", "#00000000"]);
  await workspace.evaluate("Zorbel.setColorScheme('dark')");
  // `#0b0b0f` is rgb(11, 11, 15), the colour that the shell's body must have below, so window and
  // page match.
  await expectWindow(application, chrome, ["none", "#0b0b0f"]);
  await shell.waitFor(IS_DARK);
  // Without the material behind it, a see-through page would show nothing but the window's colour.
  await shell.waitFor(`getComputedStyle(document.body).backgroundColor === "rgb(11, 11, 15)"`);
  // The page's own media query still reports light, so its choice of dark has not come back to it
  // as a system preference.
  assert.equal(await workspace.evaluate("matchMedia('(prefers-color-scheme: dark)').matches"), false);
  await automation.preferences.setColor("window", "#202040FF");
  await automation.theme.set({ highContrast: true });
  // High contrast wins over the workspace's dark scheme: the window takes the system colour set
  // above, without its alpha digits, so `#202040FF` is reported as `#202040`.
  await expectWindow(application, chrome, ["none", "#202040"]);

  const unread = ({ looks, visible }: Window) => [looks.title, looks.overlayText, looks.flashing, visible];
  // The count that the page writes into its own title is dropped: "(99+) Inbox" is shown as
  // "Inbox".
  await workspace.evaluate("Zorbel.setBadge(); document.title = '(99+) Inbox'");
  await expectWindow(application, unread, ["Inbox", undefined, false, true]);
  await changeSetting(shell, "isFlashFrameEnabled", true);
  await changeSetting(shell, "isShowWindowOnUnreadChangedEnabled", true);
  await changeSetting(shell, "isMinimizeOnCloseEnabled", true);
  // The tray icon must be off here, because the window's title carries no count while it is on, as
  // the check near the end shows.
  await changeSetting(shell, "isTrayIconEnabled", false);
  await automation.windows.hide(id);
  await workspace.evaluate("Zorbel.setBadge('•')");
  // A dot brings the hidden window back but does not make it flash; the number 12 below does both
  // jobs' worth of signalling, with its count in the overlay text.
  await expectWindow(application, unread, ["(•) Inbox", "Unread messages", false, true]);
  await workspace.evaluate("Zorbel.setBadge(12)");
  await expectWindow(application, unread, ["(12) Inbox", "12 unread notifications", true, true]);

  await automation.windows.close(id);
  await expectWindow(application, ({ state }) => state, "minimized");
  // Without this, the last close would only minimize the window again, and the wait for the exit
  // would not be met.
  await changeSetting(shell, "isMinimizeOnCloseEnabled", false);
  await changeSetting(shell, "isTrayIconEnabled", true);
  await expectWindow(application, ({ looks }) => looks.title, "Inbox");
  await changeSetting(shell, "isTrayIconEnabled", false);
  await expectWindow(application, ({ looks }) => looks.title, "(12) Inbox");
  await automation.windows.close(id);
  assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
});

test("zooming the sign-in view leaves the dialogs at their size", async () => {
  await using application = await startApplication();
  const menu = createMenuDriver(application, { window: (await findWindow(application)).id });
  const shell = await application.page("index.html");
  await menu.pick("zoomIn");
  // Waits for the zoom to take effect before the dialog opens; otherwise a ratio of 1 in the
  // dialog would prove nothing.
  await shell.waitFor("devicePixelRatio > 1");
  await menu.pick("about");
  const dialog = await waitForDialog(application);
  assert.deepEqual(await dialog.evaluate("devicePixelRatio"), 1);
});

test("the root page cannot navigate, and opens only allowed URL schemes externally", async () => {
  await using application = await startApplication();
  await findWindow(application);
  const shell = await application.page("index.html");
  // The marker lives on the global object, which a navigation would replace. The refused scheme is
  // opened before the allowed one, so it has had its turn by the time the mail link shows up.
  await shell.evaluate(`globalThis.isSameDocument = true;
    location.search = "?elsewhere";
    for (const url of ["ssh://palvix.example", "mailto:help@palvix.example"]) open(url);`);
  const readOpened = application.automation.systemShell.readOpenedUrls;
  await application.waitFor("the mailto: link to open", async () => (await readOpened()).length > 0);
  assert.deepEqual(await readOpened(), ["mailto:help@palvix.example"]);
  // Gives the empty query only if the marker survived. After a navigation, the name would be
  // undefined and the script would throw.
  assert.equal(await shell.evaluate("isSameDocument && location.search"), "");
});
