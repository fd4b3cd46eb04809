import { app, session } from "electron";
import { registerLocalAppScheme } from "../ipc/localPages.ts";
import { getErrorMessage } from "../lang/errors.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { sanitizeValueForLog } from "../logging/scrubbing.shared.ts";
import { packagedBuildInformation } from "../platform/packageInformation.ts";
import { isReportEnabledAtom } from "../state/settings/settings.shared.ts";
import { readEffectiveStartupSetting } from "../state/settings/startupSettings.ts";
import { SETTINGS_SET_REPORT_OPT_IN_CHANGED } from "../store/actions.shared.ts";
import { desktopStore, listen } from "../store/store.shared.ts";
import {
  ERROR_REPORT_FLUSH_MS,
  errorReportingOptions,
  isErrorReportingAllowed,
  registerErrorReportingLoggerSink,
} from "./errorReporting.shared.ts";
import { ERROR_REPORT_ENDPOINT, ERROR_REPORT_IPC_NAMESPACE } from "./errorReportSettings.shared.ts";

type Client = typeof import("./errorReportingClient.ts");

const logger = createLogger("errorReporting/main");

/** The client's own handlers would compete with ours, which also see to a safe end of the process. */
const REPLACED_INTEGRATIONS = ["OnUncaughtException", "OnUnhandledRejection"];

let client: Client | undefined;
let initialPreference: boolean | undefined;
let isInitialized = false;
let isRestartRequired = false;
let isFollowingConsent = false;
let unregisterLoggerSink = () => {};

/** A warning: error lines are reported themselves, and a failing report must not cause another. */
export function logLocalError(message: string, error: unknown): void {
  logger.warn(message, error);
}

const isAllowed = (preference: boolean) => isErrorReportingAllowed(preference, process.mas ?? false);

/** The consent that this run started with: it decides whether the main process can report at all. */
function getInitialReportPreference(): boolean {
  initialPreference ??= readEffectiveStartupSetting("isReportEnabled") === true;
  return initialPreference;
}

/** Before the platform is ready, which is the client's last chance to start. */
export async function loadErrorReportingClient(
  load: () => Promise<Client> = () => import("./errorReportingClient.ts"),
): Promise<void> {
  if (!isAllowed(getInitialReportPreference())) return;
  try {
    client = await load();
  } catch (error) {
    logLocalError("[ErrorReporting] The reporting client could not be loaded:", error);
  }
}

export function applyLaunchReportPreference(): void {
  isRestartRequired = false;
  setErrorReportingEnabled(getInitialReportPreference());
}

/** Consent was given too late for this run: only the next one reports what happens in the main process. */
export function isMainErrorReportingRestartRequired(): boolean {
  return isRestartRequired;
}

/** Once the saved settings are known: applies them, and follows the person's decision from then on. */
export function setupMainErrorHandling(): void {
  setErrorReportingEnabled(desktopStore.get(isReportEnabledAtom));
  if (isFollowingConsent) return;
  isFollowingConsent = true;
  listen(SETTINGS_SET_REPORT_OPT_IN_CHANGED, ({ payload }) => followConsent(payload));
}

function followConsent(preference: boolean): void {
  if (isAllowed(preference) && app.isReady() && !isInitialized) {
    isRestartRequired = true;
    logger.info("[ErrorReporting] Main-process reporting will start after Zorbel restarts.");
    return;
  }
  isRestartRequired = false;
  setErrorReportingEnabled(preference);
}

function setErrorReportingEnabled(preference: boolean): void {
  if (!isAllowed(preference)) {
    closeErrorReporting();
    return;
  }
  try {
    initErrorReporting();
  } catch (error) {
    logLocalError("[ErrorReporting] The reporting client could not be started:", error);
  }
}

function getErrorReportRelease(): string {
  return `${packagedBuildInformation.appId}@${app.getVersion()}`;
}

function initErrorReporting(): void {
  if (isInitialized || !client) return;
  if (app.isReady()) {
    isRestartRequired = true;
    return;
  }
  client.init({
    ...errorReportingOptions,
    dsn: ERROR_REPORT_ENDPOINT,
    release: getErrorReportRelease(),
    environment: "production",
    ipcMode: client.IPCMode.Protocol,
    includeServerName: false,
    beforeSend: (event, hint) => {
      // A crashed process leaves an image of its memory, which nobody can clean of what people wrote.
      hint.attachments = [];
      return errorReportingOptions.beforeSend(event);
    },
    integrations: (defaults) => defaults.filter(({ name }) => !REPLACED_INTEGRATIONS.includes(name)),
  });
  // The client has registered its scheme and forgotten ours; it adds its own to every later list.
  registerLocalAppScheme();
  client.setTag("process", "main");
  client.setTag("platform", process.platform);
  unregisterLoggerSink = registerErrorReportingLoggerSink(client, (error) => {
    process.emitWarning(`An error could not be reported: ${sanitizeValueForLog(getErrorMessage(error))}`);
  });
  isInitialized = true;
}

function closeErrorReporting(): void {
  if (!isInitialized || !client) return;
  client.close(ERROR_REPORT_FLUSH_MS).then(undefined, (error: unknown) => {
    logLocalError("[ErrorReporting] The last reports could not be sent:", error);
  });
  unregisterLoggerSink();
  isInitialized = false;
  try {
    session.defaultSession.protocol.unhandle(ERROR_REPORT_IPC_NAMESPACE);
  } catch (error) {
    logLocalError("[ErrorReporting] The report transport could not be removed:", error);
  }
}

/** With a mechanism, the error is one that ends the process. */
export function captureError(error: Error, mechanismType?: string): void {
  if (!isInitialized || !client) return;
  try {
    client.captureException(
      error,
      mechanismType === undefined
        ? undefined
        : { captureContext: { level: "fatal" }, mechanism: { handled: false, type: mechanismType } },
    );
  } catch (failure) {
    logLocalError("[ErrorReporting] Capturing an error failed:", failure);
  }
}

/** Waits until the captured reports are out, within limits. Never fails. */
export async function flushErrorReports(): Promise<void> {
  if (!isInitialized || !client) return;
  try {
    await client.flush(ERROR_REPORT_FLUSH_MS);
  } catch (error) {
    logLocalError("[ErrorReporting] Flushing the reports failed:", error);
  }
}
