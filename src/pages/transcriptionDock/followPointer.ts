import type { TranscriptionDockApi } from "../../external-meeting/dock/dockProtocol.shared.ts";
import { makeDraggable } from "./dragPill.ts";

const EXPAND_DELAY_MS = 120;
const COLLAPSE_DELAY_MS = 450;

/** Reports whether the pointer is over the dock, and lets the user drag the pill. */
export function followPointer(
  dock: HTMLElement,
  pill: HTMLElement,
  { setHover, moveTo }: Pick<TranscriptionDockApi, "setHover" | "moveTo">,
): void {
  let hoverTimer: ReturnType<typeof setTimeout> | undefined;
  let isHovered = false;

  function reportHover(): void {
    clearTimeout(hoverTimer);
    if (isDragging()) return;
    hoverTimer = setTimeout(() => setHover(isHovered), isHovered ? EXPAND_DELAY_MS : COLLAPSE_DELAY_MS);
  }

  const isDragging = makeDraggable(pill, {
    onMove(screenY) {
      // The pointer may have reached the pill only just before the drag.
      clearTimeout(hoverTimer);
      moveTo(screenY);
    },
    onEnd: reportHover,
  });

  for (const [event, isInside] of [
    ["pointerenter", true],
    ["pointerleave", false],
  ] as const) {
    dock.addEventListener(event, () => {
      isHovered = isInside;
      reportHover();
    });
  }
}
