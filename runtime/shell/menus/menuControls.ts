import type { Input, KeyboardEvent } from "electron";
import { grantForeground } from "../application/applicationVisibility.ts";
import { BaseWindow } from "../windows/baseWindow.ts";
import { focusWindow, openWindows } from "../windows/desktop.ts";
import { nativeWindow } from "../windows/nativeWindow.ts";
import { matchesAccelerator } from "./accelerators.ts";
import { Menu, type MenuItem } from "./menu.ts";
import { closePopupMenu, openMenu } from "./popupMenu.ts";
import { findTrayMenu } from "./tray.ts";

export interface MenuEntry {
  /** The item's index at each level, starting from the top-level menu. */
  readonly path: readonly number[];
  readonly id: string;
  readonly type: MenuItem["type"];
  readonly label: string;
  readonly accelerator: string;
  readonly enabled: boolean;
  readonly checked: boolean;
  readonly items: readonly MenuEntry[];
}

/** "open" is the popup menu that is currently shown. */
export type MenuOwner = "application" | "open" | { readonly window: number } | { readonly tray: number };

function findMenu(owner: MenuOwner): Menu | null | undefined {
  if (owner === "application") return Menu.getApplicationMenu();
  if (owner === "open") return openMenu()?.menu;
  if ("tray" in owner) return findTrayMenu(owner.tray);
  const window = BaseWindow.fromId(owner.window);
  return window && (nativeWindow(window).looks.menu as Menu | null);
}

/** Lists visible items only. The indices in `path` still count hidden ones. */
function describe(menu: Menu | null | undefined, above: readonly number[] = []): MenuEntry[] {
  return (menu?.items ?? []).flatMap((item, position) => {
    if (!item.visible) return [];
    const path = [...above, position];
    const { id, type, label, enabled, checked } = item;
    const accelerator = item.accelerator ?? "";
    return [{ path, id, type, label, accelerator, enabled, checked, items: describe(item.submenu, path) }];
  });
}

function findItem(menu: Menu, wanted: string | readonly number[]): MenuItem | undefined {
  if (typeof wanted !== "string") {
    const [position = -1, ...below] = wanted;
    const item = menu.items[position];
    return below.length > 0 && item?.submenu ? findItem(item.submenu, below) : item;
  }
  for (const item of menu.items) {
    const found =
      item.id === wanted || item.label === wanted ? item : item.submenu && findItem(item.submenu, wanted);
    if (found) return found;
  }
  return undefined;
}

const noKeys: KeyboardEvent = {
  altKey: false,
  ctrlKey: false,
  metaKey: false,
  shiftKey: false,
  triggeredByAccelerator: false,
};

function findAccelerated(menu: Menu | null, input: Input): MenuItem | undefined {
  for (const item of menu?.items ?? []) {
    if (!item.enabled) continue;
    if (item.submenu) {
      const found = findAccelerated(item.submenu, input);
      if (found) return found;
    } else if (item.accelerator && item.registerAccelerator && matchesAccelerator(item.accelerator, input)) {
      return item;
    }
  }
  return undefined;
}

function findItemForKey(window: BaseWindow | null, input: Input): MenuItem | undefined {
  const owner = process.platform === "darwin" || !window ? "application" : { window: window.id };
  return findAccelerated(findMenu(owner) ?? null, input);
}

/** Outside macOS, Chromium itself carries out the editing keys and they never reach the menu. */
const EDITING_ROLES = ["undo", "redo", "cut", "copy", "paste", "selectAll"];

export function hasAccelerator(window: BaseWindow | null, input: Input): boolean {
  const item = findItemForKey(window, input);
  return item !== undefined && (process.platform === "darwin" || !EDITING_ROLES.includes(item.role ?? ""));
}

/** Returns true if a menu item handled the key press. */
export function pressAccelerator(window: BaseWindow | null, input: Input): boolean {
  const item = findItemForKey(window, input);
  if (!item) return false;
  const { alt: altKey, control: ctrlKey, meta: metaKey, shift: shiftKey } = input;
  item.click({ altKey, ctrlKey, metaKey, shiftKey, triggeredByAccelerator: true }, window ?? undefined);
  return true;
}

export const menuControls = {
  read: (owner: MenuOwner): MenuEntry[] => describe(findMenu(owner)),
  /** Returns a number that changes whenever the owner is given a newly built menu. */
  readIdentity: (owner: MenuOwner) => findMenu(owner)?.items[0]?.commandId,
  /** Returns the open popup menu's items, screen position and source. */
  readOpen() {
    const open = openMenu();
    return open && { x: open.x, y: open.y, sourceType: open.sourceType, items: describe(open.menu) };
  },
  /** Returns the titles that macOS adds to the Window and Dock menus. It leaves out panels. */
  readWindowList: () =>
    openWindows()
      .filter(({ isVisible, looks }) => isVisible && !looks.excludedFromShownWindowsMenu)
      .filter(({ looks }) => looks.title && looks.type !== "panel")
      .map(({ looks }) => looks.title),
  /** Picks by path, id or label. */
  pick(owner: MenuOwner, wanted: string | readonly number[]) {
    // On Windows, opening a tray menu takes the focus from the application's window.
    if (process.platform === "win32" && typeof owner === "object" && "tray" in owner) focusWindow(undefined);
    const menu = findMenu(owner);
    if (!menu) throw new Error("There is no such menu");
    const item = findItem(menu, wanted);
    if (!item) throw new Error(`The menu has no item "${wanted}"`);
    if (!item.enabled || !item.visible) throw new Error(`The item "${item.label}" cannot be picked`);
    const window = (owner === "open" ? openMenu()?.window : BaseWindow.getFocusedWindow()) ?? undefined;
    const pick = () => item.click(noKeys, window);
    grantForeground();
    if (owner === "open") closePopupMenu(menu, pick);
    else pick();
  },
  close: () => closePopupMenu(),
};
