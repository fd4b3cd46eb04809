// Built as a bundle of its own, which is read once the window is shown. It must not import a module that has
// state, because it would get a second copy.
import {
  AppImageUpdater,
  type AppUpdater,
  CancellationToken,
  MacUpdater,
  NsisUpdater,
} from "electron-updater";
import { MS_PER_MINUTE, withPromiseTimeout } from "../lang/time.shared.ts";
import type { Logger } from "../logging/logger.shared.ts";

/** The library's own time-out waits for a 'socket' event, which Electron's `net.request` never emits. */
const UPDATE_CHECK_TIMEOUT_MS = 2 * MS_PER_MINUTE;

const FORWARDED_EVENTS: readonly (keyof UpdateClientEvents)[] = [
  "checking-for-update",
  "update-available",
  "update-not-available",
  "download-progress",
  "update-downloaded",
  "error",
];

export interface UpdateClientEvents {
  "checking-for-update": [];
  "update-available": [{ readonly version: unknown }];
  "update-not-available": [];
  "download-progress": [{ readonly percent: number }];
  "update-downloaded": [{ readonly version: string }];
  error: [Error];
}

export interface UpdateClient {
  readonly events: Pick<NodeJS.EventEmitter<UpdateClientEvents>, "on">;
  /** Emits the result as an event before it resolves. */
  checkForUpdates(): Promise<unknown>;
  /** Downloads the update that the last check found. Resolves to the paths of its files. */
  downloadUpdate(signal: AbortSignal): Promise<string[]>;
  quitAndInstall(options: { readonly isSilent: boolean; readonly runAfterInstall: boolean }): void;
}

interface UpdateClientOptions {
  readonly feedUrl: string;
  readonly isDevelopmentUpdateCheckEnabled: boolean;
  /** Receives the events of the library. */
  readonly events: NodeJS.EventEmitter<UpdateClientEvents>;
  readonly logger: Logger;
}

/** The library's `autoUpdater` is not used, because on Linux it may choose a package manager's installer. */
function createPlatformUpdater(): AppUpdater {
  if (process.platform === "win32") return new NsisUpdater();
  return process.platform === "darwin" ? new MacUpdater() : new AppImageUpdater();
}

function configure(updater: AppUpdater, options: UpdateClientOptions): void {
  const { feedUrl, isDevelopmentUpdateCheckEnabled, logger } = options;
  const logAs = (level: string) => (message: unknown) => logger.info(`[${level}]`, message);
  updater.logger = { debug: logAs("debug"), info: logAs("info"), warn: logAs("warn"), error: logAs("error") };
  updater.setFeedURL({ provider: "generic", url: feedUrl });
  updater.autoDownload = false;
  updater.autoInstallOnAppQuit = false;
  updater.disableWebInstaller = true;
  updater.forceDevUpdateConfig = isDevelopmentUpdateCheckEnabled;
  // Setting `channel` turns `allowDowngrade` on, so it must come first.
  updater.channel = "latest";
  updater.allowPrerelease = false;
  updater.allowDowngrade = false;
  const { channel, allowPrerelease, allowDowngrade } = updater;
  logger.info("channel pinned", { channel, allowPrerelease, allowDowngrade });
}

export function createUpdateClient(options: UpdateClientOptions): UpdateClient {
  const updater = createPlatformUpdater();
  configure(updater, options);
  const { events } = options;
  for (const name of FORWARDED_EVENTS)
    updater.on(name, (...values: UpdateClientEvents[typeof name]) => events.emit(name, ...values));
  let lastDownload: Promise<unknown> = Promise.resolve();
  let isDownloading = false;

  /** The only way to end a request of the library. Nothing else uses its session. */
  const closeConnections = () => updater.netSession.closeAllConnections();

  async function checkForUpdates(): Promise<unknown> {
    try {
      const check = updater.checkForUpdates();
      return await withPromiseTimeout(check, UPDATE_CHECK_TIMEOUT_MS, "The update server did not answer");
    } catch (error) {
      // While the request is open, the library lets every later check wait for it.
      if (!isDownloading) await closeConnections();
      throw error;
    }
  }

  async function download(signal: AbortSignal): Promise<string[]> {
    signal.throwIfAborted();
    const token = new CancellationToken();
    const cancel = () => {
      token.cancel();
      // A differential download ignores the token. If it has stalled, it would block every later download.
      void closeConnections();
    };
    signal.addEventListener("abort", cancel);
    isDownloading = true;
    try {
      return await updater.downloadUpdate(token);
    } catch (error) {
      // The library leaves the request of a failed download open.
      await closeConnections();
      throw error;
    } finally {
      isDownloading = false;
      signal.removeEventListener("abort", cancel);
    }
  }

  return {
    events,
    checkForUpdates,
    downloadUpdate(signal) {
      // While a cancelled download is being cleaned up, the library would answer with that download's error.
      const result = lastDownload.then(() => download(signal));
      lastDownload = result.catch(() => {});
      return result;
    },
    quitAndInstall({ isSilent, runAfterInstall }) {
      updater.quitAndInstall(isSilent, runAfterInstall);
    },
  };
}
