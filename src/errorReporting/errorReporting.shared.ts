import { type LoggerSink, registerLoggerSink } from "../logging/logger.shared.ts";
import { sanitizeErrorReportEvent, sanitizeValueForLog } from "../logging/scrubbing.shared.ts";
import { ERROR_REPORT_ENDPOINT, ERROR_REPORT_IPC_NAMESPACE } from "./errorReportSettings.shared.ts";

/**
 * The API common to the main-process client, which uploads reports, and the renderer client, which forwards
 * them to the main process.
 */
export type ErrorReportingClient = Pick<
  typeof import("@sentry/electron/renderer"),
  "setTag" | "addBreadcrumb" | "captureException" | "captureMessage"
>;

/** Timeout for sending queued reports when the client is flushed or closed. */
export const ERROR_REPORT_FLUSH_MS = 2000;

export function isErrorReportingAllowed(preference: boolean, isMacAppStoreBuild: boolean): boolean {
  return ERROR_REPORT_ENDPOINT !== "" && preference && !isMacAppStoreBuild;
}

const scrub = <Report extends object>(report: Report) => sanitizeErrorReportEvent(report) as Report;

export const errorReportingOptions = {
  ipcNamespace: ERROR_REPORT_IPC_NAMESPACE,
  dataCollection: { userInfo: false },
  attachStacktrace: true,
  sampleRate: 1,
  tracesSampleRate: 0,
  traceLifecycle: "stream",
  beforeSend: scrub,
  beforeSendSpan: scrub,
  beforeBreadcrumb: scrub,
} as const;

/** Reports every error-level log entry. Returns a function that unregisters the sink. */
export function registerErrorReportingLoggerSink(
  client: ErrorReportingClient,
  onForwardingFailure: (error: unknown) => void,
): () => void {
  const sink: LoggerSink = {
    onError(scope, values) {
      try {
        reportErrorLine(client, scope, values);
      } catch (error) {
        onForwardingFailure(error);
      }
    },
  };
  return registerLoggerSink(sink);
}

function reportErrorLine(client: ErrorReportingClient, scope: string, values: readonly unknown[]): void {
  const text = values
    .filter((value) => typeof value === "string")
    .join(" ")
    .trim();
  const message = `[${scope}] ${text || "error"}`;
  client.addBreadcrumb({ category: "logger", level: "error", message });

  const error = values.find((value) => value instanceof Error);
  if (error) {
    client.captureException(error, { tags: { scope } });
    return;
  }
  const details = values.filter((value) => typeof value !== "string").map(sanitizeValueForLog);
  client.captureMessage(message, { level: "error", ...(details.length > 0 && { extra: { details } }) });
}
