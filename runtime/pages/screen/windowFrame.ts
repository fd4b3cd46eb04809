import type { Area, Screen, ShownWindow, WindowButton } from "../../hand/desktop.shared.ts";
import { createList, type Entry, element, place } from "./element.ts";
import { createMenuBar } from "./menus.ts";
import { createPageSurface, type PageSurface } from "./pageSurface.ts";

export interface WindowFrame extends Entry<ShownWindow> {
  getPage(id: number): PageSurface | undefined;
}

const BUTTON_LABELS: Readonly<Record<WindowButton, string>> = {
  minimize: "Minimise",
  maximize: "Maximise",
  close: "Close",
};

const EDGES = ["n", "e", "s", "w", "ne", "se", "sw", "nw"] as const;

export function createWindowFrame(first: ShownWindow, screen: Screen): WindowFrame {
  const { id } = first;
  let shown = first;

  const title = element("span", { className: "title" });
  const buttons = element("div", { className: "buttons" });
  const buttonElements = (["minimize", "maximize", "close"] as const).map((name) => {
    const button = element("button", { type: "button", className: name, ariaLabel: BUTTON_LABELS[name] });
    button.addEventListener("click", () => screen.pressWindowButton(id, name));
    buttons.append(button);
    return [name, button] as const;
  });
  const titleBar = element("header", { className: "title-bar" }, title);
  const menuBar = createMenuBar((path) => screen.pickMenuItem({ window: id }, path));
  const frame = element("div", { className: "frame" }, titleBar, menuBar.element);
  const content = element("div", { className: "content" });
  const window = element("section", { className: "window" }, frame, content, buttons);
  const pages = createList(content, (page: ShownWindow["pages"][number]) =>
    createPageSurface(page, screen, startMove),
  );

  // Before anything in the window hears of it: a click into a window in the background brings it forward.
  window.addEventListener("pointerdown", () => !shown.focused && screen.focusWindow(id), { capture: true });
  titleBar.addEventListener("pointerdown", (event) => event.button === 0 && startMove(event));
  titleBar.addEventListener("dblclick", toggleMaximized);

  for (const edge of EDGES) {
    const handle = element("div", { className: `edge ${edge}` });
    handle.addEventListener("pointerdown", (event) =>
      drag(event, ({ x, y, width, height }, dx, dy) => {
        const left = edge.includes("w") ? dx : 0;
        const top = edge.includes("n") ? dy : 0;
        const right = edge.includes("e") ? dx : 0;
        const bottom = edge.includes("s") ? dy : 0;
        return { x: x + left, y: y + top, width: width - left + right, height: height - top + bottom };
      }),
    );
    window.append(handle);
  }

  function toggleMaximized(): void {
    if (shown.maximizable) screen.pressWindowButton(id, "maximize");
  }

  function startMove(event: PointerEvent): void {
    if (event.detail === 2) toggleMaximized();
    else if (shown.movable && shown.state === "normal") {
      drag(event, (area, dx, dy) => ({ ...area, x: area.x + dx, y: Math.max(0, area.y + dy) }));
    }
  }

  /** The application places the window; this page only shows where it is. */
  function drag(start: PointerEvent, move: (area: Area, dx: number, dy: number) => Area): void {
    const from = shown.content;
    const target = start.currentTarget as HTMLElement;
    const ended = new AbortController();
    target.setPointerCapture(start.pointerId);
    target.addEventListener(
      "pointermove",
      (event) => {
        const [dx, dy] = [event.clientX - start.clientX, event.clientY - start.clientY];
        screen.placeWindow(id, move(from, Math.round(dx), Math.round(dy)));
      },
      ended,
    );
    target.addEventListener("lostpointercapture", () => ended.abort(), ended);
  }

  return {
    element: window,
    getPage: (page) => pages.get(page),
    update(state) {
      shown = state;
      place(window, state.content);
      window.dataset.id = String(id);
      window.dataset.frame = state.state === "fullscreen" ? "none" : state.frame;
      window.dataset.state = state.state;
      window.classList.toggle("focused", state.focused);
      window.classList.toggle("transparent", state.transparent);
      window.classList.toggle("fixed", !state.resizable || state.state !== "normal");
      window.ariaLabel = state.title;
      content.style.backgroundColor = state.backgroundColor;
      title.textContent = state.title;
      if (state.buttonsAt) {
        buttons.style.setProperty("--x", `${state.buttonsAt.x}px`);
        buttons.style.setProperty("--y", `${state.buttonsAt.y}px`);
        buttons.style.setProperty("--height", `${state.buttonsAt.height ?? 14}px`);
      }
      for (const [name, button] of buttonElements) {
        button.disabled = !{
          close: state.closable,
          minimize: state.minimizable,
          maximize: state.maximizable,
        }[name];
      }
      menuBar.update(state.menuBar);
      pages.update(state.pages);
    },
  };
}
