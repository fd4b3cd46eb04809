import fs from "node:fs";
import path from "node:path";
import { app } from "electron";
import { getErrorCode } from "../../lang/values.shared.ts";
import { relaunchApp } from "../../lifecycle/relaunch.ts";
import { reopenMainLogFile } from "../../logging/logFile.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { removeDurably, writeAtomically } from "../../platform/files/durableFiles.ts";
import { OVERRIDDEN_SETTINGS_FILE_NAME } from "../../state/settings/overriddenSettings.ts";
import { forgetStartupSettings } from "../../state/settings/startupSettings.ts";

const logger = createLogger("app");

export const RESET_APP_DATA_SWITCH = "--reset-app-data";

const RESET_KEPT_ENTRIES = [
  // Chromium already has these open: the crash handler's folder and the single-instance lock.
  "Crashpad",
  "lockfile",
  "SingletonCookie",
  "SingletonLock",
  "SingletonSocket",
  // Belongs to the administrator.
  OVERRIDDEN_SETTINGS_FILE_NAME,
];

/**
 * Marker file that exists while a reset is in progress. If it is found at start-up, the reset was interrupted
 * and is run again.
 */
const RESET_PENDING_MARKER = "reset-app-data-pending";

/** Must run before anything opens the profile. Resolves to true if the process is exiting to relaunch. */
export async function resetAppDataAndRelaunch(): Promise<boolean> {
  const entries = listEntriesToRemove();
  if (entries) {
    writeMarker();
    if (removeEntries(entries).length === 0) removeMarker();
  }
  if (await relaunchApp()) return true;
  // This process keeps running and writes new data, which the next start must not wipe.
  removeMarker();
  logger.warn("Reset relaunch failed; continuing with a clean profile");
  return false;
}

/** Retries an incomplete reset only once, so that an undeletable entry cannot cause a wipe at every start. */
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

/** Returns the entries that could not be removed. */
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
  forgetStartupSettings();
  return remaining;
}

function writeMarker(): void {
  try {
    writeAtomically(inProfile(RESET_PENDING_MARKER), "");
  } catch (error) {
    logger.warn("Could not record the pending app-data reset", error);
  }
}

/** The removal must be durable: a marker that reappeared after a power cut would wipe all newer data. */
function removeMarker(): void {
  try {
    removeDurably(inProfile(RESET_PENDING_MARKER));
  } catch (error) {
    logger.warn("Could not clear the pending app-data reset marker", error);
  }
}
