/*
 * Registers three tests that drive one running application through its menu and its accelerators,
 * then wait for the effect on the page, the tabs, the window, a setting or the OS. A table
 * supplies the chords and the extra items of the platform. The tests depend on their order: the
 * first creates the menu driver that the other two use and leaves the first workspace on screen,
 * and the last quits the application.
 */
import { test } from "node:test";
import { WORKSPACE_SERVERS } from "../../service/workspaces.ts";
import type { Application } from "./application.ts";
import { waitForDialog } from "./dialog.ts";
import { createMenuDriver, pickFromMenuButton } from "./menus.ts";
import { watchRootWindow } from "./rootWindow.ts";
import { createUser } from "./user.ts";

/**
 * The order matters: the first test expects the accelerator ending in 2 to show the second of
 * these and the one ending in 1 to show the first.
 */
const [LARKSPUR, TIDEWATER] = [WORKSPACE_SERVERS[0]!, WORKSPACE_SERVERS[1]!];

/** Settings that an item turns on and off, by the item's id. */
const TOGGLES = {
  showTrayIcon: "isTrayIconEnabled",
  showWindowOnUnread: "isShowWindowOnUnreadChangedEnabled",
  flashFrameOnUnread: "isFlashFrameEnabled",
  loadWorkspacesOnDemand: "workspaceLifecycle",
  launchAtLogin: "isLaunchAtLoginEnabled",
  developerMode: "isDeveloperModeEnabled",
};

/**
 * `workspace` is only the start of a chord, to which a test adds the number: "Control+Shift+" and
 * 2 give "Control+Shift+2". In `toggles`, a key is the id of the menu item and its value is the
 * name under which the setting is read.
 */
const PLATFORMS = {
  linux: {
    primary: "Control",
    keys: {
      back: "Alt+ArrowLeft",
      forward: "Alt+ArrowRight",
      closeAllTabs: "Control+Alt+w",
      workspace: "Control+Shift+",
    },
    toggles: { ...TOGGLES, showMenuBar: "isMenuBarEnabled" },
  },
  win32: {
    primary: "Control",
    keys: {
      back: "Alt+ArrowLeft",
      forward: "Alt+ArrowRight",
      closeAllTabs: "Control+Shift+W",
      workspace: "Control+Shift+",
    },
    toggles: { ...TOGGLES, minimizeOnClose: "isMinimizeOnCloseEnabled" },
  },
  darwin: {
    primary: "Meta",
    keys: { back: "Meta+[", forward: "Meta+]", closeAllTabs: "Meta+Alt+w", workspace: "Meta+Alt+" },
    toggles: TOGGLES,
  },
};

/**
 * Tests the menu's items and accelerators in an application that runs on `platform` and is signed in to the
 * first two workspaces. The last test quits it.
 */
