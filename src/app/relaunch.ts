import { app } from "electron";
import { createLogger } from "../logging/logger.shared.ts";
import {
  claimTerminalAction,
  isQuitPreparationRegistered,
  prepareAppForQuit,
  releaseTerminalAction,
} from "./terminalAction.ts";

const logger = createLogger("main");

/** Ends this process and starts the next with the same arguments. False when another shutdown was faster. */
export async function relaunchApp(): Promise<boolean> {
  if (!claimTerminalAction("relaunch")) {
    logger.warn("Ignoring relaunch because another terminal action owns shutdown");
    return false;
  }
  try {
    if (isQuitPreparationRegistered()) await prepareAppForQuit();
    app.relaunch({ args: process.argv.slice(1) });
  } catch (error) {
    logger.error("Relaunch failed:", error);
    releaseTerminalAction("relaunch");
    return false;
  }
  app.exit(0);
  return true;
}
