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

/** These default integrations would conflict with our own handlers, which also exit the process safely. */
const REPLACED_INTEGRATIONS = ["OnUncaughtException", "OnUnhandledRejection"];

let client: Client | undefined;
let initialReportPreference: boolean | undefined;
let errorReportingInitialized = false;
let mainErrorReportingRestartRequired = false;
let unregisterLoggerSink = () => {};

/** Logs at warning level: error-level entries are reported, so a failed report would trigger another. */
export function logLocalError(message: string, error: unknown): void {
  logger.warn(message, error);
}

const isAllowed = (preference: boolean) => isErrorReportingAllowed(preference, process.mas ?? false);

/** The consent at launch. It determines whether the main process can report at all in this run. */
function getInitialReportPreference(): boolean {
  initialReportPreference ??= readEffectiveStartupSetting("isReportEnabled") === true;
  return initialReportPreference;
}

/** Must finish before the app's 'ready' event, because the client cannot be initialized after it. */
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
  mainErrorReportingRestartRequired = false;
  setErrorReportingEnabled(getInitialReportPreference());
}

/** True if consent was given after 'ready', so main-process reporting cannot start until the next launch. */
export function isMainErrorReportingRestartRequired(): boolean {
  return mainErrorReportingRestartRequired;
}

/** Call after the settings have loaded. Applies the consent setting and listens for changes to it. */
export function setupMainErrorHandling(): void {
  setErrorReportingEnabled(desktopStore.get(isReportEnabledAtom));
  listen(SETTINGS_SET_REPORT_OPT_IN_CHANGED, ({ payload }) => followConsent(payload));
}

function followConsent(preference: boolean): void {
  if (isAllowed(preference) && app.isReady() && !errorReportingInitialized) {
    mainErrorReportingRestartRequired = true;
    logger.info("[ErrorReporting] Main-process reporting will start after Zorbel restarts.");
    return;
  }
  mainErrorReportingRestartRequired = false;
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
  if (errorReportingInitialized || !client) return;
  if (app.isReady()) {
    mainErrorReportingRestartRequired = true;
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
      // Drop attachments: a native crash attaches a minidump, and user content cannot be scrubbed from it.
      hint.attachments = [];
      return errorReportingOptions.beforeSend(event);
    },
    integrations: (defaults) => defaults.filter(({ name }) => !REPLACED_INTEGRATIONS.includes(name)),
  });
  // `init` called `registerSchemesAsPrivileged`, which replaced our scheme with the client's. Register ours
  // again; the client adds its own scheme to every later call.
  registerLocalAppScheme();
  client.setTag("process", "main");
  client.setTag("platform", process.platform);
  unregisterLoggerSink = registerErrorReportingLoggerSink(client, (error) => {
    process.emitWarning(`An error could not be reported: ${sanitizeValueForLog(getErrorMessage(error))}`);
  });
  errorReportingInitialized = true;
}

function closeErrorReporting(): void {
  if (!errorReportingInitialized || !client) return;
  client.close(ERROR_REPORT_FLUSH_MS).then(undefined, (error: unknown) => {
    logLocalError("[ErrorReporting] The last reports could not be sent:", error);
  });
  unregisterLoggerSink();
  errorReportingInitialized = false;
  try {
    session.defaultSession.protocol.unhandle(ERROR_REPORT_IPC_NAMESPACE);
  } catch (error) {
    logLocalError("[ErrorReporting] The report transport could not be removed:", error);
  }
}

/** Reports an error. Passing `mechanismType` marks it as fatal and unhandled. */
export function captureError(error: Error, mechanismType?: string): void {
  if (!errorReportingInitialized || !client) return;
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

/** Waits up to `ERROR_REPORT_FLUSH_MS` for captured reports to be sent. Never rejects. */
export async function flushErrorReports(): Promise<void> {
  if (!errorReportingInitialized || !client) return;
  try {
    await client.flush(ERROR_REPORT_FLUSH_MS);
  } catch (error) {
    logLocalError("[ErrorReporting] Flushing the reports failed:", error);
  }
}
