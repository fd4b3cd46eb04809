import type { PopupOptions } from "electron";
import { emitVetoable } from "../shellEvents.ts";
import type { BaseWindow } from "../windows/baseWindow.ts";
import { screen } from "../windows/displays.ts";
import type { Menu } from "./menu.ts";

interface PopupMenu {
  readonly menu: Menu;
  readonly window: BaseWindow;
  /** In screen coordinates. */
  readonly x: number;
  readonly y: number;
  readonly sourceType: PopupOptions["sourceType"];
  closed(): void;
}

let open: PopupMenu | undefined;

export function openMenu(): PopupMenu | undefined {
  return open;
}

/**
 * Shows the menu until an item is picked or it is closed. Only one popup menu is open at a time. On Windows, a
 * click on another window closes the menu by taking the focus from its window.
 */
export function openPopupMenu(
  menu: Menu,
  window: BaseWindow,
  { x, y, sourceType, callback }: PopupOptions,
): void {
  closePopupMenu();
  const close = () => closePopupMenu(menu);
  const content = window.getContentBounds();
  const cursor = screen.getCursorScreenPoint();
  open = {
    menu,
    window,
    x: x === undefined ? cursor.x : content.x + x,
    y: y === undefined ? cursor.y : content.y + y,
    sourceType,
    closed() {
      window.off("blur", close);
      callback?.();
    },
  };
  if (process.platform === "win32") window.on("blur", close);
  emitVetoable(menu, "menu-will-show");
}

/** Runs `pick`, the chosen item's action, before the `callback` passed to `popup()`. */
export function closePopupMenu(menu?: Menu, pick?: () => void): void {
  const closing = open;
  if (!closing || (menu && closing.menu !== menu)) return;
  open = undefined;
  emitVetoable(closing.menu, "menu-will-close");
  pick?.();
  closing.closed();
}