export function testMenuItems(application: Application, platform: keyof typeof PLATFORMS): void {
  const { primary, keys, toggles } = PLATFORMS[platform];
  const isMac = platform === "darwin";
  const { waitFor } = application;
  const { rootPage, shownPage, waitForTabs, answer } = createUser(application);
  const { readWindow, waitForWindow } = watchRootWindow(application);
  const press = (chord: string) => application.press(chord);
  // Assigned inside the first test, because outside macOS the driver needs the id of a window that
  // can only be read once the application runs. Without that test, the later ones would find it
  // undefined.
  let menu: ReturnType<typeof createMenuDriver>;

  // Only the editing items take the way through the button on Windows. The later tests pick from
  // the window's menu there too.
  const pickFromShownMenu = (id: string) =>
    platform === "win32" ? pickFromMenuButton(application, id) : menu.pick(id);

  test(`${platform}: editing and the accelerators act on the page, its tabs and the workspaces`, async () => {
    await (await rootPage()).click(`.workspace-button[title^="${LARKSPUR.workspaceName}"]`);
    const home = await shownPage(LARKSPUR.workspaceName!);
    await home.waitFor("document.documentElement.dataset.zorbelAppRendered");
    menu = createMenuDriver(application, isMac ? "application" : { window: (await readWindow()).id });

    // Until the web app runs, the application asks before it leaves a page that has received a key.
    const waitForWebApp = (condition: string) =>
      home.waitFor(`${condition} && document.documentElement.dataset.zorbelAppRendered`);
    await home.click("a", { text: "Documents" });
    await waitForWebApp(`location.pathname === "/documents"`);
    await press(`${primary}+,`);
    await waitForWebApp(`location.pathname === "/settings"`);
    await press(keys.back);
    await waitForWebApp(`location.pathname !== "/settings"`);
    await press(keys.forward);
    await waitForWebApp(`location.pathname === "/settings"`);

    await home.click("input[name=role]");
    const role = `document.querySelector("input[name=role]").value`;
    // Each step starts from what the one before it left, so the order is fixed. The field must
    // hold text at first: selecting keeps it, cutting empties the field, pasting fills it again,
    // undoing empties it and redoing fills it.
    for (const [id, isEmpty] of [
      ["selectAll", false],
      ["cut", true],
      ["paste", false],
      ["undo", true],
      ["redo", false],
    ] as const) {
      await pickFromShownMenu(id);
      await home.waitFor(`(${role} === "") === ${isEmpty}`);
    }
    // Every load of a document gets a new time origin, so a changed value proves the reload. It
    // has to be read before the chord. The edited field is what brings up the question answered
    // below.
    const loadedAt = await home.evaluate("performance.timeOrigin");
    await press(`${primary}+r`);
    await answer("Reload and discard");
    await home.waitFor(`performance.timeOrigin !== ${loadedAt}`);
    await press(`${primary}+=`);
    await home.waitFor("devicePixelRatio > 1");
    await press(`${primary}+0`);
    await home.waitFor("devicePixelRatio === 1");

    await press(`${primary}+t`);
    await waitForTabs("Inbox *");
    await press(`${primary}+t`);
    await waitForTabs("Inbox, Inbox *");
    await press(`${primary}+w`);
    await waitForTabs("Inbox *");
    await press(keys.closeAllTabs);
    await waitForTabs("");

    await press(`${keys.workspace}2`);
    await shownPage(TIDEWATER.workspaceName!);
    // The wait shows that the chord had its effect while the second workspace is on screen: a new
    // tab can't be opened from the menu.
    await press(`${primary}+n`);
    await menu.waitForItem("newTab", { enabled: false });
    // The next test looks for this workspace's page as the shown one, so it must be back on
    // screen.
    await press(`${keys.workspace}1`);
    await shownPage(LARKSPUR.workspaceName!);
  });

  test(`${platform}: the items for dialogs, captures and settings do what they say`, async () => {
    const dialogs = [
      "reloadClearingCache",
      "about",
      ...(platform === "linux" ? [] : ["meetingDetectionSettings"]),
    ];
    for (const id of dialogs) {
      await menu.pick(id);
      // An open dialog disables this item, and closing it enables it again. Waiting for both keeps
      // one dialog from overlapping the next.
      await menu.waitForItem("reload", { enabled: false });
      await waitForDialog(application);
      await press("Escape");
      await menu.waitForItem("reload", { enabled: true });
    }
    if (platform !== "linux") {
      // The same chord is pressed twice and the item changes its id in between. The empty
      // expectation accepts the item whether or not it is enabled.
      for (const id of ["stopTranscribing", "transcribeMeeting"]) {
        await press(isMac ? "Meta+Alt+t" : "Control+Shift+Y");
        await menu.waitForItem(id, {});
      }
    }
    await press(`${primary}+Shift+C`);
    const home = await shownPage(LARKSPUR.workspaceName!);
    await home.waitFor(`document.querySelector(".clip-panel")?.hidden === false`);

    const window = await rootPage();
    for (const [id, key] of Object.entries(toggles)) {
      // Settings are compared as JSON text, so ones that aren't booleans work too. The text is
      // quoted once more for the script: a setting of true is read as the string true and compared
      // with "true".
      const value = `desktopIpc.invoke("atom-state/${key}/initial").then(JSON.stringify)`;
      // The second round shows that the item also changes the setting when it has already been
      // used once.
      for (let count = 1; count <= 2; count += 1) {
        const before = await window.evaluate<string>(value);
        await menu.pick(id);
        await window.waitFor(`${value}.then((now) => now !== ${JSON.stringify(before)})`);
      }
    }
    for (const isHidden of [true, false]) {
      await press(isMac ? "Shift+Meta+s" : "Control+Shift+S");
      await window.waitFor(`document.querySelector(".side-bar").inert === ${isHidden}`);
    }
  });

  test(`${platform}: the items for the window and the OS do what they say`, async () => {
    for (const state of ["fullscreen", "normal"] as const) {
      await (isMac ? menu.pick("showFullScreen") : press("F11"));
      await waitForWindow({ state });
    }
    await press(`${primary}+m`);
    await waitForWindow({ state: "minimized" });
    const { id } = await readWindow();
    await application.automation.windows.restore(id);
    await application.automation.windows.focus(id);
    await waitForWindow({ state: "normal", focused: true });
    // The first two are expected to open paths and the last a URL. The waits below want exact
    // totals, so anything else recorded as opened would make them fail.
    for (const id of ["openConfigFolder", "openDownloadsFolder", "contactSupport"]) await menu.pick(id);
    await waitFor(
      "the folders",
      async () => (await application.automation.systemShell.readOpenedPaths()).length === 2,
    );
    await waitFor(
      "the email",
      async () => (await application.automation.systemShell.readOpenedUrls()).length === 1,
    );
    await press(`${primary}+q`);
    await application.waitForExit();
  });
}
