/*
 * Implements the API through which a screen page shows and operates the application's desktop.
 * `createScreen` builds it for one client: `watch` delivers descriptions made by
 * `describeDesktop`, or by `describeSingleWindow` if one window is wanted, and the other methods
 * turn the client's actions into calls on the shared controls. Mouse input names its page, whereas
 * a key is offered to the shortcuts first, then to the focused page, and without one to the
 * focused window's menu. The session keeps no desktop state of its own, so all clients see and
 * change the same one.
 */
import { toKeyboardInput } from "../engine/input/input.ts";
import type { PageInput } from "../engine/pages/pageHost.ts";
import { listPages, webContents } from "../engine/pages/webContents.ts";
import { controls } from "../shell/controls.ts";
import { pressAccelerator } from "../shell/menus/menuControls.ts";
import { nativeTheme } from "../shell/system/nativeTheme.ts";
import { BaseWindow } from "../shell/windows/baseWindow.ts";
import { screen as displays } from "../shell/windows/displays.ts";
import { changeDisplay } from "./changeDisplay.ts";
import { describeWindows } from "./describeWindows.ts";
import type { Desktop, HitTestResult, Screen } from "./desktop.shared.ts";
import { closeList, noticeList, readOpenList } from "./dropDownList.ts";
import { hitTestThroughViews } from "./hitTest.ts";
import { pages, sendInput } from "./pages.ts";
import { watchDesktop } from "./watchDesktop.ts";

const { application, menus, messageBoxes, notifications, shortcuts, tray, windows } = controls;

/**
 * Builds a new snapshot from the current state of the controls. An open menu takes precedence over
 * an open drop-down list. A message box whose window is not among the described ones has no `over`
 * and counts as standing for itself: box A without a window and box B over window 3 are returned
 * as B, A.
 */
function describeDesktop(): Desktop {
  const shownWindows = describeWindows();
  const trayIcons = tray.list().map(({ id, title, tooltip, image, isTemplate, hasMenu }) => {
    // On Windows this is false even for an icon that has a menu, though the menu is still read and
    // sent.
    const opensMenu = hasMenu && process.platform !== "win32";
    return { id, tooltip: tooltip || title, image, isTemplate, menu: menus.read({ tray: id }), opensMenu };
  });
  const { size, scaleFactor } = displays.getPrimaryDisplay();
  return {
    application: application.describe().name,
    platform: process.platform as Desktop["platform"],
    dark: nativeTheme.shouldUseDarkColors,
    display: { ...size, scaleFactor },
    windows: shownWindows,
    menuBar: process.platform === "darwin" ? menus.read("application") : [],
    openMenu: menus.readOpen() ?? readOpenList(),
    messageBoxes: messageBoxes
      .list()
      .map((box) => ({ ...box, over: shownWindows.find(({ id }) => id === box.window)?.content }))
      // Those of a window are behind those that stand for themselves, such as the system's settings.
      .sort((a, b) => Number(!a.over) - Number(!b.over)),
    notifications: notifications.list(),
    trayIcons,
  };
}

/** Describes a desktop with only one window, given by id or title, and the message boxes shown over it. */
function describeSingleWindow(wanted: string): Desktop {
  const desktop = describeDesktop();
  // The id is compared as text, so "3" finds the window with id 3 or one titled "3", whichever is
  // listed first.
  const window = desktop.windows.find(({ id, title }) => String(id) === wanted || title === wanted);
  if (!window) {
    const open = desktop.windows.map(({ id, title }) => `${id} "${title}"`).join(", ");
    throw new Error(`There is no window "${wanted}". These are open: ${open || "none"}`);
  }
  // Compares by identity, which works because `describeDesktop` uses the window's own `content`
  // object as `over`. A copy there would drop the window's boxes. Boxes without `over` are kept.
  const shown = desktop.messageBoxes.filter(({ over }) => !over || over === window.content);
  return { ...desktop, windows: [window], messageBoxes: shown };
}

/**
 * Resolves only after the page has been given the input. The hit test result is returned for moves
 * alone; other input yields undefined.
 */
async function moveMouse(page: number, input: PageInput): Promise<HitTestResult | undefined> {
  await sendInput(page, input);
  // Checked after the input was sent, because it is the press that may open a drop-down list.
  if (input.type === "mouseDown") noticeList(webContents.fromId(page));
  return input.type === "mouseMove" ? hitTestThroughViews(page, input.x, input.y) : undefined;
}

