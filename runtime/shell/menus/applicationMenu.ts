import type { Menu } from "electron";

/** `undefined` until the application sets it. If it is still unset at launch, the default menu is used. */
let applicationMenu: Menu | null | undefined;

export function readApplicationMenu(): Menu | null | undefined {
  return applicationMenu;
}

export function storeApplicationMenu(menu: Menu | null): void {
  applicationMenu = menu;
}

/** On Windows and Linux, a new window gets the application menu as its menu bar. */
export function readMenuOfNewWindow(): Menu | null {
  return process.platform === "darwin" ? null : (applicationMenu ?? null);
}
