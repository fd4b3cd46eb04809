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
const READINESS_ADDRESS = `${ERROR_REPORT_IPC_NAMESPACE}://ready/`;

/**
 * The first gives the page's tags to the main process, whose own reports would carry them; the second writes
 * down what was clicked, with the names that people gave it.
 */
const REPLACED_INTEGRATIONS = ["ScopeToMain", "Breadcrumbs"];

let isFollowingPreference = false;
let isInitialized = false;
/** The main process's end is gone for good once reporting was switched off. */
let hasStoppedForGood = false;
/** Counts the decisions, so that a start that was overtaken by another one gives up. */
let generation = 0;
let clientLoad: Promise<PageErrorReportingClient> | undefined;
let unregisterLoggerSink = () => {};

/** Reports the errors that this page logs, as long as the person agrees to that. Never fails. */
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
  const isObsolete = () => isInitialized || hasStoppedForGood || generation !== startedGeneration;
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
  hasStoppedForGood = true;
}

/** Only a main process that reports answers on the scheme. */
async function isErrorReportTransportReady(): Promise<boolean> {
  try {
    return (await fetch(READINESS_ADDRESS, { method: "POST", body: "" })).ok;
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
