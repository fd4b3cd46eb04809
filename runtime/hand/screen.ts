/*
 * Connects a viewer's screen page to the shell. In one direction it gathers windows, menus,
 * message boxes, notifications and tray icons into one `Desktop` description; in the other it
 * turns the viewer's actions into calls on windows, pages and controls. Windows and pages are
 * named by id and looked up for each action, since they may have closed since they were described.
 */
import type { PageInput } from "../engine/pageHost.ts";
import { pageControl, webContents } from "../engine/webContents.ts";
import { openWindows } from "../shell/desktop.ts";
import { menuControls } from "../shell/menuControls.ts";
import { messageBoxControls } from "../shell/messageBoxes.ts";
import { nativeTheme } from "../shell/nativeTheme.ts";
import type { NativeWindow } from "../shell/nativeWindow.ts";
import { notificationControls } from "../shell/notification.ts";
import { getName } from "../shell/paths.ts";
import { displayControls, screen as displays } from "../shell/screen.ts";
import { trayControls } from "../shell/tray.ts";
import { describeWindows } from "./describeWindows.ts";
import type { Area, Desktop, Screen, Size } from "./desktop.shared.ts";
import { findUnderneath } from "./underneath.ts";
import { watchDesktop } from "./watchDesktop.ts";

function describeDesktop(): Desktop {
  const windows = describeWindows();
  const boxes = messageBoxControls.list().map((box) => {
    // Stays undefined for a box without a window, and for one whose window is not among those
    // described.
    const over = windows.find((window) => window.id === box.window)?.content;
    return { ...box, over };
  });
  const trayIcons = trayControls.list().map(({ id, title, tooltip, image, hasMenu }) => {
    const menu = menuControls.read({ tray: id });
    // On Windows `opensMenu` is false even for an icon that has a menu.
    return { id, tooltip: tooltip || title, image, menu, opensMenu: hasMenu && process.platform !== "win32" };
  });
  return {
    application: getName(),
    platform: process.platform as Desktop["platform"],
    dark: nativeTheme.shouldUseDarkColors,
    size: displays.getPrimaryDisplay().size,
    windows,
    menuBar: process.platform === "darwin" ? menuControls.read("application") : [],
    openMenu: menuControls.readOpen(),
    boxes,
    notifications: notificationControls.list(),
    trayIcons,
  };
}

/** One window, given by its id or title, and what is open above it. */
function describeAlone(wanted: string): Desktop {
  const desktop = describeDesktop();
  // Windows are listed from the lowest up, so of several with the same title the lowest is taken.
  const window = desktop.windows.find(({ id, title }) => String(id) === wanted || title === wanted);
  if (!window) {
    const others = desktop.windows.map(({ id, title }) => `${id} "${title}"`).join(", ");
    throw new Error(`There is no window "${wanted}". These are open: ${others || "none"}`);
  }
  // Comparing by identity works because `over` is the very `content` object of a window in the
  // same description. Boxes that lie over no window are kept.
  const boxes = desktop.boxes.filter(({ over }) => !over || over === window.content);
  return { ...desktop, windows: [window], boxes };
}

function findWindow(id: number): NativeWindow {
  const window = openWindows().find((candidate) => candidate.id === id);
  if (!window) throw new Error(`There is no window ${id} any more`);
  return window;
}

/** A smaller display leaves no window out of reach. */
function fitDisplay({ width, height }: Size): void {
  const { id, bounds } = displays.getPrimaryDisplay();
  // Without a change of size the windows must stay where they are, so nothing is moved.
  if (bounds.width === width && bounds.height === height) return;
  // The display changes before the windows move, because `moveInside` reads the new work area.
  displayControls.change(id, { bounds: { ...bounds, width, height } });
  for (const window of openWindows()) window.setBounds(moveInside(window.getNormalBounds()));
}

function moveInside(bounds: Area): Area {
  const { workArea } = displays.getPrimaryDisplay();
  // In a space of 1280 from 0, a window 400 wide at 1000 moves to 880. One 1500 wide would land at
  // -220, so the outer maximum puts it at 0 and it sticks out at the far end. Sizes are not
  // changed.
  const move = (start: number, length: number, from: number, space: number) =>
    Math.max(from, Math.min(start, from + space - length));
  return {
    ...bounds,
    x: move(bounds.x, bounds.width, workArea.x, workArea.width),
    y: move(bounds.y, bounds.height, workArea.y, workArea.height),
  };
}

async function moveMouse(pageId: number, input: PageInput) {
  const contents = webContents.fromId(pageId);
  // The page may have closed while the mouse was moving; that is no error here, unlike in
  // `findWindow`.
  if (!contents || !("x" in input)) return undefined;
  await pageControl(contents).input(input);
  // Only a move looks for what lies underneath, and only after the page has received the input.
  return input.type === "mouseMove" ? findUnderneath(contents, input.x, input.y) : undefined;
}

/** What the screen page can do, in the words of the shell. */
export function createScreen(gone: AbortSignal): Screen {
  return {
    // The description is passed as a function, so that it can be made anew for each look. With a
    // window given, it throws once that window is no longer found.
    watch: (viewer, window) =>
      watchDesktop(viewer, gone, window === undefined ? describeDesktop : () => describeAlone(window)),
    resize: fitDisplay,
    mouse: moveMouse,
    async key(input) {
      // Keys carry no page id: they go to the page that has the focus, and are dropped if there is
      // none.
      const contents = webContents.getFocusedWebContents();
      if (contents) await pageControl(contents).input(input);
    },
    focusWindow(id) {
      const window = findWindow(id);
      window.restore();
      window.focus();
    },
    placeWindow(id, { x, y, width, height }) {
      const window = findWindow(id);
      // The viewer gives the place of the content, but `setBounds` takes the whole window. With 32
      // above the content, y 200 and height 600 become y 168 and height 632.
      const above = window.getContentBounds().y - window.getBounds().y;
      window.setBounds({ x, y: y - above, width, height: height + above });
    },
    pressWindowButton(id, button) {
      const window = findWindow(id);
      // Any button other than these two toggles between maximised and normal.
      if (button === "close") window.close();
      else if (button === "minimize") window.minimize();
      else if (window.isMaximized()) window.unmaximize();
      else window.maximize();
    },
    pickMenuItem: menuControls.pick,
    closeMenu: menuControls.close,
    answerBox: (id, button, checkboxChecked) => messageBoxControls.answer(id, { button, checkboxChecked }),
    // Answers without naming a button, which leaves the outcome to the message box.
    dismissBox: (id) => messageBoxControls.answer(id, {}),
    clickTrayIcon: trayControls.click,
    clickNotification: notificationControls.click,
    pressNotificationAction: notificationControls.pressAction,
    replyToNotification: notificationControls.reply,
    closeNotification: (id) => notificationControls.close(id),
  };
}
