import { EventEmitter } from "node:events";
import type { AutoUpdater } from "electron";
import { emitSafely, emitVetoable, withMembers } from "../shellEvents.ts";
import { openWindows } from "../windows/desktop.ts";
import { quit } from "./appQuit.ts";
import { relaunch } from "./appRelaunch.ts";
import { onProcessExit } from "./processExit.ts";

type Outcome = "update-not-available" | "update-downloaded" | { readonly error: string };

let feedUrl = "";
let outcome: Outcome = "update-not-available";
let isStaged = false;

const members = {
  getFeedURL: () => feedUrl,
  setFeedURL({ url }: Parameters<AutoUpdater["setFeedURL"]>[0]) {
    feedUrl = url;
  },

  checkForUpdates() {
    if (feedUrl === "") throw new Error("Update URL is not set");
    emitSafely(autoUpdater, "checking-for-update");
    setImmediate(finishCheck);
  },

  /** As in Electron, closes all windows before 'before-quit' is emitted, and starts the application again. */
  quitAndInstall() {
    relaunch({ args: [] });
    emitSafely(autoUpdater, "before-quit-for-update");
    const windows = openWindows();
    if (windows.length === 0) quit();
    for (const window of windows) {
      window.handle.once("closed", () => openWindows().length === 0 && quit());
      window.close();
    }
  },
};

export const autoUpdater = withMembers(new EventEmitter(), members) satisfies AutoUpdater;

function finishCheck(): void {
  if (typeof outcome === "object") {
    emitSafely(autoUpdater, "error", new Error(outcome.error));
  } else if (outcome === "update-downloaded") {
    stage();
    emitSafely(autoUpdater, "update-available");
    emitVetoable(autoUpdater, outcome, "", "", new Date(0), feedUrl);
  } else {
    emitSafely(autoUpdater, outcome);
  }
}

/** Squirrel.Mac installs a staged update after any exit, even without `quitAndInstall`. */
function stage(): void {
  if (isStaged) return;
  isStaged = true;
  // The output is the only place where this can be seen after the exit.
  onProcessExit(() => console.log("Squirrel.Mac would now install the update"));
}

export const updateControls = {
  /** Sets the result of later `checkForUpdates()` calls. */
  setOutcome(value: Outcome) {
    outcome = value;
  },
};
