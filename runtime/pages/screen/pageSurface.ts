import type { HitTestResult, Screen, ShownPage } from "../../automation/desktop.shared.ts";
import { type Entry, element, place } from "./dom.ts";
import { mouseInput } from "./inputForwarding.ts";
import type { TitleBar } from "./windowFrame.ts";

export interface PageSurface extends Entry<ShownPage> {
  showPicture(picture: Uint8Array<ArrayBuffer>): Promise<void>;
}

/** Creates the element that shows a page's frames and forwards mouse input to it. */
export function createPageSurface({ id }: ShownPage, screen: Screen, titleBar: TitleBar): PageSurface {
  const canvas = element("canvas", { width: 0, height: 0 });
  const crashed = element("p", { className: "crashed", textContent: "This page has crashed." });
  const surface = element("div", { className: "page" }, canvas, crashed);
  const context = canvas.getContext("bitmaprenderer")!;
  let [received, drawn] = [0, 0];
  forwardMouse(surface, id, screen, titleBar);

  return {
    element: surface,
    update(page) {
      place(surface, page.area);
      surface.style.backgroundColor = page.backgroundColor;
      surface.style.borderRadius = `${page.borderRadius}px`;
      surface.ariaLabel = page.title;
      surface.classList.toggle("has-crashed", page.crashed);
    },
    async showPicture(picture) {
      received += 1;
      const number = received;
      const bitmap = await createImageBitmap(new Blob([picture]));
      // A large picture can be decoded after the one that follows it.
      if (number < drawn) return;
      drawn = number;
      canvas.width = bitmap.width;
      canvas.height = bitmap.height;
      context.transferFromImageBitmap(bitmap);
    },
  };
}

function forwardMouse(surface: HTMLElement, id: number, screen: Screen, titleBar: TitleBar): void {
  let hit: HitTestResult = { cursor: "default", title: "", drags: false };
  let latestMove: PointerEvent | undefined;
  let isSending = false;

  /** Sends one move at a time. Of the moves that arrive in the meantime, only the latest is sent. */
  async function sendMoves(): Promise<void> {
    if (isSending) return;
    isSending = true;
    while (latestMove) {
      const move = mouseInput("mouseMove", latestMove, surface);
      latestMove = undefined;
      // The call can fail while the page navigates. Keep the previous result then.
      hit = (await screen.mouse(id, move).catch(() => undefined)) ?? hit;
      surface.style.cursor = hit.cursor;
      surface.title = hit.title;
    }
    isSending = false;
  }

  /** In a drag region, the left button moves the window and is not sent to the page. */
  const isOnTitleBar = ({ button }: MouseEvent) => button === 0 && hit.drags;

  surface.addEventListener("pointermove", (event) => {
    latestMove = event;
    void sendMoves();
  });
  // Move the mouse out of the page to clear its hover state.
  surface.addEventListener("pointerleave", () => {
    latestMove = undefined;
    void screen.mouse(id, { type: "mouseMove", x: -1, y: -1 });
  });
  surface.addEventListener("pointerdown", (event) => {
    if (isOnTitleBar(event)) titleBar.startDrag(event);
    else surface.setPointerCapture(event.pointerId);
  });
  surface.addEventListener("dblclick", (event) => isOnTitleBar(event) && titleBar.toggleMaximized());
  // Use mouse events because pointer events do not carry the click count in `detail`.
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
