import { Worker } from "node:worker_threads";
import { app, dialog } from "electron";
import {
  applyLaunchReportPreference,
  captureError,
  flushErrorReports,
  logLocalError,
} from "../../errorReporting/errorReporting.ts";
import { translateOr } from "../../i18n/translate.shared.ts";
import { toError } from "../../lang/errors.shared.ts";
import { waitAtMost } from "../../lang/waitAtMost.ts";
import { exitApp } from "../../lifecycle/exitApp.ts";
import {
  claimTerminalAction,
  isQuitPreparationRegistered,
  prepareAppForQuit,
} from "../../lifecycle/terminalAction.ts";
import { flushMainLogFile } from "../../logging/logFile.ts";

const FATAL_QUIT_DRAIN_BUDGET_MS = 50_000;
const FATAL_EXIT_GRACE_MS = 5000;
/** Later than the ordinary exit, which is preferred whenever the main process can still reach it. */
const FORCED_EXIT_MS = FATAL_EXIT_GRACE_MS + 1000;

/** Rejections that are fatal because they indicate a broken installation or a Node.js internal error. */
const CRITICAL_REJECTION_MESSAGE_PREFIXES = [
  "Cannot access native module",
  "This is caused by either a bug in Node.js",
];

/** Sentry mechanism types, which record how an error was caught. */
const UNCAUGHT_EXCEPTION_MECHANISM = "generic";
const UNHANDLED_REJECTION_MECHANISM = "auto.node.onunhandledrejection";

let fatalExitStarted = false;

/** Installs the main process's global error handlers. Call before Electron is ready. */
export function setupEarlyMainErrorHandling(): void {
  process.on("uncaughtException", (error) => handleGlobalError("uncaughtException", error));
  process.on("unhandledRejection", (reason) => handleGlobalError("unhandledRejection", reason));
  // The parent process may close our output pipes. The resulting EPIPE must not become a fatal error.
  for (const output of [process.stdout, process.stderr]) output.on("error", () => {});
  applyLaunchReportPreference();
}

function handleGlobalError(source: "uncaughtException" | "unhandledRejection", reason: unknown): void {
  const error = toError(reason, `${source}: `);
  logLocalError(`[ErrorReporting] ${source}:`, error);
  if (source === "uncaughtException") {
    console.error("[ErrorReporting] Uncaught exception; exiting safely.");
    exitAfterFatalError(error, UNCAUGHT_EXCEPTION_MECHANISM);
  } else if (CRITICAL_REJECTION_MESSAGE_PREFIXES.some((prefix) => error.message.startsWith(prefix))) {
    console.error("[ErrorReporting] Critical rejection; exiting safely.");
    exitAfterFatalError(error, UNHANDLED_REJECTION_MECHANISM);
  } else {
    captureError(error);
  }
}

/**
 * Shows the error dialog, saves pending state and exits with code 1. Runs only once. Every wait has a timeout:
 * after the drain, the dialog delays the exit by at most `FATAL_EXIT_GRACE_MS`.
 */
function exitAfterFatalError(error: Error, mechanismType: string): void {
  if (fatalExitStarted) return;
  fatalExitStarted = true;
  claimTerminalAction("quit");
  captureError(error, mechanismType);
  const drained = waitAtMost(drainBeforeFatalExit(), FATAL_QUIT_DRAIN_BUDGET_MS);
  const reported = flushErrorReports();
  const dialogClosed =
    process.platform === "darwin"
      ? Promise.all([drained, reported]).then(showBlockingFatalErrorDialog)
      : showFatalErrorDialog();
  void drained
    .then(() => waitAtMost(Promise.all([reported, dialogClosed]), FATAL_EXIT_GRACE_MS))
    .then(() => exitApp(1));
}

/**
 * On macOS, a dialog without a parent blocks the main process until it is answered, so everything must be saved
 * before, and only another thread can still end the process.
 */
async function showBlockingFatalErrorDialog(): Promise<void> {
  flushMainLogFile();
  const endProcess = `setTimeout(() => process.kill(process.pid, "SIGKILL"), ${FORCED_EXIT_MS})`;
  new Worker(endProcess, { eval: true }).on("error", () => {});
  await showFatalErrorDialog();
}

async function drainBeforeFatalExit(): Promise<void> {
  if (!isQuitPreparationRegistered()) return;
  try {
    await prepareAppForQuit();
  } catch (error) {
    logLocalError("[ErrorReporting] Fatal-error quit preparation failed:", error);
  }
}

async function showFatalErrorDialog(): Promise<void> {
  const appName = app.getName() || "Zorbel";
  try {
    // `showMessageBox` cannot be used before Electron is ready.
    if (!app.isReady()) await app.whenReady();
    await dialog.showMessageBox({
      type: "error",
      title: translateFatalText("title", `${appName} Needs to Close`, { appName }),
      message: translateFatalText("message", "An unexpected error occurred."),
      detail: translateFatalText("detail", "Reopen Zorbel to continue."),
      buttons: [translateFatalText("close", "Close")],
      defaultId: 0,
      cancelId: 0,
      noLink: true,
    });
  } catch (error) {
    logLocalError("[ErrorReporting] Could not show fatal error dialog:", error);
  }
}

/** Uses `fallback` if the error occurred before the translator was set up, or in the translator itself. */
function translateFatalText(name: string, fallback: string, values?: Record<string, string>): string {
  const text: unknown = translateOr(fallback, `dialog.fatalError.${name}`, values);
  return typeof text === "string" && text !== "" ? text : fallback;
}
