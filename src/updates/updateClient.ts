// Built as a bundle of its own, which is read only if this build can check for updates. It must not import a
// module that has state, because it would get a second copy.
import {
  AppImageUpdater,
  type AppUpdater,
  CancellationToken,
  MacUpdater,
  NsisUpdater,
} from "electron-updater";
import type { Logger } from "../logging/logger.shared.ts";

interface UpdateClientEvents {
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
  let lastDownload: Promise<unknown> = Promise.resolve();

  async function download(signal: AbortSignal): Promise<string[]> {
    signal.throwIfAborted();
    const token = new CancellationToken();
    const cancel = () => token.cancel();
    signal.addEventListener("abort", cancel);
    try {
      return await updater.downloadUpdate(token);
    } catch (error) {
      // The library leaves the request of a cancelled or failed download open. Nothing else uses its session.
      await updater.netSession.closeAllConnections();
      throw error;
    } finally {
      signal.removeEventListener("abort", cancel);
    }
  }

  return {
    events: updater as UpdateClient["events"],
    checkForUpdates: () => updater.checkForUpdates(),
    downloadUpdate(signal) {
      // While a cancelled download is being cleaned up, the library would answer with that download's error.
      const result = lastDownload.then(() => download(signal));
      lastDownload = result.catch(() => {});
      return result;
    },
    quitAndInstall({ isSilent, runAfterInstall }) {
      updater.autoRunAppAfterInstall = runAfterInstall;
      updater.quitAndInstall(isSilent, runAfterInstall);
    },
  };
}
