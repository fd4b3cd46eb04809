import type { PageInput } from "../engine/pageHost.ts";

/** What lies on the displays at one moment, as a person sees it. */
export interface Desktop {
  readonly application: string;
  readonly platform: "linux" | "darwin" | "win32";
  readonly dark: boolean;
  readonly display: DisplaySize;
  /** From the lowest to the topmost. */
  readonly windows: readonly ShownWindow[];
  /** The bar at the top of the display, on macOS. */
  readonly menuBar: readonly MenuEntry[];
  readonly openMenu: OpenMenu | undefined;
  readonly boxes: readonly ShownBox[];
  readonly notifications: readonly ShownNotification[];
  readonly trayIcons: readonly ShownTrayIcon[];
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface DisplaySize extends Size {
  /** Pixels of a picture for each point of the display. */
  readonly scaleFactor: number;
}

export interface Area extends Size {
  readonly x: number;
  readonly y: number;
}

export interface ShownWindow {
  readonly id: number;
  readonly title: string;
  /** Where its pages lie; the frame is drawn around it. */
  readonly content: Area;
  readonly state: "normal" | "minimized" | "maximized" | "fullscreen";
  readonly focused: boolean;
  /** Whether the task bar has a button for it. */
  readonly listed: boolean;
  /** "buttons": the page draws the title bar itself, only the buttons lie over it. */
  readonly frame: "full" | "buttons" | "none";
  readonly buttonsAt: { readonly x: number; readonly y: number; readonly height?: number } | undefined;
  /** Where the application has chosen them, as on Windows it can. */
  readonly buttonColors: { readonly color?: string; readonly symbolColor?: string };
  readonly transparent: boolean;
  /** Clicks go to what lies below. */
  readonly ignoresMouse: boolean;
  readonly backgroundColor: string;
  readonly resizable: boolean;
  readonly movable: boolean;
  readonly minimizable: boolean;
  readonly maximizable: boolean;
  readonly closable: boolean;
  readonly menuBar: readonly MenuEntry[];
  /** The window's own page first, then its embedded views, each above the one before it. */
  readonly pages: readonly ShownPage[];
}

export interface ShownPage {
  readonly id: number;
  readonly title: string;
  /** Within the window's content. */
  readonly area: Area;
  readonly backgroundColor: string;
  readonly crashed: boolean;
}

export interface MenuEntry {
  /** Its position in its menu, then in each submenu on the way: what a click names. */
  readonly path: readonly number[];
  readonly type: "normal" | "separator" | "checkbox" | "radio" | "submenu" | "header" | "palette";
  readonly label: string;
  readonly accelerator: string;
  readonly enabled: boolean;
  readonly checked: boolean;
  readonly items: readonly MenuEntry[];
}

export interface OpenMenu {
  readonly x: number;
  readonly y: number;
  readonly items: readonly MenuEntry[];
}

export interface ShownBox {
  readonly id: number;
  /** The content of the window that waits for the answer. */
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
  readonly actions: readonly string[];
  readonly replyPlaceholder: string | undefined;
}

export interface ShownTrayIcon {
  readonly id: number;
  readonly tooltip: string;
  /** A data URL, or "" when the icon is empty. */
  readonly image: string;
  readonly menu: readonly MenuEntry[];
  /** Whether a plain click opens the menu; on Windows it goes to the application. */
  readonly opensMenu: boolean;
}

export type WindowButton = "close" | "minimize" | "maximize";

export type MenuOwner = "application" | "open" | { readonly window: number } | { readonly tray: number };

/** What a screen gets told. */
export interface Viewer {
  showDesktop(desktop: Desktop): void;
  /** Resolves once the picture is drawn: the next one of the same page is sent no earlier. */
  showPicture(window: number, page: number, picture: Uint8Array): void | Promise<void>;
}

export interface Underneath {
  /** A CSS cursor. */
  readonly cursor: string;
  /** Whether the window moves when it is dragged here. */
  readonly drags: boolean;
}

/** What a person does at the screen. */
export interface Screen {
  /**
   * Resolves once everything has been drawn. From then on, the viewer is told what changes.
   * With a window, given by its id or title, the viewer sees that one alone.
   */
  watch(viewer: Viewer, window?: string): Promise<void>;
  /** As when a monitor is exchanged. */
  changeDisplay(display: DisplaySize): void;
  mouse(page: number, input: PageInput): Promise<Underneath | undefined>;
  /** Goes to the page that has the focus. */
  key(input: PageInput): Promise<void>;
  /** The selected text of the page that has the focus. */
  readSelection(): Promise<string>;
  focusWindow(window: number): void;
  placeWindow(window: number, content: Area): void;
  pressWindowButton(window: number, button: WindowButton): void;
  pickMenuItem(owner: MenuOwner, path: readonly number[]): void;
  closeMenu(): void;
  answerBox(box: number, button: number, checkboxChecked: boolean): void;
  /** As the Escape key does. */
  dismissBox(box: number): void;
  clickTrayIcon(icon: number): void;
  clickNotification(notification: number): void;
  pressNotificationAction(notification: number, action: number): void;
  replyToNotification(notification: number, text: string): void;
  closeNotification(notification: number): void;
}
