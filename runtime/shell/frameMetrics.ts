import type { Rectangle } from "electron";
import type { WindowLooks } from "./windowLooks.ts";

// As the screen page draws them.
const TITLE_BAR_HEIGHT = 38;
const MENU_BAR_HEIGHT = 28;

function hasTitleBar({ frame, titleBarStyle }: WindowLooks): boolean {
  return frame && titleBarStyle === "default";
}

export function hasMenuBar(
  looks: Pick<WindowLooks, "frame" | "menuBarVisible" | "autoHideMenuBar"> & { hasMenu: boolean },
): boolean {
  const { frame, hasMenu, menuBarVisible, autoHideMenuBar } = looks;
  return process.platform !== "darwin" && frame && hasMenu && menuBarVisible && !autoHideMenuBar;
}

/** What the window's own bounds hold above its pages. On Linux the title bar is the window manager's, outside them. */
export function getFrameHeight(looks: WindowLooks, fullScreen: boolean): number {
  const titleBar = hasTitleBar(looks) && !fullScreen && process.platform !== "linux" ? TITLE_BAR_HEIGHT : 0;
  return (
    titleBar + (hasMenuBar({ ...looks, hasMenu: looks.menu !== null }) && !fullScreen ? MENU_BAR_HEIGHT : 0)
  );
}

/** Where a maximised window comes to lie, its title bar included. */
export function getMaximizedBounds(looks: WindowLooks, { x, y, width, height }: Rectangle): Rectangle {
  const outside = hasTitleBar(looks) && process.platform === "linux" ? TITLE_BAR_HEIGHT : 0;
  return { x, y: y + outside, width, height: height - outside };
}
