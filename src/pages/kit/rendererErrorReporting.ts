import {
  ERROR_REPORT_FLUSH_MS,
  errorReportingOptions,
  isErrorReportingAllowed,
  registerErrorReportingLoggerSink,
} from "../../errorReporting/errorReporting.shared.ts";
import { ERROR_REPORT_IPC_NAMESPACE } from "../../errorReporting/errorReportSettings.shared.ts";
import { reportUnhandledError } from "../../logging/logger.shared.ts";
import { isReportEnabledAtom } from "../../state/settings/settings.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import type { PageErrorReportingClient } from "../reportingClient/reportingClient.ts";

const CLIENT_SCRIPT = "reportingClient.js";
const READINESS_URL = `${ERROR_REPORT_IPC_NAMESPACE}://ready/`;

/**
 * Default integrations to drop. ScopeToMain would copy this page's tags onto the main process's reports. The
 * default Breadcrumbs records clicked elements, whose labels can contain user content.
 */
const REPLACED_INTEGRATIONS = ["ScopeToMain", "Breadcrumbs"];

let isFollowingPreference = false;
let isInitialized = false;
/** Once reporting is turned off, the main process's client stays closed until the app restarts. */
let isPermanentlyStopped = false;
/** Incremented on each preference change, so that a superseded start can abort. */
let generation = 0;
let clientLoad: Promise<PageErrorReportingClient> | undefined;
let unregisterLoggerSink = () => {};

/** Reports the errors that this page logs while the user has error reporting enabled. Never throws. */
export function setUpRendererErrorReporting(processTag: string): void {
  const apply = () => applyPageErrorReportingPreference(desktopStore.get(isReportEnabledAtom), processTag);
  apply();
  if (isFollowingPreference) return;
  isFollowingPreference = true;
  desktopStore.sub(isReportEnabledAtom, apply);
}

function applyPageErrorReportingPreference(preference: boolean, processTag: string): void {
  generation += 1;
  if (!isErrorReportingAllowed(preference, desktopProcess.mas)) stopPageErrorReporting();
  else startPageErrorReporting(processTag, generation).catch(reportUnhandledError);
}

async function startPageErrorReporting(processTag: string, startedGeneration: number): Promise<void> {
  const isObsolete = () => isInitialized || isPermanentlyStopped || generation !== startedGeneration;
  if (isObsolete() || !(await isErrorReportTransportReady()) || isObsolete()) return;
  const client = await loadPageErrorReportingClient();
  if (isObsolete()) return;
  client.init({
    ...errorReportingOptions,
    integrations: (defaults) => [
      ...defaults.filter(({ name }) => !REPLACED_INTEGRATIONS.includes(name)),
      client.breadcrumbsIntegration({ dom: false }),
      client.spanStreamingIntegration(),
    ],
  });
  client.setTag("process", processTag);
  client.setTag("platform", desktopProcess.platform);
  unregisterLoggerSink = registerErrorReportingLoggerSink(client, reportUnhandledError);
  isInitialized = true;
}

function stopPageErrorReporting(): void {
  if (!isInitialized) return;
  const closed = globalThis.errorReportingClient?.getClient()?.close(ERROR_REPORT_FLUSH_MS);
  closed?.then(undefined, reportUnhandledError);
  unregisterLoggerSink();
  isInitialized = false;
  isPermanentlyStopped = true;
}

/** The main process handles this scheme only if its own error reporting is running. */
async function isErrorReportTransportReady(): Promise<boolean> {
  try {
    return (await fetch(READINESS_URL, { method: "POST", body: "" })).ok;
  } catch {
    return false;
  }
}

function loadPageErrorReportingClient(): Promise<PageErrorReportingClient> {
  clientLoad ??= loadClientScript().catch((error) => {
    clientLoad = undefined;
    throw error;
  });
  return clientLoad;
}

async function loadClientScript(): Promise<PageErrorReportingClient> {
  if (globalThis.errorReportingClient) return globalThis.errorReportingClient;
  const script = document.createElement("script");
  script.type = "module";
  script.async = true;
  script.src = new URL(CLIENT_SCRIPT, document.baseURI).href;
  await new Promise((resolve, reject) => {
    script.addEventListener("load", resolve);
    script.addEventListener("error", () =>
      reject(new Error("The error-reporting client could not be loaded")),
    );
    document.head.append(script);
  });
  if (!globalThis.errorReportingClient)
    throw new Error("The error-reporting client is missing its interface");
  return globalThis.errorReportingClient;
}
