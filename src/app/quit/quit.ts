import { app, type BrowserWindow } from "electron";
import { exitApp } from "../../lifecycle/exitApp.ts";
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
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { confirmMeetingDisruption } from "../../workspaceContents/disruptionGuard.ts";
import { bootstrapState } from "../startup/bootstrap.ts";
import { isSystemSessionEnding } from "./quitBudget.ts";
import { performQuitPreparation } from "./quitSteps.ts";
import { installSystemSessionHandlers } from "./systemSessionEnd.ts";

const logger = createLogger("main");

/** True while a quit request is being confirmed or carried out. */
let isContinuingQuit = false;

/**
 * Intercepts quit requests so that in-flight work finishes and pending state is saved before the window may
 * close. This preparation runs once, however many requests arrive.
 */
export function installShutdownOwnership(rootWindow: BrowserWindow): void {
  registerQuitPreparation(performQuitPreparation);
  app.on("before-quit", handleBeforeQuit);
  installSystemSessionHandlers(rootWindow);
}

function handleBeforeQuit(event: Electron.Event): void {
  if (isQuitPreparationComplete()) return;
  event.preventDefault();
  // An OS shutdown, a relaunch or an update install exits the process itself.
  if (isSystemSessionEnding() || (isTerminalActionActive() && !isTerminalActionOwnedBy("quit"))) return;
  if (isContinuingQuit) return;
  isContinuingQuit = true;
  const { didHandOff } = bootstrapState;
  (didHandOff ? quitWhenConfirmed() : quitDuringStartup()).catch((error) => {
    logger.error(`[Main ${didHandOff ? "before-quit" : "bootstrap quit"}] Quit preparation failed:`, error);
    app.removeListener("before-quit", handleBeforeQuit);
    exitApp(1);
  });
}

/** Skips the confirmation: the user cannot be in a call yet. */
function quitDuringStartup(): Promise<void> {
  claimTerminalAction("quit");
  return prepareAndQuit();
}

async function quitWhenConfirmed(): Promise<void> {
  const parentWindow = getLiveRootWindow();
  // After a fatal error the quit is already claimed, and a confirmation would show the window again.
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
  // A deep link received during the preparation may have turned the quit into a relaunch.
  if (isTerminalActionOwnedBy("quit")) finishQuit();
}
