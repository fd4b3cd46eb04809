/*
 * Reads and saves the pill's position per display id. `remember()` collects changes in memory and
 * restarts a short timer, and `flushPillPositions()` writes them to the settings; until then
 * `get()` answers from memory, so a fresh drag counts at once.
 */
import { type Point, screen } from "electron";
import { createLogger } from "../../logging/logger.shared.ts";
import {
  capturePillPositionsAtom,
  MAX_CAPTURE_PILL_POSITIONS,
  setCapturePillPositions,
} from "../../state/settings/captureSettings.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";

const logger = createLogger("screen-sharing/overlay");

const CAPTURE_PILL_POSITION_PERSIST_DELAY = 400;

/** Where the user has left the pill on each display. Saved shortly after the last drag. */
export class PillPositions {
  #pendingPillPositions: Readonly<Record<string, Point>> | undefined;
  #pillPositionPersistTimer: NodeJS.Timeout | undefined;

  get(displayId: number): Point | undefined {
    return this.#read()[displayId];
  }

  #read(): Readonly<Record<string, Point>> {
    return this.#pendingPillPositions ?? desktopStore.get(capturePillPositionsAtom);
  }

  remember(displayId: number, position: Point): void {
    const known = this.#read();
    const { x, y } = known[displayId] ?? {};
    // An unmoved pill causes no write.
    if (x === position.x && y === position.y) return;
    const connected = new Set(screen.getAllDisplays().map(({ id }) => String(id)));
    // Puts connected displays first, so that the cap drops disconnected ones before them. One
    // place is kept free for this display: with a cap of 3, two others stay.
    const others = Object.entries(known)
      .filter(([id]) => id !== String(displayId))
      .sort(([left], [right]) => Number(connected.has(right)) - Number(connected.has(left)))
      .slice(0, MAX_CAPTURE_PILL_POSITIONS - 1);
    this.#pendingPillPositions = {
      ...Object.fromEntries(others),
      [displayId]: { x: position.x, y: position.y },
    };
    clearTimeout(this.#pillPositionPersistTimer);
    this.#pillPositionPersistTimer = setTimeout(
      () => this.flushPillPositions(),
      CAPTURE_PILL_POSITION_PERSIST_DELAY,
    ).unref();
  }

  flushPillPositions(): void {
    clearTimeout(this.#pillPositionPersistTimer);
    const positions = this.#pendingPillPositions;
    // Cleared before the write, so a failed write is logged and not repeated, and `get()` falls
    // back to the stored positions.
    this.#pendingPillPositions = undefined;
    if (!positions) return;
    try {
      setCapturePillPositions(positions);
    } catch (error) {
      logger.warn("Failed to persist the capture pill position", error);
    }
  }
}
