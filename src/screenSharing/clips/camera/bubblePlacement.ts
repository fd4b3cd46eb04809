import { type Display, type Point, type Rectangle, screen } from "electron";
import type { FloatingWindow } from "../../../rootWindow/floatingWindow/floatingWindow.ts";

export const CLIP_CAMERA_OVERLAY_SIZE = 188;
const CLIP_CAMERA_OVERLAY_MARGIN = 12;
const CLIP_CAMERA_OVERLAY_MOVE_SETTLE_MS = 200;
const CLIP_CAMERA_OVERLAY_REPORT_INTERVAL_MS = 16;

/** Returns where a bubble starts whose centre is at this fraction of the display's length. */
function placeAlong(displayStart: number, displayLength: number, fraction: number): number {
  const start = displayStart + fraction * displayLength - CLIP_CAMERA_OVERLAY_SIZE / 2;
  const last = displayStart + displayLength - CLIP_CAMERA_OVERLAY_SIZE - CLIP_CAMERA_OVERLAY_MARGIN;
  return Math.round(Math.max(displayStart + CLIP_CAMERA_OVERLAY_MARGIN, Math.min(start, last)));
}

function readFraction(displayStart: number, displayLength: number, start: number): number {
  const fraction = (start + CLIP_CAMERA_OVERLAY_SIZE / 2 - displayStart) / displayLength;
  return Math.max(0, Math.min(fraction, 1));
}

interface BubblePlacementOptions {
  /** The display that the clip shows, if any. */
  readonly captured: Display | undefined;
  /** The bubble's centre, as fractions of its display's width and height. */
  readonly position: Point;
  readonly onPositionChange: (position: Point) => void;
}

/** Keeps the bubble inside the captured display, or else inside the display that the user drags it to. */
export class BubblePlacement {
  readonly #floating: FloatingWindow;
  readonly #options: BubblePlacementOptions;
  #position: Point;
  #settleTimer: NodeJS.Timeout | undefined;
  #reportTimer: NodeJS.Timeout | undefined;
  #isReportDue = false;

  constructor(floating: FloatingWindow, options: BubblePlacementOptions) {
    this.#floating = floating;
    this.#options = options;
    this.#position = options.position;
  }

  /** Places the bubble for the first time. */
  start(): void {
    this.#positionWindow(
      this.#options.captured ?? screen.getDisplayNearestPoint(screen.getCursorScreenPoint()),
    );
  }

  #getDisplay(): Display {
    const captured = screen.getAllDisplays().find(({ id }) => id === this.#options.captured?.id);
    return captured ?? screen.getDisplayMatching(this.#floating.window.getBounds());
  }

  #positionWindow({ bounds }: Display): void {
    const x = placeAlong(bounds.x, bounds.width, this.#position.x);
    const y = placeAlong(bounds.y, bounds.height, this.#position.y);
    this.#floating.placeAt({ x, y, width: CLIP_CAMERA_OVERLAY_SIZE, height: CLIP_CAMERA_OVERLAY_SIZE });
    this.#readPosition(bounds, { x, y });
  }

  #readPosition(display: Rectangle, { x, y }: Point): void {
    this.#position = {
      x: readFraction(display.x, display.width, x),
      y: readFraction(display.y, display.height, y),
    };
  }

  /** Call when the displays have changed. Keeps the bubble at the same place of its display. */
  refresh(): void {
    this.#positionWindow(this.#getDisplay());
    this.reportPosition();
  }

  handleWindowMoved(): void {
    this.#readPosition(this.#getDisplay().bounds, this.#floating.window.getBounds());
    this.reportPosition();
    clearTimeout(this.#settleTimer);
    // Pulls the bubble back inside.
    this.#settleTimer = setTimeout(() => this.refresh(), CLIP_CAMERA_OVERLAY_MOVE_SETTLE_MS).unref();
  }

  reportPosition(): void {
    this.#isReportDue = true;
    if (!this.#reportTimer) this.#sendReport();
  }

  #sendReport(): void {
    this.#reportTimer = undefined;
    if (!this.#isReportDue) return;
    this.#isReportDue = false;
    this.#options.onPositionChange(this.#position);
    this.#reportTimer = setTimeout(() => this.#sendReport(), CLIP_CAMERA_OVERLAY_REPORT_INTERVAL_MS).unref();
  }

  stop(): void {
    clearTimeout(this.#settleTimer);
    clearTimeout(this.#reportTimer);
  }
}