/** Also finds a page of another program, such as the system browser. */
const findFocusedPage = () => listPages().find((contents) => contents.isFocused());

/**
 * Returns a truthy value if a shortcut took the key. Only key presses count, so the release of a
 * shortcut's key still goes to the focused page.
 */
const pressShortcut = (input: PageInput) =>
  input.type === "keyDown" && shortcuts.pressKey(toKeyboardInput(input));

async function pressKey(input: PageInput): Promise<void> {
  if (pressShortcut(input)) return;
  // Looked up for each key, since the previous one may have moved the focus.
  const contents = findFocusedPage();
  if (!contents) {
    // Without a focused page, the window still handles its menu's accelerators.
    if (input.type === "keyDown") pressAccelerator(BaseWindow.getFocusedWindow(), toKeyboardInput(input));
    return;
  }
  await sendInput(contents.id, input);
  if (input.type === "keyDown") noticeList(contents);
}

async function readSelection(): Promise<string> {
  // The selection is read in the page's main world. With "hello" in a text field and a selection
  // from 1 to 3, the result is "el"; a password field yields nothing, like a desktop without a
  // focused page.
  const contents = findFocusedPage();
  return contents ? ((await pages.evaluate(contents.id, SELECTION)) as string) : "";
}

/** Reads a text field's selection from the field itself, and any other from `getSelection()`. */
const SELECTION = /* js */ `(() => {
  const { value, selectionStart, selectionEnd, type } = document.activeElement ?? {};
  if (type === "password") return "";
  return selectionStart == null ? String(getSelection()) : value.slice(selectionStart, selectionEnd);
})()`;

/** Creates the screen page's API for one client. Updates stop when `disconnected` aborts. */
export function createScreen(disconnected: AbortSignal): Screen {
  // Methods such as `windows.place` are handed over without their object, so they must not rely on
  // `this` being the control that they come from.
  return {
    // Passes a function rather than a finished description, so that the desktop can be described
    // anew whenever it is called.
    watch: (viewer, window) =>
      watchDesktop(
        viewer,
        disconnected,
        window === undefined ? describeDesktop : () => describeSingleWindow(window),
      ),
    changeDisplay,
    moveCursor: controls.displays.moveCursor,
    mouse: moveMouse,
    key: pressKey,
    pressShortcut,
    readSelection,
    focusWindow(id) {
      // Restored first, so that a minimized window is visible when it gets the focus.
      windows.restore(id);
      windows.focus(id);
    },
    placeWindow: windows.place,
    pressWindowButton(id, button) {
      // The state is read now rather than taken from the client, whose picture of the window may
      // be out of date.
      const isMaximized = windows.list().some((window) => window.id === id && window.state === "maximized");
      // The same button toggles: it maximizes a normal window and unmaximizes a maximized one.
      // Other button names are also the names of the methods to call on `windows`.
      if (button === "maximize" && isMaximized) windows.unmaximize(id);
      else windows[button](id);
    },
    pressThumbarButton: windows.pressThumbarButton,
    pickMenuItem(owner, path) {
      // "open" stands for whatever `describeDesktop` reported as `openMenu`, so the menu comes
      // before the list here too. A list has no submenus, so the first element of the path is the
      // whole choice.
      if (owner === "open" && !menus.readOpen()) void closeList(path[0]);
      else menus.pick(owner, path);
    },
    // The client does not say which of the two is open, so both are closed, the list without a
    // choice.
    closeMenu() {
      menus.close();
      void closeList();
    },
    answerMessageBox: (id, button, checkboxChecked) => messageBoxes.answer(id, { button, checkboxChecked }),
    // Answers with neither a button nor a checkbox state, which tells a dismissal from a pressed
    // button.
    dismissMessageBox: (id) => messageBoxes.answer(id, {}),
    clickTrayIcon: tray.click,
    clickNotification: notifications.click,
    pressNotificationAction: notifications.pressAction,
    replyToNotification: notifications.reply,
    // Wrapped so that only the id is passed on, whatever else the client sends.
    closeNotification: (id) => notifications.close(id),
  };
}
