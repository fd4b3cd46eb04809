/*
 * Keeps the application's tray icons in memory and lets a controlling side inspect and operate
 * them. Each `Tray` creates one record, holds it privately and registers it in a map by id, and
 * its setters write to that record. `trayControls` reads the same records for its list and turns
 * actions on an icon, its menu or its balloon into events. Being in the map is what makes an icon
 * exist: `destroy()` takes it out, and lookups by its id then fail or yield undefined.
 */
import { randomUUID } from "node:crypto";
import type { DisplayBalloonOptions, Menu as ElectronMenu, NativeImage, Rectangle } from "electron";
import { grantForeground } from "../application/applicationVisibility.ts";
import { toNativeImage } from "../images/nativeImage.ts";
import { retire } from "../retire.ts";
import { emitSafely, emitVetoable } from "../shellEvents.ts";
import { emitterWith, unbuilt } from "../unbuilt.ts";
import { screen } from "../windows/displays.ts";
import type { Menu } from "./menu.ts";

interface TrayIcon {
  readonly id: number;
  readonly tray: Tray;
  readonly guid: string | null;
  image: NativeImage;
  /** The number of `setImage` calls. */
  imageChanges: number;
  title: string;
  tooltip: string;
  menu: Menu | null;
  balloon: DisplayBalloonOptions | undefined;
}

/**
 * Incremented before use, so the first icon gets 1 and the id of a destroyed icon is not given out
 * again.
 */
let lastId = 0;
const icons = new Map<number, TrayIcon>();
let creationFails = false;

const ICON_SIZE = 22;

/**
 * Icons line up from the right edge of the primary display in the order of their creation, which
 * is the order of the map's keys. On a display at x 0 that is 1920 wide, the first gets x 1898 and
 * the second 1876; once the first is destroyed, the second moves to 1898.
 */
function readBounds({ id }: TrayIcon): Rectangle {
  const { bounds } = screen.getPrimaryDisplay();
  const position = [...icons.keys()].indexOf(id) + 1;
  return {
    x: bounds.x + bounds.width - position * ICON_SIZE,
    y: bounds.y,
    width: ICON_SIZE,
    height: ICON_SIZE,
  };
}

/** An empty `NativeImage` is accepted, but a path that does not load is an error. */
function loadImage(source: NativeImage | string): NativeImage {
  const image = toNativeImage(source);
  if (typeof source === "string" && image.isEmpty()) {
    throw new Error(`Failed to load image from path '${source}'`);
  }
  return image;
}

const NOT_BUILT = [
  "closeContextMenu",
  "focus",
  "getIgnoreDoubleClickEvents",
  "popUpContextMenu",
  "setIgnoreDoubleClickEvents",
  "setPressedImage",
] as const;

export class Tray extends emitterWith(unbuilt("Tray", NOT_BUILT)) {
  readonly #icon: TrayIcon;

  constructor(image: NativeImage | string, guid?: string) {
    super();
    if (creationFails) throw new Error("Failed to create the tray icon");
    this.#icon = {
      id: ++lastId,
      tray: this,
      guid: guid ?? (process.platform === "linux" ? null : randomUUID()),
      image: loadImage(image),
      imageChanges: 0,
      title: "",
      tooltip: "",
      menu: null,
      balloon: undefined,
    };
    // Registered last, so an image that fails to load leaves no icon behind, only a skipped id.
    icons.set(this.#icon.id, this.#icon);
  }

  destroy(): void {
    icons.delete(this.#icon.id);
    retire(this);
  }

  isDestroyed(): boolean {
    return !icons.has(this.#icon.id);
  }

  getGUID(): string | null {
    return this.#icon.guid;
  }

  getBounds(): Rectangle {
    return readBounds(this.#icon);
  }

  setImage(image: NativeImage | string): void {
    // A path that does not load throws here, which keeps the old image and leaves the count as it
    // was.
    this.#icon.image = loadImage(image);
    this.#icon.imageChanges += 1;
  }

  getTitle(): string {
    return this.#icon.title;
  }

  setTitle(title: string): void {
    this.#icon.title = title;
  }

  setToolTip(toolTip: string): void {
    this.#icon.tooltip = toolTip;
  }

  setContextMenu(menu: ElectronMenu | null): void {
    this.#icon.menu = menu as Menu | null;
  }

  displayBalloon(options: DisplayBalloonOptions): void {
    // Stored before the event, so a listener already finds the new balloon in place of an earlier
    // one.
    this.#icon.balloon = options;
    emitSafely(this, "balloon-show");
  }

  removeBalloon(): void {
    this.#icon.balloon = undefined;
  }
}

/**
 * Null means that the icon has no menu, undefined that there is no such icon.
 */
export function findTrayMenu(id: number): Menu | null | undefined {
  return icons.get(id)?.menu;
}

function findIcon(id: number): TrayIcon {
  const icon = icons.get(id);
  if (!icon) throw new Error(`There is no tray icon ${id}`);
  return icon;
}

export const trayControls = {
  list: () =>
    [...icons.values()].map((icon) => ({
      id: icon.id,
      title: icon.title,
      tooltip: icon.tooltip,
      image: icon.image.isEmpty() ? "" : icon.image.toDataURL(),
      isTemplate: icon.image.isTemplateImage(),
      imageChanges: icon.imageChanges,
      hasMenu: icon.menu !== null,
      balloon: icon.balloon && { title: icon.balloon.title, content: icon.balloon.content },
    })),
  click(id: number) {
    const icon = findIcon(id);
    grantForeground();
    // The click is reported at the icon's top left corner.
    const bounds = readBounds(icon);
    const noKeys = { altKey: false, ctrlKey: false, metaKey: false, shiftKey: false };
    emitSafely(icon.tray, "click", noKeys, bounds, { x: bounds.x, y: bounds.y });
  },
  /** Emits 'menu-will-show' or 'menu-will-close'. Some desktops never send the latter. */
  setMenuOpen(id: number, isOpen: boolean) {
    const { menu } = findIcon(id);
    if (!menu) throw new Error("The icon has no menu");
    emitVetoable(menu, isOpen ? "menu-will-show" : "menu-will-close");
  },
  clickBalloon(id: number) {
    const icon = findIcon(id);
    if (!icon.balloon) throw new Error("The icon shows no balloon");
    // Cleared before the event, so that a balloon shown by a listener stays.
    icon.balloon = undefined;
    emitSafely(icon.tray, "balloon-click");
  },
  /** Makes the `Tray` constructor throw. */
  setCreationFails(fails: boolean) {
    creationFails = fails;
  },
};
