import { app } from "electron";
import { isTerminalActionActive } from "../lifecycle/terminalAction.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { setUpdateOperationStatus } from "../state/live/updateStatus.shared.ts";
import { UPDATE_FEED_URL } from "./updateBuildSettings.ts";
import type { UpdateClient } from "./updateClient.ts";
import { applyConfiguration, loadConfiguration, type UpdatePolicy } from "./updateConfiguration.ts";
import { dispatchUpdateError } from "./updateDialogs.ts";
import { clearPersistedReminderState } from "./updateReminder.ts";

const logger = createLogger("updates");

/** Called once, after the saved settings have been loaded. */
export async function setupUpdates(): Promise<void> {
  logger.info("setupUpdates start", {
    isDevelopment: !app.isPackaged,
    version: app.getVersion(),
    platform: process.platform,
    isMacAppStore: process.mas === true,
  });
  const configuration = await loadConfiguration();
  if (isTerminalActionActive()) return;
  const policy = applyConfiguration(configuration);
  if (!policy.canCheckForUpdates) {
    clearPersistedReminderState();
    return;
  }
  const [client, { startUpdater }] = await Promise.all([loadUpdateClient(policy), import("./updater.ts")]);
  if (client && !isTerminalActionActive()) startUpdater(client, policy);
}

async function loadUpdateClient({
  isDevelopmentUpdateCheckEnabled,
}: UpdatePolicy): Promise<UpdateClient | undefined> {
  try {
    const { createUpdateClient } = await import("./updateClient.ts");
    return createUpdateClient({ feedUrl: UPDATE_FEED_URL, isDevelopmentUpdateCheckEnabled, logger });
  } catch (error) {
    logger.error("updater initialization failed", error);
    dispatchUpdateError(error);
    setUpdateOperationStatus("unavailable");
    return undefined;
  }
}
