import type { BrowserWindow } from "electron";
import { isRootWindowInTerminalDrain } from "../lifecycle/closeGate.ts";
import { createLogger } from "../logging/logger.shared.ts";

const logger = createLogger("rootWindow");

/**
 * For what follows the store into the window. It rests once the application is ending, and its failure stays with
 * it: the change that it was told of must reach everybody else.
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
