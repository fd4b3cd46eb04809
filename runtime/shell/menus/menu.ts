/*
 * Turns menu templates into trees of `Menu` and `MenuItem` objects and carries out what happens
 * when an item is picked. `buildFromTemplate` and the `MenuItem` constructor call each other for
 * nested templates, and roles fill in what the template leaves out. The application menu and the
 * open popup are kept in neighbouring modules. Loading this module also registers a launch
 * listener that installs the default menu.
 */
import type {
  BaseWindow as ElectronBaseWindow,
  MenuItem as ElectronMenuItem,
  KeyboardEvent,
  MenuItemConstructorOptions,
  PopupOptions,
  WebContents,
} from "electron";
import { appEvents } from "../application/appEvents.ts";
import { emitterWith, unbuilt } from "../unbuilt.ts";
import { BaseWindow } from "../windows/baseWindow.ts";
import { readApplicationMenu, storeApplicationMenu } from "./applicationMenu.ts";
import { readRole } from "./menuRoles.ts";
import { closePopupMenu, openPopupMenu } from "./popupMenu.ts";

type ItemType = NonNullable<MenuItemConstructorOptions["type"]>;
type Template = readonly (MenuItemConstructorOptions | ElectronMenuItem)[];

export class Menu extends emitterWith(unbuilt("Menu", [])) {
  items: MenuItem[] = [];

  static buildFromTemplate(template: Template): Menu {
    if (!Array.isArray(template))
      throw new TypeError("Invalid template for Menu: Menu template must be an array");
    const menu = new Menu();
    // Separators are trimmed before any item is built, so `append` and `insert` keep the ones they
    // are given. Ready-made items are reused, not copied.
    for (const item of removeExtraSeparators(template))
      menu.append(item instanceof MenuItem ? item : new MenuItem(item as MenuItemConstructorOptions));
    return menu;
  }

  static getApplicationMenu(): Menu | null {
    return (readApplicationMenu() as Menu | undefined) ?? null;
  }

  /** On Windows and Linux, also sets the menu bar of every current and future window. */
  static setApplicationMenu(menu: Menu | null): void {
    if (menu && !(menu instanceof Menu)) throw new TypeError("Invalid menu");
    storeApplicationMenu(menu);
    if (process.platform !== "darwin") for (const window of BaseWindow.getAllWindows()) window.setMenu(menu);
  }

  static readonly sendActionToFirstResponder = unbuilt("Menu", [
    "sendActionToFirstResponder",
  ]).sendActionToFirstResponder;
  static readonly setHighlightColors = unbuilt("Menu", ["setHighlightColors"]).setHighlightColors;

  append(item: ElectronMenuItem): void {
    this.insert(this.items.length, item);
  }

  insert(position: number, item: ElectronMenuItem): void {
    if (!(item instanceof MenuItem)) throw new TypeError("Invalid item");
    if (position < 0) throw new RangeError(`Position ${position} cannot be less than 0`);
    // Radio items find their group through this link, so it must point at the menu that holds
    // them.
    item.menu = this;
    this.items.splice(position, 0, item);
  }

  getMenuItemById(id: string): MenuItem | null {
    for (const item of this.items) {
      const found = item.id === id ? item : item.submenu?.getMenuItemById(id);
      if (found) return found;
    }
    return null;
  }

  popup(options: PopupOptions = {}): void {
    const window = (options.window as BaseWindow | undefined) ?? BaseWindow.getFocusedWindow();
    const host = window ?? BaseWindow.getAllWindows()[0];
    if (!host) throw new Error("Cannot open Menu without a BaseWindow present");
    openPopupMenu(this, host, options);
  }

  closePopup(_window?: ElectronBaseWindow): void {
    closePopupMenu(this);
  }
}

/** As in Electron: removes separators at either end of the menu, and those that follow another one. */
function removeExtraSeparators(template: Template): Template {
  // The second pass needs the positions left by the first. With separators written as "-", [-, A,
  // -, -, B, -] becomes [-, A, -, B, -] and then [A, -, B]. Separators with `visible: false` are
  // never dropped.
  const isShownSeparator = ({ type, visible }: Template[number]) => type === "separator" && visible !== false;
  return template
    .filter((item, index) => !isShownSeparator(item) || template[index - 1]?.type !== "separator")
    .filter((item, index, items) => !isShownSeparator(item) || (index > 0 && index < items.length - 1));
}

let lastCommandId = 0;

const NOT_BUILT = ["before", "after", "beforeGroupContaining", "afterGroupContaining"] as const;

