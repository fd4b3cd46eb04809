import { app } from "electron";
import { isTerminalActionActive } from "../lifecycle/terminalAction.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { createLazyUpdateClient, type LazyUpdateClient } from "./lazyUpdateClient.ts";
import { applyConfiguration, loadConfiguration } from "./updateConfiguration.ts";
import { clearPersistedReminderState } from "./updateReminder.ts";

const logger = createLogger("updates");

/**
 * Called once, after the saved settings have been loaded. Returns the update client if this build may check for
 * updates, so that it can be loaded once the window is shown.
 */
export async function setupUpdates(): Promise<LazyUpdateClient | undefined> {
  logger.info("setupUpdates start", {
    isDevelopment: !app.isPackaged,
    version: app.getVersion(),
    platform: process.platform,
    isMacAppStore: process.mas === true,
  });
  const configuration = await loadConfiguration();
  if (isTerminalActionActive()) return undefined;
  const policy = applyConfiguration(configuration);
  if (!policy.canCheckForUpdates) {
    clearPersistedReminderState();
    return undefined;
  }
  const { startUpdater } = await import("./updater.ts");
  if (isTerminalActionActive()) return undefined;
  const client = createLazyUpdateClient(policy);
  startUpdater(client, policy);
  return client;
}
