import fs from "node:fs";
import { join } from "node:path";
import { app } from "electron";
import { getErrorCode, isRecord } from "../../lang/values.shared.ts";
import {
  readBoundedJsonObjectFile,
  readBoundedJsonObjectFileSync,
} from "../../platform/files/configurationFile.ts";

type Settings = Readonly<Record<string, unknown>>;

/**
 * Name of both override files: the administrator's in `userData`, and an optional one packaged with the app.
 */
export const OVERRIDDEN_SETTINGS_FILE_NAME = "overridden-settings.json";

/** Settings that the administrator's file may override. The packaged file may override any setting. */
const OVERRIDABLE_SETTING_KEYS: ReadonlySet<string> = new Set([
  "doCheckForUpdatesOnStartup",
  "externalProtocols",
  "isCalendarReminderLinkOnly",
  "isComputerControlEnabled",
  "isDeveloperModeEnabled",
  "isEachUpdatesSettingConfigurable",
  "isExternalMeetingDetectionEnabled",
  "isExternalMeetingUnknownAppDetectionEnabled",
  "isFlashFrameEnabled",
  "isLaunchAtLoginEnabled",
  "isMenuBarEnabled",
  "isMinimizeOnCloseEnabled",
  "isReportEnabled",
  "isShowWindowOnUnreadChangedEnabled",
  "isSideBarEnabled",
  "isTransparentWindowEnabled",
  "isTrayIconEnabled",
  "isUpdatingEnabled",
  "updateChannel",
  "workspaceLifecycle",
]);

const packagedSettings = readPackagedSettings();

function readPackagedSettings(): Settings {
  const text = readPackagedFile(join(app.getAppPath(), OVERRIDDEN_SETTINGS_FILE_NAME));
  const settings: unknown = text === undefined ? {} : JSON.parse(text);
  // Fail hard: a build with packaged overrides must not run without them.
  if (!isRecord(settings)) throw new Error("Packaged settings override must be a JSON object");
  return Object.freeze(settings);
}

function readPackagedFile(path: string): string | undefined {
  try {
    return fs.readFileSync(path, "utf8");
  } catch (error) {
    if (getErrorCode(error) === "ENOENT") return undefined;
    throw error;
  }
}

export function getPackagedSettings(): Record<string, unknown> {
  return { ...packagedSettings };
}

/** Returns the administrator's overrides, or an empty object if the file is missing or invalid. */
export async function loadUserDataOverriddenSettings(): Promise<Settings> {
  try {
    return pickOverridable(await readBoundedJsonObjectFile(getAdministratorFilePath()));
  } catch {
    return {};
  }
}

let startupUserOverrides: Settings | undefined;

/**
 * Synchronous version of `loadUserDataOverriddenSettings`, cached on first call. Values are not validated.
 */
export function loadStartupUserOverrides(): Settings {
  startupUserOverrides ??= readUserOverridesSync();
  return startupUserOverrides;
}

export function forgetStartupUserOverrides(): void {
  startupUserOverrides = undefined;
}

function readUserOverridesSync(): Settings {
  try {
    return pickOverridable(readBoundedJsonObjectFileSync(getAdministratorFilePath()));
  } catch {
    return {};
  }
}

function getAdministratorFilePath(): string {
  return join(app.getPath("userData"), OVERRIDDEN_SETTINGS_FILE_NAME);
}

function pickOverridable(settings: Settings): Settings {
  return Object.fromEntries(Object.entries(settings).filter(([key]) => OVERRIDABLE_SETTING_KEYS.has(key)));
}
