import type { Rectangle } from "electron";
import type { WindowLooks } from "./windowLooks.ts";

// Must match the heights that the screen page draws.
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

/**
 * Returns the height of the title and menu bars inside the window's bounds. On Linux the window manager draws
 * the title bar outside the bounds.
 */
export function getFrameHeight(looks: WindowLooks, fullScreen: boolean): number {
  const titleBar = hasTitleBar(looks) && !fullScreen && process.platform !== "linux" ? TITLE_BAR_HEIGHT : 0;
  return (
    titleBar + (hasMenuBar({ ...looks, hasMenu: looks.menu !== null }) && !fullScreen ? MENU_BAR_HEIGHT : 0)
  );
}

/** Returns a maximised window's bounds in a work area, leaving room for the title bar on Linux. */
export function getMaximizedBounds(looks: WindowLooks, { x, y, width, height }: Rectangle): Rectangle {
  const outside = hasTitleBar(looks) && process.platform === "linux" ? TITLE_BAR_HEIGHT : 0;
  return { x, y: y + outside, width, height: height - outside };
}
