/*
 * Keeps track of where a window is by storing only its normal bounds and two state flags, and
 * deriving the rest on each read. `bounds` picks the display that matches the normal bounds, then
 * returns the whole display, the maximised area or the normal bounds. The content area is that
 * rectangle less the frame height, and `boundsForContent` reverses the calculation. Sizes pass
 * through `#limitSize` before they are stored.
 */
import type { BrowserWindowConstructorOptions, Rectangle, Size } from "electron";
import { getDisplayMatching, screen } from "./displays.ts";
import { getFrameHeight, getMaximizedBounds } from "./frameMetrics.ts";
import { canPlaceWindows, type WindowLooks } from "./windowLooks.ts";

/** A window's position and size. `normalBounds` is preserved while it is maximised or full screen. */
export class WindowPlacement {
  /**
   * Held by reference, and passed on at each calculation of the frame height or the maximised
   * bounds.
   */
  readonly #looks: WindowLooks;
  #normalBounds: Rectangle;
  /**
   * Read when a size is stored: assigning new limits doesn't by itself resize the current bounds.
   */
  minimumSize: readonly [number, number];
  /** Zero means no limit. */
  maximumSize: readonly [number, number];
  /**
   * Both flags can be true at once; `bounds` then reports full screen.
   */
  isMaximized = false;
  isFullScreen = false;
  /** macOS: the last normal bounds that Electron noticed, which `getNormalBounds()` returns in every other state. */
  #noticedBounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };

  constructor(looks: WindowLooks, options: BrowserWindowConstructorOptions) {
    this.#looks = looks;
    this.minimumSize = [options.minWidth ?? 0, options.minHeight ?? 0];
    this.maximumSize = [options.maxWidth ?? 0, options.maxHeight ?? 0];
    // Has to come last, because the initial size depends on the limits and, with `useContentSize`,
    // on the frame height that the looks determine.
    this.#normalBounds = this.#placeInitially(options);
  }

  #placeInitially(options: BrowserWindowConstructorOptions): Rectangle {
    const { x, y, width = 800, height = 600, useContentSize } = options;
    // With `useContentSize`, the height describes the page alone: 600 under a frame of 30 makes a
    // window of 630. The limits apply to that total.
    const size = this.#limitSize({ width, height: height + (useContentSize ? this.#frameHeight : 0) });
    const centered = centerIn(screen.getPrimaryDisplay().workArea, size);
    if (!canPlaceWindows()) return { ...centered, ...size };
    return { x: x ?? centered.x, y: y ?? centered.y, ...size };
  }

  #limitSize({ width, height }: Size): Size {
    // The minimum is applied last and so wins a conflict: 350 with a minimum of 400 and a maximum
    // of 300 gives 400.
    const limit = (value: number, minimum: number, maximum: number) =>
      Math.round(Math.max(minimum, maximum > 0 ? Math.min(value, maximum) : value));
    return {
      width: limit(width, this.minimumSize[0], this.maximumSize[0]),
      height: limit(height, this.minimumSize[1], this.maximumSize[1]),
    };
  }

  get #frameHeight(): number {
    return getFrameHeight(this.#looks, this.isFullScreen);
  }

  get bounds(): Rectangle {
    const { bounds, workArea } = getDisplayMatching(this.#normalBounds);
    if (this.isFullScreen) return { ...bounds };
    return this.isMaximized ? getMaximizedBounds(this.#looks, workArea) : this.normalBounds;
  }

  get normalBounds(): Rectangle {
    return { ...this.#normalBounds };
  }

  /**
   * Rounds and limits whatever is assigned, so callers can pass fractions or sizes out of range.
   */
  set normalBounds({ x, y, ...size }: Rectangle) {
    this.#normalBounds = { x: Math.round(x), y: Math.round(y), ...this.#limitSize(size) };
  }

  /** Called before the application enlarges the window, and before a minimise, but not if the user enlarges it. */
  noticeNormalBounds(): void {
    if (!this.isMaximized && !this.isFullScreen) this.#noticedBounds = this.normalBounds;
  }

  /**
   * Outside macOS, the current normal bounds are returned in every state. On macOS, a window that
   * isn't in its normal state reports the noticed bounds, which are all zero until
   * `noticeNormalBounds` first records some.
   */
  getReportedNormalBounds(isMinimized: boolean): Rectangle {
    const isNormal = !this.isMaximized && !this.isFullScreen && !isMinimized;
    return process.platform === "darwin" && !isNormal ? { ...this.#noticedBounds } : this.normalBounds;
  }

  /** The content area, in screen coordinates. */
  get content(): Rectangle {
    const { x, y, width, height } = this.bounds;
    return { x, y: y + this.#frameHeight, width, height: Math.max(height - this.#frameHeight, 0) };
  }

  /** Returns the window bounds that produce the given content area. */
  boundsForContent(content: Partial<Rectangle>): Rectangle {
    // Fields left out keep their present values. With a frame of 30 and a window at y 100, content
    // of `{ height: 500 }` gives y 100 and height 530.
    const { x, y, width, height } = { ...this.content, ...content };
    return { x, y: y - this.#frameHeight, width, height: height + this.#frameHeight };
  }

  center(): void {
    const { workArea } = getDisplayMatching(this.#normalBounds);
    this.normalBounds = { ...this.#normalBounds, ...centerIn(workArea, this.#normalBounds) };
  }
}

/**
 * Adds the area's own origin, which isn't zero on a second display. An 800 × 600 window in a 1920
 * × 1040 area at 0, 0 goes to 560, 220.
 */
function centerIn(area: Rectangle, { width, height }: Size): { x: number; y: number } {
  return {
    x: Math.round(area.x + (area.width - width) / 2),
    y: Math.round(area.y + (area.height - height) / 2),
  };
}
