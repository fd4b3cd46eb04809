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
  #fallbackDisplayId: number | undefined;
  /** The display that the user has dragged the pill to during this capture. */
  #draggedDisplayId: number | undefined;
  /** Set while the user is moving the window. */
  #settleTimer: NodeJS.Timeout | undefined;

  constructor(session: CaptureSession) {
    this.#session = session;
  }

  getPillSize(): Size {
    const { isCollapsed, clips, grant } = this.#session;
    if (isCollapsed) return CAPTURE_PILL_COLLAPSED_SIZE;
    const isClip = clips.saving !== null || grant?.purpose === "clip";
    return { width: isClip ? CAPTURE_PILL_CLIP_WIDTH : CAPTURE_PILL_WIDTH, height: CAPTURE_PILL_HEIGHT };
  }

  /** Returns false if the pill would be captured on every display, so that it must be hidden. */
  place(floating: FloatingWindow): boolean {
    const display = this.#chooseDisplay();
    if (!display) return false;
    // Do not pull the window away from a user who is dragging it.
    if (this.#settleTimer) return true;
    floating.placeAt(computePillBounds(display, this.getPillSize(), this.#positions.get(display.id)));
    return true;
  }

  #chooseDisplay(): Display | undefined {
    const { grant, isPillBurnedIntoCapture } = this.#session;
    const displays = screen.getAllDisplays();
    const find = (displayId: number | null | undefined) => displays.find(({ id }) => id === displayId);
    const captured = find(grant?.source.displayId);
    const dragged = find(this.#draggedDisplayId);
    if (!isPillBurnedIntoCapture) return dragged ?? captured ?? this.#chooseFallback();
    // macOS shows the pill in the picture wherever it is.
    if (process.platform === "darwin") return undefined;
    if (!captured) return grant?.source.displayId === null ? undefined : this.#chooseFallback();
    return dragged && dragged !== captured ? dragged : displays.find((display) => display !== captured);
  }

  #chooseFallback(): Display {
    const display = chooseDisplay(this.#fallbackDisplayId);
    if (this.#session.isPillWanted) this.#fallbackDisplayId = display.id;
    return display;
  }

  /** Call whenever the user moves the window. */
  handleMove(floating: FloatingWindow): void {
    clearTimeout(this.#settleTimer);
    this.#settleTimer = setTimeout(() => {
      this.#settleTimer = undefined;
      if (floating.isAlive) this.#rememberPosition(floating);
    }, MOVE_DEBOUNCE_MS).unref();
  }

  #rememberPosition(floating: FloatingWindow): void {
    const bounds = floating.window.getBounds();
    const display = screen.getDisplayMatching(bounds);
    const { grant, isPillBurnedIntoCapture } = this.#session;
    if (!isPillBurnedIntoCapture || display.id !== grant?.source.displayId) {
      this.#draggedDisplayId = display.id;
      this.#positions.remember(display.id, bounds);
    }
    // Takes a pill that was dragged into the picture out again, and applies a size that has changed meanwhile.
    this.place(floating);
  }

  /** Call when the last capture has ended. The position on each display is kept. */
  forgetDisplays(): void {
    this.#fallbackDisplayId = undefined;
    this.#draggedDisplayId = undefined;
  }

  /** Call before the window goes away. */
  savePositions(): void {
    clearTimeout(this.#settleTimer);
    this.#settleTimer = undefined;
    this.#positions.flush();
  }
}
