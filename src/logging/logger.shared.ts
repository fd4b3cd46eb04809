import { getProcessInformation } from "../lang/processInformation.shared.ts";
import { isRecent, MS_PER_MINUTE } from "../lang/time.shared.ts";
import { sanitizeErrorForLog, sanitizeValueForConsole } from "./scrubbing.shared.ts";

export type LogLevel = "debug" | "info" | "warn" | "error";

export interface Logger {
  /** Printed only if `ZORBEL_DEBUG` or `ZORBEL_DEBUG_<SCOPE>` is "1". */
  debug(...values: unknown[]): void;
  info(...values: unknown[]): void;
  warn(...values: unknown[]): void;
  error(...values: unknown[]): void;
}

/** Sinks are called synchronously from the logging call, so they must queue any I/O. */
export interface LoggerSink {
  onLog?(level: LogLevel, scope: string, scrubbedArguments: unknown[]): void;
  /** Called for `logger.error` only, with the original, unscrubbed arguments. */
  onError?(scope: string, rawArguments: unknown[]): void;
}

const sinks: LoggerSink[] = [];

/** Sinks are called in the order in which they were registered. */
export function registerLoggerSink(sink: LoggerSink): () => void {
  sinks.push(sink);
  return () => {
    const index = sinks.indexOf(sink);
    if (index !== -1) sinks.splice(index, 1);
  };
}

/** Every argument is scrubbed before it is printed. Logging never throws. */
export function createLogger(scope: string): Logger {
  return {
    debug: (...values) => {
      if (isDebugLoggingEnabled(scope)) writeLine("debug", scope, values);
    },
    info: (...values) => writeLine("info", scope, values),
    warn: (...values) => writeLine("warn", scope, values),
    error: (...values) => {
      writeLine("error", scope, values);
      reportToSinks(scope, values);
    },
  };
}

/**
 * Returns a function that logs each message at most once a minute. Use it for whatever a hosted page can cause at
 * will, because the page could otherwise push everything else out of the log. Give a `kind` if the page can vary
 * the text: messages of the same kind count as one.
 */
export function limitRepeats(log: (message: string) => void): (message: string, kind?: string) => void {
  const loggedAt = new Map<string, number>();
  return (message, kind = message) => {
    if (isRecent(loggedAt.get(kind) ?? 0, MS_PER_MINUTE)) return;
    loggedAt.set(kind, Date.now());
    log(message);
  };
}

function writeLine(level: LogLevel, scope: string, values: unknown[]): void {
  const scrubbed = values.map(scrubArgument);
  const print = level === "warn" || level === "error" ? console[level] : console.log;
  print(`[${scope}]`, ...scrubbed);
  for (const sink of [...sinks]) {
    try {
      sink.onLog?.(level, scope, scrubbed);
    } catch {
      // Not logged, because the message would go to the same failing sink.
    }
  }
}

function scrubArgument(value: unknown): unknown {
  try {
    return value instanceof Error ? sanitizeErrorForLog(value) : sanitizeValueForConsole(value);
  } catch {
    // Even `instanceof` throws on a revoked proxy.
    return "[uninspectable]";
  }
}

function reportToSinks(scope: string, values: unknown[]): void {
  for (const sink of [...sinks]) {
    try {
      sink.onError?.(scope, values);
    } catch (error) {
      reportUnhandledError(error);
    }
  }
}

/** Passes the error to the page's global `reportError`. The main process has none and drops the error. */
export function reportUnhandledError(error: unknown): void {
  (globalThis as { reportError?: (error: unknown) => void }).reportError?.(error);
}

/** Returns an error's name for use in a logged object. A nested `Error` would lose its name and message. */
export function errorLogFields(error: unknown): { errorName: string } {
  return { errorName: error instanceof Error ? error.name : "Error" };
}

function isDebugLoggingEnabled(scope: string): boolean {
  const { env } = getProcessInformation();
  return (
    env.ZORBEL_DEBUG === "1" ||
    env[`ZORBEL_DEBUG_${scope.toUpperCase().replace(/[^A-Z0-9]/g, "_")}`] === "1" ||
    (scope.startsWith("external-meeting") && env.ZORBEL_EXTERNAL_MEETING_DEBUG === "1")
  );
}
