/*
 * Combines the stored update settings with two optional update.json files and derives from them
 * what the updater may do. `loadConfiguration` reads the store and the files,
 * `mergeConfigurations` decides value by value without touching either, and `applyConfiguration`
 * writes the result to the store and returns the `UpdatePolicy`. The store thus supplies the
 * fallbacks and also receives the outcome, so a value taken from a file is the fallback of the
 * next load.
 */
import path from "node:path";
import { app } from "electron";
import { getErrorCode } from "../lang/values.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { readBoundedJsonObjectFile } from "../platform/files/configurationFile.ts";
import { setIsUpdateCheckAvailable } from "../state/live/updateStatus.shared.ts";
import {
  doCheckForUpdatesOnStartupAtom,
  isUpdatingEnabledAtom,
  setDoCheckForUpdatesOnStartup,
  setIsEachUpdatesSettingConfigurable,
  setSkippedUpdateVersion,
  setUpdateChannel,
  skippedUpdateVersionAtom,
  UPDATE_CHANNELS,
  updateChannelAtom,
} from "../state/settings/updateSettings.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import { isLinuxAppImageUpdateSupported } from "./updateBuildSettings.ts";

const logger = createLogger("updates");

const FILE_NAME = "update.json";

type UpdateChannel = (typeof UPDATE_CHANNELS)[number];
type UpdateFile = Readonly<Record<string, unknown>>;

export interface UpdateConfiguration {
  /** False for builds that a store or a package manager updates. */
  readonly isUpdatingAllowed: boolean;
  /**
   * False when the application's file says `forced: true`. The user can then still set the keys
   * which that file leaves out.
   */
  readonly isEachUpdatesSettingConfigurable: boolean;
  readonly isUpdatingEnabled: boolean;
  readonly doCheckForUpdatesOnStartup: boolean;
  /**
   * Null means that no version is skipped.
   */
  readonly skippedUpdateVersion: string | null;
  readonly updateChannel: UpdateChannel;
}

/** The updater's permissions. Fixed for the life of the process. */
export interface UpdatePolicy {
  readonly isDevelopmentUpdateCheckEnabled: boolean;
  /**
   * True if either a development check or an installation is possible, so a check does not imply
   * that its result can be installed.
   */
  readonly canCheckForUpdates: boolean;
  readonly canInstallUpdates: boolean;
  readonly isEachUpdatesSettingConfigurable: boolean;
  readonly doCheckForUpdatesOnStartup: boolean;
}

function isUpdateChannel(value: unknown): value is UpdateChannel {
  return UPDATE_CHANNELS.some((channel) => channel === value);
}

/** Never fails: a file that cannot be read counts as empty. */
export async function loadConfiguration(): Promise<UpdateConfiguration> {
  const appPath = app.getAppPath();
  // A packed application is a single archive file, so update.json lies next to it. An unpacked one
  // is a folder, and the file lies inside it.
  const installationFolder = path.extname(appPath) === ".asar" ? path.dirname(appPath) : appPath;
  const [applicationFile, userFile] = await Promise.all([
    readUpdateFile(path.join(installationFolder, FILE_NAME)),
    readUpdateFile(path.join(app.getPath("userData"), FILE_NAME)),
  ]);
  // The stored channel is tested like a value from a file, because a name outside
  // `UPDATE_CHANNELS` would otherwise pass through as the fallback.
  const channel = desktopStore.get(updateChannelAtom);
  const defaults: UpdateConfiguration = {
    isUpdatingAllowed: isUpdatingAllowed(),
    isEachUpdatesSettingConfigurable: true,
    isUpdatingEnabled: desktopStore.get(isUpdatingEnabledAtom),
    doCheckForUpdatesOnStartup: desktopStore.get(doCheckForUpdatesOnStartupAtom),
    skippedUpdateVersion: desktopStore.get(skippedUpdateVersionAtom),
    updateChannel: isUpdateChannel(channel) ? channel : "latest",
  };
  return mergeConfigurations(defaults, applicationFile, userFile);
}

function isUpdatingAllowed(): boolean {
  // Electron sets `windowsStore` and `mas` only in store builds. Elsewhere they are undefined,
  // which the negation turns into true.
  if (process.platform === "win32") return !process.windowsStore;
  if (process.platform === "darwin") return !process.mas;
  return isLinuxAppImageUpdateSupported();
}

async function readUpdateFile(filePath: string): Promise<UpdateFile> {
  try {
    return await readBoundedJsonObjectFile(filePath);
  } catch (error) {
    // Having no update.json is the normal case and is not logged.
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
  // `canUpdate` and `forced` are taken from the application's file alone, so the same keys in the
  // user's file have no effect.
  const { forced, canUpdate } = applicationFile;
  // Only a real boolean counts. `forced: 1` is ignored and leaves the default in place.
  const isConfigurable = isBoolean(forced) ? !forced : defaults.isEachUpdatesSettingConfigurable;

  // Tries the user's value, then the application's, then the fallback. With `forced: true, skip:
  // 5` and a user's "4.0.0", the key's presence rules out the user's value, 5 fails the check, and
  // the stored version remains.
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

/**
 * TypeScript infers a type predicate from this expression, and `choose` needs one for `isValid`. A
 * declared `boolean` return type would remove it.
 */
const isBoolean = (value: unknown) => typeof value === "boolean";
const isTextOrNull = (value: unknown) => value === null || typeof value === "string";

/** Writes the merged values back to the settings, where an administrator's lock may refuse them. */
export function applyConfiguration(configuration: UpdateConfiguration): UpdatePolicy {
  const { isEachUpdatesSettingConfigurable, doCheckForUpdatesOnStartup } = configuration;
  const isDevelopmentUpdateCheckEnabled = !app.isPackaged && process.env.ZORBEL_ENABLE_DEV_UPDATES === "1";
  const canInstallUpdates =
    app.isPackaged && configuration.isUpdatingAllowed && configuration.isUpdatingEnabled;
  // The policy takes its values from the configuration, not from the store, so a write that is
  // refused below does not alter it.
  const policy: UpdatePolicy = {
    isDevelopmentUpdateCheckEnabled,
    canCheckForUpdates: isDevelopmentUpdateCheckEnabled || canInstallUpdates,
    canInstallUpdates,
    isEachUpdatesSettingConfigurable,
    doCheckForUpdatesOnStartup,
  };
  setDoCheckForUpdatesOnStartup(doCheckForUpdatesOnStartup);
  setIsEachUpdatesSettingConfigurable(isEachUpdatesSettingConfigurable);
  setSkippedUpdateVersion(configuration.skippedUpdateVersion);
  setUpdateChannel(configuration.updateChannel);
  setIsUpdateCheckAvailable(policy.canCheckForUpdates);
  logger.info("config resolved", { ...configuration, ...policy });
  return policy;
}
