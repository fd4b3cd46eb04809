import fs from "node:fs";
import path from "node:path";
import { app } from "electron";
import { getErrorCode } from "../lang/values.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { readBoundedJsonObjectFile } from "../platform/files/configurationFile.ts";
import { findManagedFile } from "../platform/managedFiles/managedFile.ts";
import { setIsUpdateCheckAvailable } from "../state/live/updateStatus.shared.ts";
import {
  automaticUpdateChecksOverrideAtom,
  doCheckForUpdatesOnStartupAtom,
  isUpdatingEnabledAtom,
  setAutomaticUpdateChecksOverride,
  setDoCheckForUpdatesOnStartup,
  setIsEachUpdatesSettingConfigurable,
  setSkippedUpdateVersion,
  setUpdateChannel,
  skippedUpdateVersionAtom,
  UPDATE_CHANNELS,
  updateChannelAtom,
} from "../state/settings/updateSettings.shared.ts";
import { isAtomPolicyLocked } from "../store/atomSync.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import { isLinuxAppImageUpdateSupported } from "./updateBuildSettings.ts";

const logger = createLogger("updates");

const FILE_NAME = "update.json";

type UpdateChannel = (typeof UPDATE_CHANNELS)[number];
type UpdateFile = Readonly<Record<string, unknown>>;

export interface UpdateConfiguration {
  /** False for builds that a store or a package manager updates. */
  readonly isUpdatingAllowed: boolean;
  readonly isEachUpdatesSettingConfigurable: boolean;
  readonly isUpdatingEnabled: boolean;
  /** Undefined if no update.json decides on it. */
  readonly doCheckForUpdatesOnStartup: boolean | undefined;
  readonly skippedUpdateVersion: string | null;
  readonly updateChannel: UpdateChannel;
}

/** The updater's permissions. Fixed for the life of the process. */
export interface UpdatePolicy {
  readonly isDevelopmentUpdateCheckEnabled: boolean;
  readonly canCheckForUpdates: boolean;
  readonly canInstallUpdates: boolean;
  readonly isEachUpdatesSettingConfigurable: boolean;
  readonly doCheckForUpdatesOnStartup: boolean;
}

function isUpdateChannel(value: unknown): value is UpdateChannel {
  return UPDATE_CHANNELS.some((channel) => channel === value);
}

/**
 * Never fails: a file that cannot be read counts as empty. The managed file wins over the one beside the
 * application, which every installation and update deletes on macOS and Windows.
 */
export async function loadConfiguration(): Promise<UpdateConfiguration> {
  const appPath = app.getAppPath();
  const installationFolder = path.extname(appPath) === ".asar" ? path.dirname(appPath) : appPath;
  const [managedFile, applicationFile, userFile] = await Promise.all([
    findManagedFile(FILE_NAME).then(readUpdateFile),
    readUpdateFile(path.join(installationFolder, FILE_NAME)),
    readUpdateFile(path.join(app.getPath("userData"), FILE_NAME)),
  ]);
  const channel = desktopStore.get(updateChannelAtom);
  const defaults: UpdateConfiguration = {
    isUpdatingAllowed: isUpdatingAllowed(),
    isEachUpdatesSettingConfigurable: true,
    isUpdatingEnabled: desktopStore.get(isUpdatingEnabledAtom),
    doCheckForUpdatesOnStartup: undefined,
    skippedUpdateVersion: desktopStore.get(skippedUpdateVersionAtom),
    updateChannel: isUpdateChannel(channel) ? channel : "latest",
  };
  return mergeConfigurations(defaults, { ...applicationFile, ...managedFile }, userFile);
}

function isUpdatingAllowed(): boolean {
  if (process.platform === "win32") return !process.windowsStore;
  if (process.platform === "darwin") return !process.mas && !isOnReadOnlyVolume();
  return isLinuxAppImageUpdateSupported();
}

/** True for an app that runs from its disk image, where Squirrel.Mac refuses to install updates. */
function isOnReadOnlyVolume(): boolean {
  try {
    fs.accessSync(path.dirname(process.execPath), fs.constants.W_OK);
    return false;
  } catch (error) {
    return getErrorCode(error) === "EROFS";
  }
}

