import { app } from "electron";
import { isTerminalActionActive } from "../lifecycle/terminalAction.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { createLazyUpdateClient } from "./lazyUpdateClient.ts";
import { applyConfiguration, loadConfiguration } from "./updateConfiguration.ts";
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
  const { startUpdater } = await import("./updater.ts");
  if (!isTerminalActionActive()) startUpdater(createLazyUpdateClient(policy), policy);
}
