import type { PageInput } from "../engine/pages/pageHost.ts";

/** A snapshot of the desktop as the user sees it. */
export interface Desktop {
  readonly application: string;
  readonly platform: "linux" | "darwin" | "win32";
  readonly dark: boolean;
  readonly display: DisplaySize;
  /** In stacking order, bottom first. */
  readonly windows: readonly ShownWindow[];
  /** The macOS menu bar. Empty on other platforms. */
  readonly menuBar: readonly MenuEntry[];
  readonly openMenu: OpenMenu | undefined;
  readonly messageBoxes: readonly ShownMessageBox[];
  readonly notifications: readonly ShownNotification[];
  readonly trayIcons: readonly ShownTrayIcon[];
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface DisplaySize extends Size {
  /** Device pixels per DIP. */
  readonly scaleFactor: number;
}

export interface Area extends Size {
  readonly x: number;
  readonly y: number;
}

export interface ShownWindow {
  readonly id: number;
  readonly title: string;
  /** The content bounds. The frame is drawn around them. */
  readonly content: Area;
  readonly state: "normal" | "minimized" | "maximized" | "fullscreen";
  readonly focused: boolean;
  /** True if the window has a taskbar button. */
  readonly listed: boolean;
  /** "buttons" means that the page draws the title bar and only the window buttons are overlaid on it. */
  readonly frame: "full" | "buttons" | "none";
  readonly buttonsAt: { readonly x: number; readonly y: number; readonly height?: number } | undefined;
  /** The colours from `titleBarOverlay`, if the application set any. */
  readonly buttonColors: { readonly color?: string; readonly symbolColor?: string };
  readonly transparent: boolean;
  /** True if the window is drawn above the desktop's own bar. */
  readonly coversPanel: boolean;
  /** True if clicks pass through the window (`setIgnoreMouseEvents`). */
  readonly ignoresMouse: boolean;
  /** From `setShape`: the parts that are drawn and take input. Empty means the whole window. */
  readonly shape: readonly Area[];
  readonly backgroundColor: string;
  readonly resizable: boolean;
  readonly movable: boolean;
  readonly minimizable: boolean;
  readonly maximizable: boolean;
  readonly closable: boolean;
  readonly menuBar: readonly MenuEntry[];
  /** From `setProgressBar`: 0 to 1, more for an indeterminate bar, or negative for none. */
  readonly progress: number;
  /** The buttons from `setThumbarButtons`. */
  readonly thumbarButtons: readonly ShownThumbarButton[];
  /** The window's own page, then its embedded views in stacking order, bottom first. */
  readonly pages: readonly ShownPage[];
}

interface ShownThumbarButton {
  readonly tooltip: string;
  /** A data URL. */
  readonly image: string;
  readonly isEnabled: boolean;
}

export interface ShownPage {
  readonly id: number;
  readonly title: string;
  /** Relative to the window's content area. */
  readonly area: Area;
  readonly backgroundColor: string;
  readonly borderRadius: number;
  readonly crashed: boolean;
}

export interface MenuEntry {
  /** The item's index at each menu level, outermost first. Identifies the item in `pickMenuItem`. */
  readonly path: readonly number[];
  readonly type: "normal" | "separator" | "checkbox" | "radio" | "submenu" | "header" | "palette";
  readonly label: string;
  readonly accelerator: string;
  readonly enabled: boolean;
  readonly checked: boolean;
  readonly items: readonly MenuEntry[];
}

interface OpenMenu {
  readonly x: number;
  readonly y: number;
  readonly items: readonly MenuEntry[];
}

export interface ShownMessageBox {
  readonly id: number;
  /** The content bounds of the parent window, if the message box has one. */
  readonly over: Area | undefined;
  readonly type: string;
  readonly title: string;
  readonly message: string;
  readonly detail: string;
  readonly buttons: readonly string[];
  readonly defaultButton: number;
  readonly checkbox: { readonly label: string; readonly checked: boolean } | undefined;
}

export interface ShownNotification {
  readonly id: number;
  readonly title: string;
  readonly subtitle: string;
  readonly body: string;
  /** A data URL, or "" if there is no icon. */
  readonly icon: string;
  readonly actions: readonly string[];
  readonly replyPlaceholder: string | undefined;
  /** "never" if the notification waits for the user. */
  readonly timeoutType: string;
}

export interface ShownTrayIcon {
  readonly id: number;
  readonly tooltip: string;
  /** A data URL, or "" when the icon is empty. */
  readonly image: string;
  /** True for a macOS template image, of which only the shape is drawn, in the bar's text colour. */
  readonly isTemplate: boolean;
  readonly menu: readonly MenuEntry[];
  /** True if a left click opens the menu. On Windows the click goes to the application instead. */
  readonly opensMenu: boolean;
}

type WindowButton = "close" | "minimize" | "maximize";

type MenuOwner = "application" | "open" | { readonly window: number } | { readonly tray: number };

/** The callbacks through which the screen page receives updates. */
export interface Viewer {
  showDesktop(desktop: Desktop): void;
  /** Resolves once the image is drawn. Chromium's screencast frame is not acknowledged until then. */
  showPicture(window: number, page: number, picture: Uint8Array): void | Promise<void>;
}

export interface HitTestResult {
  /** A CSS cursor. */
  readonly cursor: string;
  /** The tooltip, or "" for none. */
  readonly title: string;
  /** True if dragging here moves the window (`-webkit-app-region: drag`). */
  readonly drags: boolean;
}

/** The actions that the screen page performs on behalf of its user. */
export interface Screen {
  /**
   * Sends the desktop to the viewer and keeps it updated. Resolves after the first complete draw.
   * @param window id or title of the only window to show
   */
  watch(viewer: Viewer, window?: string): Promise<void>;
  /** Changes the primary display's size and scale factor, as if the monitor had been replaced. */
  changeDisplay(display: DisplaySize): void;
  /** Moves the pointer to a point of the display that no page receives the mouse at. */
  moveCursor(point: { readonly x: number; readonly y: number }): void;
  mouse(page: number, input: PageInput): Promise<HitTestResult | undefined>;
  /** Sends keyboard input to the focused page, unless it is a global shortcut. */
  key(input: PageInput): Promise<void>;
  /** Sends keyboard input that only a global shortcut may take. */
  pressShortcut(input: PageInput): void;
  /** Returns the selected text of the focused page. */
  readSelection(): Promise<string>;
  focusWindow(window: number): void;
  placeWindow(window: number, content: Area, drag: { readonly isHeld: boolean }): void;
  pressWindowButton(window: number, button: WindowButton): void;
  pressThumbarButton(window: number, position: number): void;
  pickMenuItem(owner: MenuOwner, path: readonly number[]): void;
  closeMenu(): void;
  answerMessageBox(messageBox: number, button: number, checkboxChecked: boolean): void;
  /** Cancels the message box, like the Escape key. */
  dismissMessageBox(messageBox: number): void;
  clickTrayIcon(icon: number): void;
  clickNotification(notification: number): void;
  pressNotificationAction(notification: number, action: number): void;
  replyToNotification(notification: number, text: string): void;
  closeNotification(notification: number): void;
}
