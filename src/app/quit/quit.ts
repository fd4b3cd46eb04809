import { app, type BrowserWindow } from "electron";
import { deferRootWindowTeardownUntilQuitFlush } from "../../lifecycle/closeGate.ts";
import { finishQuit } from "../../lifecycle/finishQuit.ts";
import {
  claimTerminalAction,
  isQuitPreparationComplete,
  isTerminalActionActive,
  isTerminalActionOwnedBy,
  prepareAppForQuit,
  registerQuitPreparation,
  tryInstallUpdateOnConfirmedQuit,
} from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { confirmMeetingDisruption } from "../../workspaceContents/disruptionGuard.ts";
import { bootstrapState } from "../startup/bootstrap.ts";
import { isSystemSessionEnding } from "./quitBudget.ts";
import { performQuitPreparation } from "./quitSteps.ts";
import { installSystemSessionHandlers } from "./systemSessionEnd.ts";

const logger = createLogger("main");

/** A request is being confirmed or carried out. */
let isContinuingQuit = false;

/**
 * From here on a quit request first lets what is in flight finish and saves what is pending, once, however
 * many ask for it; only then may the window close.
 */
export function installShutdownOwnership(rootWindow: BrowserWindow): void {
  deferRootWindowTeardownUntilQuitFlush();
  registerQuitPreparation(performQuitPreparation);
  app.on("before-quit", handleBeforeQuit);
  installSystemSessionHandlers(rootWindow);
}

function handleBeforeQuit(event: Electron.Event): void {
  if (isQuitPreparationComplete()) return;
  event.preventDefault();
  // These end the process by themselves.
  if (isSystemSessionEnding() || (isTerminalActionActive() && !isTerminalActionOwnedBy("quit"))) return;
  if (isContinuingQuit) return;
  isContinuingQuit = true;
  const { didHandOff } = bootstrapState;
  (didHandOff ? quitWhenConfirmed() : quitDuringStartup()).catch((error) => {
    logger.error(`[Main ${didHandOff ? "before-quit" : "bootstrap quit"}] Quit preparation failed:`, error);
    app.removeListener("before-quit", handleBeforeQuit);
    app.exit(1);
  });
}

/** Nobody has anything to lose yet. */
function quitDuringStartup(): Promise<void> {
  claimTerminalAction("quit");
  return prepareAndQuit();
}

async function quitWhenConfirmed(): Promise<void> {
  const parentWindow = bootstrapState.bootstrapRootWindow;
  // After a fatal error the end is decided already, and the question would bring the window back.
  const isConfirmed = isTerminalActionActive() || (await confirmMeetingDisruption("quit", { parentWindow }));
  if (
    !isConfirmed ||
    isSystemSessionEnding() ||
    !claimTerminalAction("quit") ||
    tryInstallUpdateOnConfirmedQuit()
  ) {
    isContinuingQuit = false;
    return;
  }
  await prepareAndQuit();
}

async function prepareAndQuit(): Promise<void> {
  await prepareAppForQuit();
  // A link that came meanwhile has turned the quit into a relaunch.
  if (isTerminalActionOwnedBy("quit")) finishQuit();
}
