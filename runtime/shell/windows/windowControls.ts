import type { BrowserWindow, Rectangle } from "electron";
import { setApplicationActive } from "../application/applicationVisibility.ts";
import { createEvent, emitSafely, emitVetoable } from "../shellEvents.ts";
import { nativeTheme } from "../system/nativeTheme.ts";
import { BaseWindow } from "./baseWindow.ts";
import { stackedWindows } from "./desktop.ts";
import { screen } from "./displays.ts";
import { type NativeWindow, nativeWindow, setFullScreenDelay } from "./nativeWindow.ts";
import type { ViewNode } from "./viewNode.ts";
import { setThumbarButtonsAccepted } from "./windowAppearance.ts";
import type { WindowLooks } from "./windowLooks.ts";

export interface WindowDescription {
  readonly id: number;
  readonly parent: number | undefined;
  readonly bounds: Rectangle;
  /** The content area, in screen coordinates. */
  readonly content: Rectangle;
  readonly state: "normal" | "minimized" | "maximized" | "fullscreen";
  readonly visible: boolean;
  readonly focused: boolean;
  /** The page that gets key presses while the window has the focus. */
  readonly focusedPage: number | undefined;
  readonly looks: DescribedLooks;
  /** Visible pages in z-order, from the window's own page to the topmost view. */
  readonly pages: readonly PageDescription[];
}

/** `WindowLooks` without the members that cannot be serialised. */
type DescribedLooks = Omit<WindowLooks, "icon" | "menu" | "overlayIcon" | "thumbarButtons"> & {
  readonly hasMenu: boolean;
  readonly overlayText: string | undefined;
  readonly thumbarButtons: readonly {
    readonly tooltip: string;
    readonly image: string;
    readonly isEnabled: boolean;
  }[];
};

export interface PageDescription {
  readonly id: number;
  /** Relative to the window's content area. */
  readonly area: Rectangle;
  readonly backgroundColor: string;
  readonly borderRadius: number;
}

