import type { Screen, ShownPage, Underneath } from "../../hand/desktop.shared.ts";
import { type Entry, element, place } from "./element.ts";
import { mouseInput } from "./input.ts";

export interface PageSurface extends Entry<ShownPage> {
  showPicture(picture: Uint8Array<ArrayBuffer>): Promise<void>;
}

/** Where a page is seen, and where the mouse reaches it. */
export function createPageSurface(
  { id }: ShownPage,
  screen: Screen,
  startWindowDrag: (event: PointerEvent) => void,
): PageSurface {
  const canvas = element("canvas", { width: 0, height: 0 });
  const crashed = element("p", { className: "crashed", textContent: "This page's process has ended." });
  const surface = element("div", { className: "page" }, canvas, crashed);
  const context = canvas.getContext("bitmaprenderer")!;

  let underneath: Underneath = { cursor: "default", drags: false };
  let latestMove: PointerEvent | undefined;
  let moving = false;

  /** One move at a time is under way, and only the newest is sent after it. */
  async function sendMoves(): Promise<void> {
    if (moving) return;
    moving = true;
    while (latestMove) {
      const move = latestMove;
      latestMove = undefined;
      underneath = (await screen.mouse(id, mouseInput("mouseMove", move, surface))) ?? underneath;
      surface.style.cursor = underneath.cursor;
    }
    moving = false;
  }

  surface.addEventListener("pointermove", (event) => {
    latestMove = event;
    void sendMoves();
  });
  surface.addEventListener("pointerdown", (event) => {
    if (event.button === 0 && underneath.drags) return startWindowDrag(event);
    surface.setPointerCapture(event.pointerId);
  });
  // Mouse events and not pointer events, because they count the clicks.
  surface.addEventListener("mousedown", (event) => {
    if (event.button === 0 && underneath.drags) return;
    void screen.mouse(id, mouseInput("mouseDown", event, surface));
  });
  surface.addEventListener("mouseup", (event) => {
    if (event.button === 0 && underneath.drags) return;
    void screen.mouse(id, mouseInput("mouseUp", event, surface));
  });
  surface.addEventListener(
    "wheel",
    (event) => {
      event.preventDefault();
      void screen.mouse(id, mouseInput("wheel", event, surface));
    },
    { passive: false },
  );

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
