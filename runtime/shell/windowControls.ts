import type { Rectangle } from "electron";
import { openWindows, stackedWindows } from "./desktop.ts";
import type { NativeWindow } from "./nativeWindow.ts";
import { setFullScreenDelay } from "./nativeWindow.ts";
import type { ViewNode } from "./viewNode.ts";
import { setTaskbarTakesButtons } from "./windowAppearance.ts";
import type { WindowLooks } from "./windowLooks.ts";

export interface WindowDescription {
  readonly id: number;
  readonly parent: number | undefined;
  readonly bounds: Rectangle;
  /** Where its pages lie, on the displays. */
  readonly content: Rectangle;
  readonly state: "normal" | "minimized" | "maximized" | "fullscreen";
  readonly visible: boolean;
  readonly focused: boolean;
  /** The page that gets key presses while the window has the focus. */
  readonly focusedPage: number | undefined;
  readonly looks: DescribedLooks;
  /** From the window's own page to the topmost view; hidden ones are left out. */
  readonly pages: readonly PageDescription[];
}

/** Without what only works in this process. */
type DescribedLooks = Omit<WindowLooks, "icon" | "menu" | "overlayIcon" | "thumbarButtons"> & {
  readonly hasMenu: boolean;
  readonly overlayText: string | undefined;
  readonly thumbarButtons: readonly string[];
};

export interface PageDescription {
  readonly id: number;
  /** Within the window's content. */
  readonly area: Rectangle;
  readonly backgroundColor: string;
}

function describePages(node: ViewNode | undefined, content: Rectangle): PageDescription[] {
  if (!node?.visible) return [];
  const { contents, backgroundColor } = node;
  const { x, y, width, height } = node.getScreenBounds();
  const area = { x: x - content.x, y: y - content.y, width, height };
  const own = contents && !contents.isDestroyed() ? [{ id: contents.id, area, backgroundColor }] : [];
  return [...own, ...node.children.flatMap((child) => describePages(child, content))];
}

function describeLooks(looks: WindowLooks): DescribedLooks {
  const { icon: _icon, menu, overlayIcon, thumbarButtons, ...plain } = looks;
  return {
    ...plain,
    hasMenu: menu !== null,
    overlayText: overlayIcon?.description,
    thumbarButtons: thumbarButtons.map(({ tooltip }) => tooltip ?? ""),
  };
}

function describeState(window: NativeWindow): WindowDescription["state"] {
  if (window.isMinimized()) return "minimized";
  if (window.isFullScreen()) return "fullscreen";
  return window.isMaximized() ? "maximized" : "normal";
}

function describe(window: NativeWindow): WindowDescription {
  const content = window.getContentBounds();
  return {
    id: window.id,
    parent: window.parent?.id,
    bounds: window.getBounds(),
    content,
    state: describeState(window),
    visible: window.isVisible(),
    focused: window.isFocused(),
    focusedPage: window.focusedView?.contents?.id,
    looks: describeLooks(window.looks),
    pages: describePages(window.root, content),
  };
}

function find(id: number): NativeWindow {
  const window = openWindows().find((window) => window.id === id);
  if (!window) throw new Error(`There is no window ${id}`);
  return window;
}

/** What a person does to a window, with the vetoes that only a person's moves know. */
export const windowControls = {
  /** From the lowest to the topmost. */
  list: (): WindowDescription[] => stackedWindows().map(describe),

  focus: (id: number) => find(id).focus(),
  blur: (id: number) => find(id).blur(),
  show: (id: number) => find(id).show(),
  hide: (id: number) => find(id).hide(),
  minimize: (id: number) => find(id).minimize(),
  restore: (id: number) => find(id).restore(),
  maximize: (id: number) => find(id).maximize(),
  unmaximize: (id: number) => find(id).unmaximize(),
  setFullScreen: (id: number, fullScreen: boolean) => find(id).setFullScreen(fullScreen),
  close: (id: number) => find(id).close(),

  /** Dragged by its title bar or an edge. */
  place(id: number, content: Partial<Rectangle>) {
    const window = find(id);
    const before = window.getBounds();
    const bounds = window.toBounds(content);
    const resizes = bounds.width !== before.width || bounds.height !== before.height;
    if (
      window.emitHere(resizes ? "will-resize" : "will-move", ["darwin", "win32"], bounds, { edge: "right" })
    )
      return;
    window.setBounds(bounds);
    window.emitHere(resizes ? "resized" : "moved", resizes ? ["darwin", "win32"] : ["win32"]);
  },

  /** Mouse buttons and keys for back and forward, such as "browser-backward". */
  sendAppCommand: (id: number, command: string) => void find(id).emitEvent("app-command", command),
  /** True when the window shows no system menu. */
  openSystemMenu: (id: number, point: { x: number; y: number }) =>
    find(id).emitEvent("system-context-menu", point),
  pressThumbarButton(id: number, position: number) {
    const button = find(id).looks.thumbarButtons[position];
    if (!button) throw new Error(`The window has no taskbar button ${position}`);
    button.click();
  },

  /** Windows ends the session; true when a window asked it to wait. */
  querySessionEnd: (id: number, reasons: string[] = ["shutdown"]) =>
    find(id).emitEvent("query-session-end", { reasons }),
  endSession: (id: number, reasons: string[] = ["shutdown"]) =>
    void find(id).emitEvent("session-end", { reasons }),

  setFullScreenDelay,
  setTaskbarTakesButtons,
};
