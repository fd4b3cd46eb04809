/*
 * Supplies the label, accelerator, submenu and action behind each supported menu role. The
 * `MenuItem` constructor asks `readRole` for a definition, uses its texts as defaults and keeps
 * its action for the click. Roles for whole menus return a template of further roles, so building
 * such a menu leads back to `readRole` for each entry. Page and zoom actions share one route to
 * the focused page, while the others act on the window or the application. No definition is kept
 * between calls.
 */
import type { MenuItemConstructorOptions, WebContents } from "electron";
import {
  bringAllToFront,
  setApplicationHidden,
  setOtherApplicationsHidden,
} from "../application/applicationVisibility.ts";
import { quit } from "../application/appQuit.ts";
import { getName } from "../application/paths.ts";
import type { BaseWindow } from "../windows/baseWindow.ts";
import { nativeWindow } from "../windows/nativeWindow.ts";

type Role = NonNullable<MenuItemConstructorOptions["role"]>;

interface RoleDefinition {
  readonly label: string;
  readonly accelerator?: string;
  readonly submenu?: MenuItemConstructorOptions[];
  /**
   * Without this method, a picked item throws in `MenuItem`, so entries such as `about` can be
   * shown but not carried out.
   */
  run?(window: BaseWindow | undefined): void;
}

/**
 * Each name is called as a `WebContents` method without arguments, so a new one must work that
 * way.
 */
type PageAction =
  | "undo"
  | "redo"
  | "cut"
  | "copy"
  | "paste"
  | "pasteAndMatchStyle"
  | "delete"
  | "selectAll"
  | "reload"
  | "reloadIgnoringCache"
  | "toggleDevTools";

/** Page roles act on the window's focused `WebContents`. */
function onPage(window: BaseWindow | undefined, act: (contents: WebContents) => void): void {
  // With no window or no focused view, the action does nothing.
  const contents = window && nativeWindow(window).focusedView?.contents;
  if (contents) act(contents as unknown as WebContents);
}

const page = (label: string, action: PageAction, accelerator?: string): RoleDefinition => ({
  label,
  accelerator,
  // The action name can differ from the role name: `forceReload` calls `reloadIgnoringCache`.
  run: (window) => onPage(window, (contents) => contents[action]()),
});

const zoom = (label: string, accelerator: string, change: (level: number) => number): RoleDefinition => ({
  label,
  accelerator,
  run: (window) =>
    onPage(window, (contents) => {
      // The change starts from the level at the time of the click. From 0, two zoom-in picks give
      // 1, and Actual Size returns to 0 from any level.
      contents.zoomLevel = change(contents.zoomLevel);
    }),
});

/**
 * Role names stay unresolved here. `Menu.buildFromTemplate` later makes an item of each, so an
 * unsupported name fails only when the menu is built.
 */
const group = (label: string, ...roles: (Role | "-")[]): RoleDefinition => ({
  label,
  submenu: roles.map((role) => (role === "-" ? { type: "separator" } : { role })),
});

/** Evaluated for each new item, because labels and accelerators depend on the OS and the app name. */
export function readRole(role: Role): RoleDefinition | undefined {
  const mac = process.platform === "darwin";
  const windows = process.platform === "win32";
  const roles: Partial<Record<Role, RoleDefinition>> = {
    about: { label: process.platform === "linux" ? "About" : `About ${getName()}` },
    // macOS fills this submenu.
    services: { label: "Services", submenu: [{ label: "No Services Apply", enabled: false }] },
    hide: { label: `Hide ${getName()}`, accelerator: "Command+H", run: () => setApplicationHidden(true) },
    hideOthers: {
      label: "Hide Others",
      accelerator: "Command+Alt+H",
      run: () => setOtherApplicationsHidden(true),
    },
    unhide: {
      label: "Show All",
      // Reverses both `hide` and `hideOthers`, whichever was used.
      run() {
        setApplicationHidden(false);
        setOtherApplicationsHidden(false);
      },
    },
    quit: {
      label: mac ? `Quit ${getName()}` : windows ? "Exit" : "Quit",
      accelerator: windows ? undefined : "CommandOrControl+Q",
      run: quit,
    },

    undo: page("Undo", "undo", "CommandOrControl+Z"),
    redo: page("Redo", "redo", windows ? "Control+Y" : "Shift+CommandOrControl+Z"),
    cut: page("Cut", "cut", "CommandOrControl+X"),
    copy: page("Copy", "copy", "CommandOrControl+C"),
    paste: page("Paste", "paste", "CommandOrControl+V"),
    pasteAndMatchStyle: page(
      "Paste and Match Style",
      "pasteAndMatchStyle",
      mac ? "Command+Option+Shift+V" : "Shift+CommandOrControl+V",
    ),
    delete: page("Delete", "delete"),
    selectAll: page("Select All", "selectAll", "CommandOrControl+A"),

    reload: page("Reload", "reload", "CommandOrControl+R"),
    forceReload: page("Force Reload", "reloadIgnoringCache", "Shift+CommandOrControl+R"),
    toggleDevTools: page("Toggle Developer Tools", "toggleDevTools", mac ? "Alt+Command+I" : "Ctrl+Shift+I"),
    resetZoom: zoom("Actual Size", "CommandOrControl+0", () => 0),
    zoomIn: zoom("Zoom In", "CommandOrControl+Plus", (level) => level + 0.5),
    zoomOut: zoom("Zoom Out", "CommandOrControl+-", (level) => level - 0.5),
    togglefullscreen: {
      label: "Toggle Full Screen",
      accelerator: mac ? "Control+Command+F" : "F11",
      run: (window) => window?.setFullScreen(!window.isFullScreen()),
    },

    minimize: { label: "Minimize", accelerator: "CommandOrControl+M", run: (window) => window?.minimize() },
    close: {
      label: mac ? "Close Window" : "Close",
      accelerator: "CommandOrControl+W",
      run: (window) => window?.close(),
    },
    zoom: {
      label: "Zoom",
      // With no window, the test gives undefined and the second branch does nothing.
      run: (window) => (window?.isMaximized() ? window.unmaximize() : window?.maximize()),
    },
    front: { label: "Bring All to Front", run: bringAllToFront },
    window: { label: "Window" },
    help: { label: "Help" },

    appMenu: group(getName(), "about", "-", "services", "-", "hide", "hideOthers", "unhide", "-", "quit"),
    fileMenu: group("File", mac ? "close" : "quit"),
    editMenu: group("Edit", "undo", "redo", "-", "cut", "copy", "paste", "delete", "-", "selectAll"),
    viewMenu: group(
      "View",
      "reload",
      "forceReload",
      "toggleDevTools",
      "-",
      "resetZoom",
      "zoomIn",
      "zoomOut",
      "-",
      "togglefullscreen",
    ),
    windowMenu: group(
      "Window",
      "minimize",
      "zoom",
      ...(mac ? (["-", "front"] as const) : (["close"] as const)),
    ),
  };
  // A role without an entry gives undefined, which `MenuItem` turns into an error while the menu
  // is being built.
  return roles[role];
}
