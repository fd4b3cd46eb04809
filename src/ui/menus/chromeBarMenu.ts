/*
 * Turns a menu described by the root page into a native one and reports which item was picked. A
 * click only stores its id in a variable, and the promise resolves when the menu closes, so it
 * settles after a dismissal as well.
 */
import { type BrowserWindow, Menu, type MenuItemConstructorOptions } from "electron";
import type { DesktopIpcArgs } from "../../ipc/contracts.shared.ts";
import { toLiteralMenuLabel } from "../../platform/menuLabels.ts";
import { withoutUncheckedRadioGroups } from "./menuItems.ts";

type ChromeBarMenu = DesktopIpcArgs<"chrome-bar/show-popup-menu">[0];
type ChromeBarMenuItem = ChromeBarMenu["items"][number];

/** Shows a native menu for the root page. Resolves to the id of the chosen item, or null if dismissed. */
export function popupChromeBarMenu(
  window: BrowserWindow,
  { items, anchor }: ChromeBarMenu,
): Promise<string | null> {
  return new Promise((resolve) => {
    let chosen: string | null = null;
    const choose = (id: string) => {
      chosen = id;
    };
    // Page coordinates can be fractions, while Electron takes integers: 10.6 becomes 11. Without
    // an anchor, both are left out and the menu opens at the mouse pointer.
    const place = anchor ? { x: Math.round(anchor.x), y: Math.round(anchor.y) } : {};
    const template = items.map((item) => toNativeItem(item, choose));
    const menu = Menu.buildFromTemplate(withoutUncheckedRadioGroups(template));
    menu.popup({ window, ...place, callback: () => resolve(chosen) });
  });
}

function toNativeItem(item: ChromeBarMenuItem, choose: (id: string) => void): MenuItemConstructorOptions {
  if (item.type === "separator") return { type: "separator" };
  const label = toLiteralMenuLabel(item.label);
  // A header is a disabled item with no click and no id, so it can never be the result.
  if (item.type === "header") return { label, enabled: false };
  const { id, enabled = true, checked, radio } = item;
  // `checked` decides whether there is a mark at all: false still makes an unticked checkbox,
  // while undefined makes a plain item even if `radio` is set.
  const mark = checked === undefined ? {} : ({ type: radio ? "radio" : "checkbox", checked } as const);
  return { label, enabled, ...mark, click: () => choose(id) };
}
