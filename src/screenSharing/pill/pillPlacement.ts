import { type Display, type Size, screen } from "electron";
import { chooseDisplay } from "../../rootWindow/floatingWindow/chooseDisplay.ts";
import type { FloatingWindow } from "../../rootWindow/floatingWindow/floatingWindow.ts";
import type { CaptureSession } from "../captureSession.ts";
import { computePillBounds } from "./pillBounds.ts";
import { PillPositions } from "./pillPositions.ts";

const CAPTURE_PILL_WIDTH = 460;
const CAPTURE_PILL_CLIP_WIDTH = 500;
const CAPTURE_PILL_HEIGHT = 48;
const CAPTURE_PILL_COLLAPSED_SIZE = { width: 92, height: 30 };
/** Only Windows says when a drag is over. */
const MOVE_DEBOUNCE_MS = 150;

/** Decides where the pill goes, and remembers where the user drags it. */
export class PillPlacement {
  readonly #session: CaptureSession;
  readonly #positions = new PillPositions();
  /** The display for a pill that no captured display decides about. */
  #fallbackPillDisplayId: number | undefined;
  /** The display that the user has dragged the pill to during this capture. */
  #draggedPillDisplayId: number | undefined;
  /** Set while the user is moving the window. */
  #settleTimer: NodeJS.Timeout | undefined;

  constructor(session: CaptureSession) {
    this.#session = session;
  }

  getPillSize(): Size {
    const { isOverlayCollapsed, clips, grant } = this.#session;
    if (isOverlayCollapsed) return CAPTURE_PILL_COLLAPSED_SIZE;
    const isClip = clips.savingClipRecording !== null || grant?.purpose === "clip";
    return { width: isClip ? CAPTURE_PILL_CLIP_WIDTH : CAPTURE_PILL_WIDTH, height: CAPTURE_PILL_HEIGHT };
  }

  /** Returns false if the pill would be captured on every display, so that it must be hidden. */
  positionOverlayWindow(floating: FloatingWindow): boolean {
    const display = this.#resolveOverlayDisplay();
    if (!display) return false;
    // Do not pull the window away from a user who is dragging it.
    if (this.#settleTimer) return true;
    floating.placeAt(computePillBounds(display, this.getPillSize(), this.#positions.get(display.id)));
    return true;
  }

  #resolveOverlayDisplay(): Display | undefined {
    const { grant, isPillBurnedIntoCapture } = this.#session;
    const displays = screen.getAllDisplays();
    const find = (displayId: number | null | undefined) => displays.find(({ id }) => id === displayId);
    const captured = find(grant?.source.displayId);
    const dragged = find(this.#draggedPillDisplayId);
    if (!isPillBurnedIntoCapture) return dragged ?? captured ?? this.#chooseFallback();
    // macOS shows the pill in the picture wherever it is.
    if (process.platform === "darwin") return undefined;
    if (!captured) return grant?.source.displayId === null ? undefined : this.#chooseFallback();
    return dragged && dragged !== captured ? dragged : displays.find((display) => display !== captured);
  }

  #chooseFallback(): Display {
    const display = chooseDisplay(this.#fallbackPillDisplayId);
    if (this.#session.hasAnyActiveCaptureRow) this.#fallbackPillDisplayId = display.id;
    return display;
  }

  /** Call whenever the user moves the window. */
  handleMove(floating: FloatingWindow): void {
    clearTimeout(this.#settleTimer);
    this.#settleTimer = setTimeout(() => {
      this.#settleTimer = undefined;
      if (floating.isAlive) this.#rememberPillPosition(floating);
    }, MOVE_DEBOUNCE_MS).unref();
  }

  #rememberPillPosition(floating: FloatingWindow): void {
    const bounds = floating.window.getBounds();
    const display = screen.getDisplayMatching(bounds);
    const { grant, isPillBurnedIntoCapture } = this.#session;
    if (!isPillBurnedIntoCapture || display.id !== grant?.source.displayId) {
      this.#draggedPillDisplayId = display.id;
      this.#positions.remember(display.id, bounds);
    }
    // Takes a pill that was dragged into the picture out again, and applies a size that has changed meanwhile.
    this.positionOverlayWindow(floating);
  }

  /** Call when the last capture has ended. The position on each display is kept. */
  forgetDisplays(): void {
    this.#fallbackPillDisplayId = undefined;
    this.#draggedPillDisplayId = undefined;
  }

  /** Call before the window goes away. */
  savePositions(): void {
    clearTimeout(this.#settleTimer);
    this.#settleTimer = undefined;
    this.#positions.flushPillPositions();
  }
}
