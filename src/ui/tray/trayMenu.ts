import { Menu, type Tray } from "electron";
import { createLogger } from "../../logging/logger.shared.ts";
import { isMac, type MenuEntry } from "../menus/menuItems.ts";

const logger = createLogger("ui/trayIcon");

/** Windows and Linux do not always emit 'menu-will-close' for a tray menu. */
const TRAY_MENU_CLOSE_WATCHDOG_MS = 30_000;

/** Sets a tray's context menu, but never while it is open: replacing it would close it under the pointer. */
export class TrayMenu {
  readonly #tray: Tray;
  readonly #createTemplate: () => MenuEntry[];
  #isOpen = false;
  #isRebuildPending = false;
  #watchdog: NodeJS.Timeout | undefined;

  constructor(tray: Tray, createTemplate: () => MenuEntry[]) {
    this.#tray = tray;
    this.#createTemplate = createTemplate;
  }

  /** Throws if the menu cannot be built. */
  install(): void {
    const menu = Menu.buildFromTemplate(this.#createTemplate());
    menu.on("menu-will-show", () => this.#markOpen());
    menu.on("menu-will-close", () => this.markClosed());
    this.#tray.setContextMenu(menu);
  }

  readonly rebuild = (): void => {
    this.#isRebuildPending = this.#isOpen;
    if (this.#isOpen || this.#tray.isDestroyed()) return;
    try {
      this.install();
    } catch (error) {
      logger.warn("Could not rebuild the tray menu", error);
    }
  };

  markClosed(): void {
    if (!this.#isOpen) return;
    this.#isOpen = false;
    clearTimeout(this.#watchdog);
    // The click on an item is delivered after 'menu-will-close', and needs the old menu.
    if (this.#isRebuildPending) setImmediate(this.rebuild);
  }

  dispose(): void {
    clearTimeout(this.#watchdog);
  }

  #markOpen(): void {
    this.#isOpen = true;
    clearTimeout(this.#watchdog);
    if (!isMac()) this.#watchdog = setTimeout(() => this.markClosed(), TRAY_MENU_CLOSE_WATCHDOG_MS).unref();
  }
}
