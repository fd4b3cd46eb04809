import type { Area } from "../../automation/desktop.shared.ts";
import { element } from "./dom.ts";

export interface Draggable {
  /** Returns the window's current content bounds. */
  getArea(): Area;
  /** `isHeld` is false once the user has released the window. */
  place(area: Area, isHeld: boolean): void;
}

const EDGES = ["n", "e", "s", "w", "ne", "se", "sw", "nw"] as const;

/**
 * Tracks the pointer until it is released. Only requests new bounds: the window's element moves when the
 * stand-in reports them.
 */
function drag(
  start: PointerEvent,
  window: Draggable,
  move: (area: Area, dx: number, dy: number) => Area,
): void {
  const from = window.getArea();
  const target = start.currentTarget as HTMLElement;
  const { signal, abort } = createAbortHandle();
  let area: Area | undefined;
  const follow = ({ clientX, clientY }: PointerEvent) => {
    area = move(from, Math.round(clientX - start.clientX), Math.round(clientY - start.clientY));
    window.place(area, true);
  };
  const release = () => {
    abort();
    if (area) window.place(area, false);
  };
  target.setPointerCapture(start.pointerId);
  target.addEventListener("pointermove", follow, { signal });
  target.addEventListener("lostpointercapture", release, { signal });
}

function createAbortHandle(): { signal: AbortSignal; abort(): void } {
  const controller = new AbortController();
  return { signal: controller.signal, abort: () => controller.abort() };
}

export function dragWindow(start: PointerEvent, window: Draggable): void {
  drag(start, window, (area, dx, dy) => ({ ...area, x: area.x + dx, y: Math.max(0, area.y + dy) }));
}

/** Creates the resize handles for the edges and corners of a window. */
export function createEdges(window: Draggable): HTMLElement[] {
  return EDGES.map((edge) => {
    const handle = element("div", { className: `edge ${edge}` });
    const resize = ({ x, y, width, height }: Area, dx: number, dy: number) => {
      const left = edge.includes("w") ? dx : 0;
      const top = edge.includes("n") ? dy : 0;
      const right = edge.includes("e") ? dx : 0;
      const bottom = edge.includes("s") ? dy : 0;
      return { x: x + left, y: y + top, width: width - left + right, height: height - top + bottom };
    };
    handle.addEventListener("pointerdown", (event) => drag(event, window, resize));
    return handle;
  });
}
