/*
 * Assembles a window from its title bar, menu bar, pages, buttons and resize edges, and keeps them
 * in step with the state reported by the application. Handlers read the latest state from the
 * shared variable `shown`, which `update` replaces. Moving, focusing and maximizing are requests
 * to `Screen`; the elements follow once a new state comes back through `update`.
 */
import type { Screen, ShownPage, ShownWindow } from "../../automation/desktop.shared.ts";
import { createList, type Entry, element, place } from "./dom.ts";
import { createMenuBar } from "./menus.ts";
import { createPageSurface, type PageSurface } from "./pageSurface.ts";
import { createWindowButtons } from "./windowButtons.ts";
import { createEdges, type Draggable, dragWindow } from "./windowDrag.ts";

export interface WindowFrame extends Entry<ShownWindow> {
  getPage(id: number): PageSurface | undefined;
}

/** Title bar actions, shared by the native title bar and a page's drag regions. */
export interface TitleBar {
  startDrag(event: PointerEvent): void;
  toggleMaximized(): void;
}

/**
 * Turns rectangles into a CSS clip path. One at x 10, y 20, sized 100 by 50, becomes `M10
 * 20h100v50h-100z`: right, down, back left, close. All are drawn in the same direction, so
 * overlapping ones add up instead of cutting holes. An empty shape clears the clip.
 */
function describeShape(shape: ShownWindow["shape"]): string {
  if (shape.length === 0) return "";
  const parts = shape.map(({ x, y, width, height }) => `M${x} ${y}h${width}v${height}h${-width}z`);
  return `path("${parts.join("")}")`;
}

export function createWindowFrame(first: ShownWindow, screen: Screen): WindowFrame {
  const { id } = first;
  let shown = first;
  const draggable: Draggable = {
    getArea: () => shown.content,
    place: (area, isHeld) => screen.placeWindow(id, area, { isHeld }),
  };
  const bar: TitleBar = {
    startDrag(event) {
      // The callers check the mouse button, and this checks the window: a maximized or fullscreen
      // one stays where it is.
      if (shown.movable && shown.state === "normal") dragWindow(event, draggable);
    },
    toggleMaximized() {
      if (shown.maximizable) screen.pressWindowButton(id, "maximize");
    },
  };

  const title = element("span", { className: "title" });
  const titleBar = element("header", { className: "title-bar" }, title);
  titleBar.addEventListener("pointerdown", (event) => event.button === 0 && bar.startDrag(event));
  // Can be passed without binding, because `toggleMaximized` does not use `this`.
  titleBar.addEventListener("dblclick", bar.toggleMaximized);
  const menuBar = createMenuBar((path) => screen.pickMenuItem({ window: id }, path));
  const frame = element("div", { className: "frame" }, titleBar, menuBar.element);

  const content = element("div", { className: "content" });
  const pages = createList(content, (page: ShownPage) => createPageSurface(page, screen, bar));
  const buttons = createWindowButtons(first, screen);
  const edges = createEdges(draggable);
  const window = element("section", { className: "window" }, frame, content, buttons.element, ...edges);
  // Use the capture phase, so that a background window is focused before its contents get the click.
  window.addEventListener("pointerdown", () => !shown.focused && screen.focusWindow(id), { capture: true });

  return {
    element: window,
    getPage: (page) => pages.get(page),
    update(state) {
      shown = state;
      place(window, state.content);
      window.ariaLabel = state.title;
      // `inert` takes the whole window out of hit testing and focus, so the pointer reaches what
      // lies behind it.
      window.inert = state.ignoresMouse;
      window.style.clipPath = describeShape(state.shape);
      // A fullscreen window loses its frame whatever its own frame style is, and regains it on the
      // next state that is not fullscreen.
      window.dataset.frame = state.state === "fullscreen" ? "none" : state.frame;
      window.dataset.state = state.state;
      window.classList.toggle("focused", state.focused);
      window.classList.toggle("transparent", state.transparent);
      // A resizable window also counts as fixed while it is maximized or fullscreen.
      window.classList.toggle("fixed", !state.resizable || state.state !== "normal");
      content.style.backgroundColor = state.backgroundColor;
      title.textContent = state.title;
      buttons.update(state);
      menuBar.update(state.menuBar);
      pages.update(state.pages);
    },
  };
}
