/*
 * Lets the updater hold an update client and subscribe to it before the module behind it has been
 * imported. The emitter exists from the start and is handed to the real client, so listeners
 * attached early receive its events after loading. A check or `preload` triggers the import and
 * both share one attempt, while downloading and installing need a client that is already there.
 */
import { EventEmitter } from "node:events";
import { createLogger } from "../logging/logger.shared.ts";
import { setUpdateOperationStatus } from "../state/live/updateStatus.shared.ts";
import { UPDATE_FEED_URL } from "./updateBuildSettings.ts";
import type { UpdateClient, UpdateClientEvents } from "./updateClient.ts";
import type { UpdatePolicy } from "./updateConfiguration.ts";

const logger = createLogger("updates");

/** The installation is damaged, so this process cannot update. */
export class UpdateClientLoadError extends Error {
  override readonly name = "UpdateClientLoadError";

  constructor(cause: unknown) {
    super("The update client could not be loaded", { cause });
  }
}

export interface LazyUpdateClient extends UpdateClient {
  /** Loads the client, or sets the status that disables updates. Never rejects. */
  preload(): Promise<void>;
}

/** Evaluating the client's bundle would delay every start, so it is loaded later, at the latest by a check. */
export function createLazyUpdateClient({ isDevelopmentUpdateCheckEnabled }: UpdatePolicy): LazyUpdateClient {
  const events = new EventEmitter<UpdateClientEvents>();
  // Keeps a rejected load too, so a failed import is not tried again and later checks reject with
  // the same `UpdateClientLoadError`.
  let loading: Promise<UpdateClient> | undefined;
  let client: UpdateClient | undefined;

  async function load(): Promise<UpdateClient> {
    try {
      const { createUpdateClient } = await import("./updateClient.ts");
      client = createUpdateClient({
        feedUrl: UPDATE_FEED_URL,
        isDevelopmentUpdateCheckEnabled,
        events,
        logger,
      });
      return client;
    } catch (error) {
      logger.error("updater initialization failed", error);
      throw new UpdateClientLoadError(error);
    }
  }

  function getClient(): Promise<UpdateClient> {
    loading ??= load();
    return loading;
  }

  // Throws at once instead of starting a load, because a download or an installation acts on what
  // an earlier check found. A successful `preload` also satisfies it.
  function getLoaded(): UpdateClient {
    if (!client) throw new Error("No update check has run yet");
    return client;
  }

  return {
    events,
    async preload() {
      await getClient().catch(() => setUpdateOperationStatus("unavailable"));
    },
    checkForUpdates: async () => (await getClient()).checkForUpdates(),
    downloadUpdate: (signal) => getLoaded().downloadUpdate(signal),
    quitAndInstall: (options) => getLoaded().quitAndInstall(options),
  };
}