export class MenuItem {
  /**
   * Unique and rising for the life of the module, which lets `menuControls` use the first item's
   * number to notice a rebuilt menu.
   */
  readonly commandId = ++lastCommandId;
  menu!: Menu;
  role: ElectronMenuItem["role"];
  type: ItemType;
  id: string;
  label: string;
  sublabel: string;
  toolTip: string;
  accessibilityLabel: string;
  accelerator: string | null;
  readonly userAccelerator = null;
  registerAccelerator: boolean;
  acceleratorWorksWhenHidden: boolean;
  icon: MenuItemConstructorOptions["icon"];
  badge: MenuItemConstructorOptions["badge"];
  sharingItem: NonNullable<MenuItemConstructorOptions["sharingItem"]>;
  enabled: boolean;
  visible: boolean;
  submenu?: Menu;
  /** Called when the user picks the item. */
  readonly click: (event: KeyboardEvent, window?: BaseWindow, contents?: WebContents) => void;
  #checked: boolean;

  constructor(options: MenuItemConstructorOptions) {
    for (const name of NOT_BUILT) if (options[name]) unbuilt("MenuItem", NOT_BUILT)[name]();
    const role = options.role && readRole(options.role);
    if (options.role && !role) throw new Error(`The menu role "${options.role}" is not part of the stand-in`);

    const submenu = options.submenu ?? role?.submenu;
    this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : (submenu as Menu | undefined);
    this.role = options.role as ElectronMenuItem["role"];
    this.type = options.type ?? (this.submenu ? "submenu" : "normal");
    if (this.type === "submenu" && !this.submenu) throw new Error("Invalid submenu");
    this.id = options.id ?? "";
    // Template values win over role defaults. As `??` is used, an explicit empty label also wins.
    this.label = options.label ?? role?.label ?? "";
    this.sublabel = options.sublabel ?? "";
    this.toolTip = options.toolTip ?? "";
    this.accessibilityLabel = options.accessibilityLabel ?? "";
    this.accelerator = options.accelerator ?? role?.accelerator ?? null;
    this.registerAccelerator = options.registerAccelerator ?? true;
    this.acceleratorWorksWhenHidden = options.acceleratorWorksWhenHidden ?? true;
    this.icon = options.icon;
    this.badge = options.badge;
    this.sharingItem = options.sharingItem ?? {};
    this.enabled = options.enabled ?? true;
    this.visible = options.visible ?? true;
    // Written to the private field because the item has no menu yet, and so no group to uncheck.
    this.#checked = options.checked ?? false;

    // The checked state changes first, so the handler sees the new value. A role replaces the
    // template's own `click`, and a role without `run` throws when picked.
    this.click = (event, window) => {
      if (this.type === "checkbox") this.checked = !this.checked;
      if (this.type === "radio") this.checked = true;
      if (!role) options.click?.(this as never, window as never, event);
      else if (role.run) role.run(window);
      else throw new Error(`The menu role "${options.role}" does nothing on the stand-in`);
    };
    this.#copyExtraFields(options);
  }

  /** As in Electron, extra template fields are copied onto the item. */
  #copyExtraFields(options: MenuItemConstructorOptions): void {
    // Names already on the item, including the `checked` accessor, are skipped. Otherwise a raw
    // `submenu` array or `click` from the template would overwrite the value prepared in the
    // constructor.
    for (const [name, value] of Object.entries(options))
      if (!(name in this)) Object.assign(this, { [name]: value });
  }

  /** Electron checks the first item of a radio group that has no checked item when it shows the menu. */
  get checked(): boolean {
    if (this.#checked || this.type !== "radio") return this.#checked;
    const group = this.#radioGroup();
    // Worked out on each read and never stored, so the first item stops reading as checked once
    // another in the group is.
    return group[0] === this && !group.some((item) => item.#checked);
  }

  /** Checking a radio item unchecks the others in its run of adjacent radio items. */
  set checked(checked: boolean) {
    // This clears the item itself too, so the assignment below has to come after it.
    if (checked && this.type === "radio") for (const item of this.#radioGroup()) item.#checked = false;
    this.#checked = checked;
  }

  /**
   * Take [a, b, separator, c], where the letters are radio items: a gives the slice 0 to 2, so [a,
   * b], while c starts at 3 and runs to the end. An item without a menu gets an empty group.
   */
  #radioGroup(): MenuItem[] {
    const items = this.menu?.items ?? [];
    const position = items.indexOf(this);
    const start = items.findLastIndex((item, index) => index < position && item.type !== "radio") + 1;
    const end = items.findIndex((item, index) => index > position && item.type !== "radio");
    return items.slice(start, end === -1 ? undefined : end);
  }
}

appEvents.once("will-finish-launching", () => {
  // Null counts as a choice here: an application that set null before launch gets no default menu.
  if (readApplicationMenu() !== undefined) return;
  const roles = ["fileMenu", "editMenu", "viewMenu", "windowMenu"] as const;
  const macRoles = process.platform === "darwin" ? (["appMenu"] as const) : [];
  Menu.setApplicationMenu(Menu.buildFromTemplate([...macRoles, ...roles].map((role) => ({ role }))));
});
