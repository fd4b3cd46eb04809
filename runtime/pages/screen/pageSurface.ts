import type { Screen, ShownPage, Underneath } from "../../automation/desktop.shared.ts";
import { type Entry, element, place } from "./dom.ts";
import { mouseInput } from "./inputForwarding.ts";
import type { TitleBar } from "./windowFrame.ts";

export interface PageSurface extends Entry<ShownPage> {
  showPicture(picture: Uint8Array<ArrayBuffer>): Promise<void>;
}

/** Where a page is seen, and where the mouse reaches it. */
export function createPageSurface({ id }: ShownPage, screen: Screen, titleBar: TitleBar): PageSurface {
  const canvas = element("canvas", { width: 0, height: 0 });
  const crashed = element("p", { className: "crashed", textContent: "This page's process has ended." });
  const surface = element("div", { className: "page" }, canvas, crashed);
  const context = canvas.getContext("bitmaprenderer")!;
  forwardMouse(surface, id, screen, titleBar);

  return {
    element: surface,
    update(page) {
      place(surface, page.area);
      surface.style.backgroundColor = page.backgroundColor;
      surface.ariaLabel = page.title;
      surface.classList.toggle("has-crashed", page.crashed);
    },
    async showPicture(picture) {
      const bitmap = await createImageBitmap(new Blob([picture]));
      canvas.width = bitmap.width;
      canvas.height = bitmap.height;
      context.transferFromImageBitmap(bitmap);
    },
  };
}

function forwardMouse(surface: HTMLElement, id: number, screen: Screen, titleBar: TitleBar): void {
  let underneath: Underneath = { cursor: "default", drags: false };
  let latestMove: PointerEvent | undefined;
  let isSending = false;

  /** One move at a time is under way, and only the newest is sent after it. */
  async function sendMoves(): Promise<void> {
    if (isSending) return;
    isSending = true;
    while (latestMove) {
      const move = mouseInput("mouseMove", latestMove, surface);
      latestMove = undefined;
      // A page between two documents gives no answer.
      underneath = (await screen.mouse(id, move).catch(() => undefined)) ?? underneath;
      surface.style.cursor = underneath.cursor;
    }
    isSending = false;
  }

  /** Where a page is its own title bar, the window manager keeps the left button to itself. */
  const isOnTitleBar = ({ button }: MouseEvent) => button === 0 && underneath.drags;

  surface.addEventListener("pointermove", (event) => {
    latestMove = event;
    void sendMoves();
  });
  // What was touched by the mouse learns that it is no more.
  surface.addEventListener("pointerleave", () => {
    latestMove = undefined;
    void screen.mouse(id, { type: "mouseMove", x: -1, y: -1 });
  });
  surface.addEventListener("pointerdown", (event) => {
    if (isOnTitleBar(event)) titleBar.startDrag(event);
    else surface.setPointerCapture(event.pointerId);
  });
  surface.addEventListener("dblclick", (event) => isOnTitleBar(event) && titleBar.toggleMaximized());
  // Mouse events and not pointer events, because they count the clicks.
  for (const [name, type] of [
    ["mousedown", "mouseDown"],
    ["mouseup", "mouseUp"],
  ] as const) {
    surface.addEventListener(name, (event) => {
      if (!isOnTitleBar(event)) void screen.mouse(id, mouseInput(type, event, surface));
    });
  }
  const scroll = (event: WheelEvent) => {
    event.preventDefault();
    void screen.mouse(id, mouseInput("wheel", event, surface));
  };
  surface.addEventListener("wheel", scroll, { passive: false });
}