async function readUpdateFile(filePath: string | undefined): Promise<UpdateFile> {
  if (!filePath) return {};
  try {
    return await readBoundedJsonObjectFile(filePath);
  } catch (error) {
    if (getErrorCode(error) !== "ENOENT") {
      logger.warn("Ignoring an update.json that could not be read", filePath, error);
    }
    return {};
  }
}

/** Each key in a `forced` application file hides the user's value, even if its own value is invalid. */
export function mergeConfigurations(
  defaults: UpdateConfiguration,
  applicationFile: UpdateFile,
  userFile: UpdateFile,
): UpdateConfiguration {
  const { forced, canUpdate } = applicationFile;
  const isConfigurable = isBoolean(forced) ? !forced : defaults.isEachUpdatesSettingConfigurable;

  function choose<Value>(key: string, isValid: (value: unknown) => value is Value, fallback: Value): Value {
    const [own, users] = [applicationFile[key], userFile[key]];
    if (isValid(users) && (isConfigurable || !Object.hasOwn(applicationFile, key))) return users;
    return isValid(own) ? own : fallback;
  }

  return {
    isUpdatingAllowed: defaults.isUpdatingAllowed,
    isEachUpdatesSettingConfigurable: isConfigurable,
    isUpdatingEnabled: isBoolean(canUpdate) ? canUpdate : defaults.isUpdatingEnabled,
    doCheckForUpdatesOnStartup: choose("autoUpdate", isBoolean, defaults.doCheckForUpdatesOnStartup),
    skippedUpdateVersion: choose("skip", isTextOrNull, defaults.skippedUpdateVersion),
    updateChannel: choose("channel", isUpdateChannel, defaults.updateChannel),
  };
}

const isBoolean = (value: unknown) => typeof value === "boolean";
const isTextOrNull = (value: unknown) => value === null || typeof value === "string";

/** Writes the merged values back to the settings, where an administrator's lock may refuse them. */
export function applyConfiguration(configuration: UpdateConfiguration): UpdatePolicy {
  const { isEachUpdatesSettingConfigurable } = configuration;
  const isDevelopmentUpdateCheckEnabled = !app.isPackaged && process.env.ZORBEL_ENABLE_DEV_UPDATES === "1";
  const canInstallUpdates =
    app.isPackaged && configuration.isUpdatingAllowed && configuration.isUpdatingEnabled;
  const policy: UpdatePolicy = {
    isDevelopmentUpdateCheckEnabled,
    canCheckForUpdates: isDevelopmentUpdateCheckEnabled || canInstallUpdates,
    canInstallUpdates,
    isEachUpdatesSettingConfigurable,
    doCheckForUpdatesOnStartup: applyAutomaticChecks(configuration),
  };
  setIsEachUpdatesSettingConfigurable(isEachUpdatesSettingConfigurable);
  setSkippedUpdateVersion(configuration.skippedUpdateVersion);
  setUpdateChannel(configuration.updateChannel);
  setIsUpdateCheckAvailable(policy.canCheckForUpdates);
  logger.info("config resolved", { ...configuration, ...policy });
  return policy;
}

/**
 * Returns whether to check automatically. An update.json that is not forced decides only until the user changes the
 * setting, and the user's own value returns when the file no longer decides.
 */
function applyAutomaticChecks(configuration: UpdateConfiguration): boolean {
  const { isEachUpdatesSettingConfigurable, doCheckForUpdatesOnStartup: wanted } = configuration;
  const current = desktopStore.get(doCheckForUpdatesOnStartupAtom);
  // A locked value is not the user's, and must not be remembered as theirs.
  if (isAtomPolicyLocked("doCheckForUpdatesOnStartup")) return wanted ?? current;
  const last = desktopStore.get(automaticUpdateChecksOverrideAtom);
  const replaced = current === last?.applied ? last.own : null;
  if (isEachUpdatesSettingConfigurable && wanted === last?.applied) {
    // The file says the same as at the last start, so the user's changes since then count.
    if (last) setAutomaticUpdateChecksOverride({ ...last, own: replaced });
    return current;
  }
  const own = replaced ?? current;
  const value = wanted ?? own;
  setDoCheckForUpdatesOnStartup(value);
  setAutomaticUpdateChecksOverride(wanted === undefined ? null : { applied: wanted, own });
  return value;
}
