import { type Point, type Rectangle, screen } from "electron";
import type { Size } from "./islandProtocol.shared.ts";

const POINTER_POLL_MS = 80;
const POINTER_IDLE_POLL_MS = 320;
/** Within this distance, the pointer is polled more often. */
const POINTER_APPROACH_MARGIN = 160;
const HOVER_ENTER_DWELL_MS = 140;
const HOVER_NOTCH_MARGIN = 6;

interface PointerWatchOptions {
  /** Returns undefined while the island is not shown, which ends the watch. */
  getIsland(): { readonly bounds: Rectangle; readonly notch: Size; readonly isExpanded: boolean } | undefined;
  onHover(isHovered: boolean): void;
  /** Called with the position in the expanded window, or undefined once the pointer has left it. */
  onMove(position: Point | undefined): void;
}

function contains({ x, y, width, height }: Rectangle, point: Point): boolean {
  return point.x >= x && point.x < x + width && point.y >= y && point.y < y + height;
}

/**
 * Tells whether the pointer is over the island. Polls its position, because a window that lets the mouse
 * through receives no mouse events.
 */
export class PointerWatch {
  readonly #options: PointerWatchOptions;
  #pointerTimer: NodeJS.Timeout | undefined;
  #pointerEnteredAt: number | undefined;
  #isPointerInside = false;

  constructor(options: PointerWatchOptions) {
    this.#options = options;
  }

  startPointerPoll(): void {
    if (!this.#pointerTimer) this.#pollIn(POINTER_POLL_MS);
  }

  stopPointerPoll(): void {
    clearTimeout(this.#pointerTimer);
    this.#pointerTimer = undefined;
    this.#pointerEnteredAt = undefined;
    this.#isPointerInside = false;
  }

  #pollIn(milliseconds: number): void {
    const timer = setTimeout(() => {
      const island = this.#options.getIsland();
      if (!island) {
        this.stopPointerPoll();
        return;
      }
      const cursor = screen.getCursorScreenPoint();
      const { bounds, notch, isExpanded } = island;
      if (isExpanded) this.#followInside(bounds, cursor);
      else this.#waitForDwell(bounds, notch, cursor);
      // A listener may have stopped the watch.
      if (this.#pointerTimer === timer)
        this.#pollIn(isExpanded || isNear(bounds, cursor) ? POINTER_POLL_MS : POINTER_IDLE_POLL_MS);
    }, milliseconds).unref();
    this.#pointerTimer = timer;
  }

  #waitForDwell(bounds: Rectangle, notch: Size, cursor: Point): void {
    this.#isPointerInside = false;
    const zone = {
      x: bounds.x + (bounds.width - notch.width) / 2 - HOVER_NOTCH_MARGIN,
      y: bounds.y,
      width: notch.width + 2 * HOVER_NOTCH_MARGIN,
      height: notch.height + 2,
    };
    if (!contains(zone, cursor)) {
      this.#pointerEnteredAt = undefined;
      return;
    }
    this.#pointerEnteredAt ??= Date.now();
    if (Date.now() - this.#pointerEnteredAt < HOVER_ENTER_DWELL_MS) return;
    this.#pointerEnteredAt = undefined;
    this.#isPointerInside = true;
    this.#options.onHover(true);
  }

  #followInside(bounds: Rectangle, cursor: Point): void {
    const isInside = contains(bounds, cursor);
    if (isInside !== this.#isPointerInside) {
      this.#isPointerInside = isInside;
      this.#options.onHover(isInside);
    }
    this.#options.onMove(isInside ? { x: cursor.x - bounds.x, y: cursor.y - bounds.y } : undefined);
  }
}

function isNear({ x, y, width, height }: Rectangle, cursor: Point): boolean {
  const approach = {
    x: x - POINTER_APPROACH_MARGIN,
    y,
    width: width + 2 * POINTER_APPROACH_MARGIN,
    height: height + POINTER_APPROACH_MARGIN,
  };
  return contains(approach, cursor);
}
