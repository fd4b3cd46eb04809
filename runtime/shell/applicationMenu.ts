import type { Menu } from "electron";

/** `undefined` until the application decides: then Electron puts a menu of its own there. */
let applicationMenu: Menu | null | undefined;

export function readApplicationMenu(): Menu | null | undefined {
  return applicationMenu;
}

export function keepApplicationMenu(menu: Menu | null): void {
  applicationMenu = menu;
}

/** Off macOS each window carries it, those opened later included. */
export function readMenuOfNewWindow(): Menu | null {
  return process.platform === "darwin" ? null : (applicationMenu ?? null);
}
