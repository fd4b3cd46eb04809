import type { BrowserWindow } from "electron";
import { isRootWindowInTerminalDrain } from "../lifecycle/closeGate.ts";
import { createLogger } from "../logging/logger.shared.ts";

const logger = createLogger("rootWindow");

/**
 * Wraps a store subscriber that updates the window. Does nothing during shutdown, and logs errors instead of
 * throwing so that other subscribers still run.
 */
export function guardWindowUpdate<Args extends unknown[]>(
  window: BrowserWindow,
  update: (...args: Args) => void,
): (...args: Args) => void {
  return (...args) => {
    if (window.isDestroyed() || isRootWindowInTerminalDrain()) return;
    try {
      update(...args);
    } catch (error) {
      logger.debug("Could not update the root window", error);
    }
  };
}
