import fs from "node:fs";
import path from "node:path";
import { app } from "electron";
import { getErrorCode } from "../../lang/values.shared.ts";
import { relaunchAppWithPolicy } from "../../lifecycle/relaunch.ts";
import { reopenMainLogFile } from "../../logging/logFile.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { removeDurably, writeAtomically } from "../../platform/files/durableFiles.ts";

const logger = createLogger("app");

export const RESET_APP_DATA_SWITCH = "--reset-app-data";

/** The engine has these open already: its crash handler's folder and the single-instance lock. */
const RESET_KEPT_ENTRIES = ["Crashpad", "lockfile", "SingletonCookie", "SingletonLock", "SingletonSocket"];

/** It is there while the profile may be half emptied, which no start must take for a profile. */
const RESET_PENDING_MARKER = "reset-app-data-pending";

/** Before anything holds the profile open. True when the process is ending for the relaunch. */
export async function resetAppDataAndRelaunch(): Promise<boolean> {
  const entries = listEntriesToRemove();
  if (entries) {
    writeMarker();
    if (removeEntries(entries).length === 0) removeMarker();
  }
  if (await relaunchAppWithPolicy(true)) return true;
  // This process is about to fill the profile, and the next one must not take that away.
  removeMarker();
  logger.warn("Reset relaunch failed; continuing with a clean profile");
  return false;
}

/** The one further attempt: an entry that can never be removed must not cost the profile at every start. */
export function finishInterruptedAppDataReset(): void {
  if (!fs.existsSync(inProfile(RESET_PENDING_MARKER))) return;
  logger.warn("Finishing an interrupted app-data reset");
  const entries = listEntriesToRemove();
  const remaining = entries && removeEntries(entries);
  if (remaining?.length !== 0) {
    logger.error("App-data reset left profile entries behind; continuing with them", { entries: remaining });
  }
  removeMarker();
}

function inProfile(entry: string): string {
  return path.join(app.getPath("userData"), entry);
}

function listEntriesToRemove(): string[] | undefined {
  try {
    return fs
      .readdirSync(app.getPath("userData"))
      .filter((entry) => entry !== RESET_PENDING_MARKER && !RESET_KEPT_ENTRIES.includes(entry));
  } catch (error) {
    if (getErrorCode(error) !== "ENOENT") logger.error("Could not read the profile to reset it", error);
    return undefined;
  }
}

/** Returns those that stayed. */
function removeEntries(entries: readonly string[]): string[] {
  const remaining: string[] = [];
  for (const entry of entries) {
    try {
      fs.rmSync(inProfile(entry), { recursive: true, force: true, maxRetries: 3, retryDelay: 100 });
    } catch (error) {
      logger.warn("Could not remove a profile entry during app-data reset", { entry }, error);
      remaining.push(entry);
    }
  }
  reopenMainLogFile();
  return remaining;
}

function writeMarker(): void {
  try {
    writeAtomically(inProfile(RESET_PENDING_MARKER), "");
  } catch (error) {
    logger.warn("Could not record the pending app-data reset", error);
  }
}

/** Durably: a marker that a power cut brought back would cost all that was saved since. */
function removeMarker(): void {
  try {
    removeDurably(inProfile(RESET_PENDING_MARKER));
  } catch (error) {
    logger.warn("Could not clear the pending app-data reset marker", error);
  }
}
