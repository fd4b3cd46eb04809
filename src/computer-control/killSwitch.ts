import { globalShortcut } from "electron";
import { createLogger } from "../logging/logger.shared.ts";

const logger = createLogger("computer-control/kill-switch");

const KILL_SWITCH_ACCELERATOR = "Control+Alt+Escape";

/** The global shortcut that stops the agent. It is held only while the agent is in control. */
export function createKillSwitch(stop: () => void) {
  let isRegistered = false;
  const activate = () => {
    logger.warn("Kill switch activated — stopping Zorbel AI");
    stop();
  };
  return {
    /** Returns false if the OS refuses, for example because another application holds the shortcut. */
    setUpComputerControlKillSwitch(): boolean {
      try {
        isRegistered ||= globalShortcut.register(KILL_SWITCH_ACCELERATOR, activate);
        if (!isRegistered) {
          logger.warn(
            `Kill-switch hotkey ${KILL_SWITCH_ACCELERATOR} is unavailable; refusing to arm computer control`,
          );
        }
      } catch (error) {
        logger.warn("Failed to register kill-switch hotkey", error);
      }
      return isRegistered;
    },
    tearDownComputerControlKillSwitch(): void {
      if (!isRegistered) return;
      isRegistered = false;
      try {
        globalShortcut.unregister(KILL_SWITCH_ACCELERATOR);
      } catch {
        // A shortcut that stays registered only stops an agent that is already stopped.
      }
    },
  };
}
