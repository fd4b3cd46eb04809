/*
 * Describes the shell's windows and the pages in them as plain data that a viewer can draw. Each
 * window is read afresh from its looks, bounds and state, and its tree of views is flattened into
 * a list in drawing order. Nothing is cached or changed.
 */
import type { Rectangle } from "electron";
import { stackedWindows } from "../shell/desktop.ts";
import { menuControls } from "../shell/menuControls.ts";
import type { NativeWindow } from "../shell/nativeWindow.ts";
import type { ViewNode } from "../shell/viewNode.ts";
import type { ShownPage, ShownWindow } from "./desktop.shared.ts";

const TRAFFIC_LIGHTS = { x: 12, y: 12 };
const CAPTION_HEIGHT = 32;

/** From the lowest to the topmost, minimised ones included. */
export function describeWindows(): ShownWindow[] {
  return stackedWindows()
    .filter((window) => window.isShown() || window.isMinimized())
    .map(describeWindow);
}

/**
 * The menu bar is read only if the content starts below the window's upper edge; otherwise the
 * list is empty.
 */
function describeWindow(window: NativeWindow): ShownWindow {
  const { looks } = window;
  const content = window.getContentBounds();
  return {
    id: window.id,
    title: looks.title,
    content,
    state: readState(window),
    focused: window.isFocused(),
    listed: !looks.skipTaskbar,
    frame: !looks.frame ? "none" : looks.titleBarStyle === "default" ? "full" : "buttons",
    buttonsAt: readButtonPlace(window),
    transparent: looks.transparent,
    backgroundColor: looks.transparent ? "#00000000" : readColor(looks.backgroundColor),
    resizable: looks.resizable,
    movable: looks.movable,
    minimizable: looks.minimizable,
    maximizable: looks.maximizable,
    closable: looks.closable,
    menuBar: content.y > window.getBounds().y ? menuControls.read({ window: window.id }) : [],
    pages: window.root ? describePages(window.root, content) : [],
  };
}

function readState(window: NativeWindow): ShownWindow["state"] {
  // The order decides: a minimised window is reported as such even if it is also maximised or full
  // screen.
  if (window.isMinimized()) return "minimized";
  if (window.isFullScreen()) return "fullscreen";
  return window.isMaximized() ? "maximized" : "normal";
}

function readButtonPlace({ looks }: NativeWindow): ShownWindow["buttonsAt"] {
  if (looks.titleBarStyle === "default") return undefined;
  if (process.platform === "darwin") return looks.trafficLightPosition ?? TRAFFIC_LIGHTS;
  const { titleBarOverlay } = looks;
  if (!titleBarOverlay) return undefined;
  // An overlay of `true`, or one without a height, gets 32; a height of 40 stays 40.
  return { x: 0, y: 0, height: (titleBarOverlay !== true && titleBarOverlay.height) || CAPTION_HEIGHT };
}

/** A node's own page lies below its children, and each child covers those before it. */
function describePages(node: ViewNode, content: Rectangle): ShownPage[] {
  // A hidden node takes its whole subtree with it.
  if (!node.isShown()) return [];
  const { x, y, width, height } = node.getScreenBounds();
  const children = node.children.flatMap((child) => describePages(child, content));
  // A node without a living page still passes on its children, whose areas do not depend on it.
  if (!node.contents || node.contents.isDestroyed()) return children;
  // Areas are relative to the window's content: a node at x 150 on the screen, in content that
  // starts at 100, gets x 50.
  const page: ShownPage = {
    id: node.contents.id,
    title: node.contents.getTitle(),
    area: { x: x - content.x, y: y - content.y, width, height },
    backgroundColor: readColor(node.backgroundColor),
    crashed: node.contents.isCrashed(),
  };
  return [page, ...children];
}

/** Electron writes the transparency first, a page last. */
function readColor(color: string): string {
  // `#80ff0000` becomes `#ff000080`. Colours in any other form, such as six digits, pass
  // unchanged.
  return color.replace(/^#([\da-f]{2})([\da-f]{6})$/i, "#$2$1");
}