/** Converts Electron's #AARRGGBB to CSS's #RRGGBBAA. */
export function toCssColor(color: string): string {
  return color.replace(/^#([\da-f]{2})([\da-f]{6})$/i, "#$2$1");
}

/** A backdrop material or vibrancy is drawn as a nearly opaque tint in the system's scheme. */
export function getGroundColor(looks: WindowDescription["looks"]): string {
  const isDark = nativeTheme.shouldUseDarkColors;
  // Mica Alt, which is darker than the other materials.
  if (looks.backgroundMaterial === "tabbed") {
    return isDark ? "rgb(10 10 10 / 0.96)" : "rgb(232 232 232 / 0.96)";
  }
  if (looks.vibrancy || !["auto", "none"].includes(looks.backgroundMaterial)) {
    return isDark ? "rgb(32 32 36 / 0.96)" : "rgb(243 243 243 / 0.96)";
  }
  return looks.transparent ? "transparent" : toCssColor(looks.backgroundColor);
}

function describePages(node: ViewNode | undefined, content: Rectangle): PageDescription[] {
  if (!node?.visible) return [];
  const { contents, backgroundColor, borderRadius } = node;
  const { x, y, width, height } = node.getScreenBounds();
  const area = { x: x - content.x, y: y - content.y, width, height };
  const own =
    contents && !contents.isDestroyed() ? [{ id: contents.id, area, backgroundColor, borderRadius }] : [];
  return [...own, ...node.children.flatMap((child) => describePages(child, content))];
}

function describeLooks(looks: WindowLooks): DescribedLooks {
  const { icon: _icon, menu, overlayIcon, thumbarButtons, ...plain } = looks;
  return {
    ...plain,
    hasMenu: menu !== null,
    overlayText: overlayIcon?.description,
    thumbarButtons: thumbarButtons.map(({ tooltip = "", icon, flags }) => ({
      tooltip,
      image: icon.toDataURL(),
      isEnabled: !flags?.includes("disabled"),
    })),
  };
}

function describeState(window: NativeWindow): WindowDescription["state"] {
  if (window.isMinimized) return "minimized";
  if (window.placement.isFullScreen) return "fullscreen";
  return window.placement.isMaximized ? "maximized" : "normal";
}

function describe(window: NativeWindow): WindowDescription {
  const content = window.placement.content;
  return {
    id: window.id,
    parent: window.parent?.id,
    bounds: window.placement.bounds,
    content,
    state: describeState(window),
    visible: window.isVisible && !window.isHiddenWithApplication,
    focused: window.isFocused(),
    focusedPage: window.focusedView?.contents?.id,
    looks: describeLooks(window.looks),
    pages: describePages(window.root, content),
  };
}

/** Not a control, because an image cannot be serialised. */
export function readWindowIcon(id: number): WindowLooks["icon"] {
  return find(id).looks.icon;
}

function find(id: number): NativeWindow {
  const window = stackedWindows().find((window) => window.id === id);
  if (!window) throw new Error(`There is no window ${id}`);
  return window;
}

function emitSessionEnd(id: number, name: "query-session-end" | "session-end"): boolean {
  const event = createEvent({ reasons: ["shutdown"] });
  emitSafely(find(id).handle, name, event);
  return event.defaultPrevented;
}

/** Simulates user actions on a window, including the cancellable events that only a user triggers. */
export const windowControls = {
  /** Lists the windows in z-order, bottom first. */
  list: (): WindowDescription[] => stackedWindows().map(describe),

  /** Opens an empty window of another program. */
  openForeign({ title, ...bounds }: { title: string } & Partial<Rectangle>): number {
    const handle = new BaseWindow({ ...bounds, title, show: false });
    handle.removeMenu();
    const window = nativeWindow(handle);
    window.isForeign = true;
    window.showInactive();
    return window.id;
  },

  focus: (id: number) => find(id).focus(),
  /** Simulates a click on another application. */
  blur(id: number) {
    find(id).blur();
    setApplicationActive(false);
  },
  show: (id: number) => find(id).show(),
  hide: (id: number) => find(id).hide(),
  /** Lets other windows cover the whole window, or uncovers it. */
  setCovered: (id: number, covered: boolean) => find(id).setCovered(covered),
  minimize: (id: number) => find(id).minimize(),
  restore: (id: number) => find(id).restore(),
  maximize: (id: number) => find(id).setMaximized(true),
  unmaximize: (id: number) => find(id).setMaximized(false),
  setFullScreen: (id: number, fullScreen: boolean) => find(id).setFullScreen(fullScreen),
  close: (id: number) => find(id).close(),

  /**
   * Simulates dragging the title bar or an edge until the content area has these bounds. With `isHeld`, the
   * user has not released the mouse button yet.
   */
  place(id: number, content: Partial<Rectangle>, { isHeld = false } = {}) {
    const window = find(id);
    const before = window.placement.bounds;
    const bounds = window.placement.boundsForContent(content);
    const resizes = bounds.width !== before.width || bounds.height !== before.height;
    const { handle } = window;
    if (process.platform === "linux") return window.setBounds(bounds);
    // macOS and Windows emit extra events when the user moves or resizes a window.
    const reported = { ...bounds };
    if (process.platform === "win32") {
      // Converted as on the display that the window is still on, as by `setBounds`.
      const pixels = screen.dipToScreenRect(null, bounds);
      const { x, y } = screen.screenToDipRect(handle as BrowserWindow, pixels);
      Object.assign(reported, { x, y });
    }
    if (emitVetoable(handle, resizes ? "will-resize" : "will-move", reported, { edge: "right" })) return;
    // Windows moves a window that cannot take the focus only once the button is released.
    const isLeftBehind = isHeld && !resizes && process.platform === "win32" && !window.looks.focusable;
    if (!isLeftBehind) window.setBounds(bounds);
    if (isHeld) return;
    if (resizes) emitSafely(handle, "resized");
    else if (process.platform === "win32") emitSafely(handle, "moved");
  },

  /** Emits 'app-command', such as "browser-backward" from a mouse's or keyboard's Back button. */
  sendAppCommand: (id: number, command: string) => void emitVetoable(find(id).handle, "app-command", command),
  /** Returns true if the application prevented the system context menu. */
  openSystemMenu: (id: number, point: { x: number; y: number }) =>
    emitVetoable(find(id).handle, "system-context-menu", point),
  pressThumbarButton(id: number, position: number) {
    const button = find(id).looks.thumbarButtons[position];
    if (!button) throw new Error(`The window has no taskbar button ${position}`);
    button.click();
  },

  /** Simulates a Windows shutdown. Returns true if the window prevented 'query-session-end'. */
  querySessionEnd: (id: number) => emitSessionEnd(id, "query-session-end"),
  /** Windows gives the process no time after its handlers for 'session-end' if `isImpatient` is true. */
  endSession(id: number, { isImpatient = false } = {}): void {
    emitSessionEnd(id, "session-end");
    if (isImpatient) process.kill(process.pid, "SIGKILL");
  },

  setFullScreenDelay,
  setThumbarButtonsAccepted,
};
