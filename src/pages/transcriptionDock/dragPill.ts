const DRAG_THRESHOLD = 4;

interface DragOptions {
  /** Receives the pill's new top on the screen. */
  readonly onMove: (screenY: number) => void;
  readonly onEnd: () => void;
}

/** Lets the user drag the pill up and down. Returns a function that is true during a drag. */
export function makeDraggable(pill: HTMLElement, { onMove, onEnd }: DragOptions): () => boolean {
  let press: { readonly screenY: number; readonly offset: number } | undefined;
  let isDragging = false;

  pill.addEventListener("pointerdown", (event) => {
    if (event.button !== 0) return;
    press = { screenY: event.screenY, offset: event.clientY - pill.getBoundingClientRect().top };
    pill.setPointerCapture(event.pointerId);
  });
  pill.addEventListener("pointermove", ({ screenY }) => {
    if (!press) return;
    isDragging ||= Math.abs(screenY - press.screenY) >= DRAG_THRESHOLD;
    if (isDragging) onMove(screenY - press.offset);
  });

  const end = () => {
    press = undefined;
    if (!isDragging) return;
    isDragging = false;
    onEnd();
  };
  pill.addEventListener("pointerup", () => {
    // The click that follows in this task belongs to the drag.
    if (isDragging) swallowNextClick(pill);
    end();
  });
  pill.addEventListener("pointercancel", end);
  return () => isDragging;
}

function swallowNextClick(pill: HTMLElement): void {
  const swallow = (event: Event) => event.stopImmediatePropagation();
  pill.addEventListener("click", swallow, { capture: true, once: true });
  setTimeout(() => pill.removeEventListener("click", swallow, { capture: true }));
}
