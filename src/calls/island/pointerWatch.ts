import { type Point, type Rectangle, screen } from "electron";
import type { Size } from "./islandProtocol.shared.ts";

const POLL_MS = 80;
const IDLE_POLL_MS = 320;
/** Within this distance, the pointer is polled more often. */
const APPROACH_MARGIN_PX = 160;
const ENTER_DWELL_MS = 140;
const NOTCH_MARGIN_PX = 6;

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
  #timer: NodeJS.Timeout | undefined;
  #enteredAt: number | undefined;
  #isInside = false;

  constructor(options: PointerWatchOptions) {
    this.#options = options;
  }

  start(): void {
    if (!this.#timer) this.#pollIn(POLL_MS);
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#enteredAt = undefined;
    this.#isInside = false;
  }

  #pollIn(milliseconds: number): void {
    const timer = setTimeout(() => {
      const island = this.#options.getIsland();
      if (!island) {
        this.stop();
        return;
      }
      const cursor = screen.getCursorScreenPoint();
      const { bounds, notch, isExpanded } = island;
      if (isExpanded) this.#followInside(bounds, cursor);
      else this.#waitForDwell(bounds, notch, cursor);
      // A listener may have stopped the watch.
      if (this.#timer === timer) this.#pollIn(isExpanded || isNear(bounds, cursor) ? POLL_MS : IDLE_POLL_MS);
    }, milliseconds).unref();
    this.#timer = timer;
  }

  #waitForDwell(bounds: Rectangle, notch: Size, cursor: Point): void {
    this.#isInside = false;
    const zone = {
      x: bounds.x + (bounds.width - notch.width) / 2 - NOTCH_MARGIN_PX,
      y: bounds.y,
      width: notch.width + 2 * NOTCH_MARGIN_PX,
      height: notch.height + 2,
    };
    if (!contains(zone, cursor)) {
      this.#enteredAt = undefined;
      return;
    }
    this.#enteredAt ??= Date.now();
    if (Date.now() - this.#enteredAt < ENTER_DWELL_MS) return;
    this.#enteredAt = undefined;
    this.#isInside = true;
    this.#options.onHover(true);
  }

  #followInside(bounds: Rectangle, cursor: Point): void {
    const isInside = contains(bounds, cursor);
    if (isInside !== this.#isInside) {
      this.#isInside = isInside;
      this.#options.onHover(isInside);
    }
    this.#options.onMove(isInside ? { x: cursor.x - bounds.x, y: cursor.y - bounds.y } : undefined);
  }
}

function isNear({ x, y, width, height }: Rectangle, cursor: Point): boolean {
  const approach = {
    x: x - APPROACH_MARGIN_PX,
    y,
    width: width + 2 * APPROACH_MARGIN_PX,
    height: height + APPROACH_MARGIN_PX,
  };
  return contains(approach, cursor);
}
