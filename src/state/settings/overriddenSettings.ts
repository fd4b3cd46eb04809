import fs from "node:fs";
import { join } from "node:path";
import { app } from "electron";
import { getErrorCode, isRecord } from "../../lang/values.shared.ts";
import {
  readBoundedJsonObjectFile,
  readBoundedJsonObjectFileSync,
} from "../../platform/files/configurationFile.ts";

type Settings = Readonly<Record<string, unknown>>;

/** The file of an administrator, in the user's data, and one of the same name that a build may carry. */
const FILE_NAME = "overridden-settings.json";

/** What the administrator's file may fix; a build may fix every setting. */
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
  const text = readPackagedFile(join(app.getAppPath(), FILE_NAME));
  const settings: unknown = text === undefined ? {} : JSON.parse(text);
  // A build that was meant to fix settings must not run without them.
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

/** The administrator's settings; none when the file is missing or unusable. */
export async function loadUserDataOverriddenSettings(): Promise<Settings> {
  try {
    return pickOverridable(await readBoundedJsonObjectFile(getAdministratorFilePath()));
  } catch {
    return {};
  }
}

let startupUserOverrides: Settings | undefined;

/** The same, as they were when first asked for, without their values being checked yet. */
export function loadStartupUserOverrides(): Settings {
  startupUserOverrides ??= readUserOverridesSync();
  return startupUserOverrides;
}

function readUserOverridesSync(): Settings {
  try {
    return pickOverridable(readBoundedJsonObjectFileSync(getAdministratorFilePath()));
  } catch {
    return {};
  }
}

function getAdministratorFilePath(): string {
  return join(app.getPath("userData"), FILE_NAME);
}

function pickOverridable(settings: Settings): Settings {
  return Object.fromEntries(Object.entries(settings).filter(([key]) => OVERRIDABLE_SETTING_KEYS.has(key)));
}
