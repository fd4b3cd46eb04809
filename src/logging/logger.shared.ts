import { getProcessInformation } from "../lang/processInformation.shared.ts";
import { sanitizeErrorForLog, sanitizeValueForConsole } from "./scrubbing.shared.ts";

export type LogLevel = "debug" | "info" | "warn" | "error";

export interface Logger {
  /** Printed only when the environment asks for it: `ZORBEL_DEBUG`, or the scope's own switch. */
  debug(...values: unknown[]): void;
  info(...values: unknown[]): void;
  warn(...values: unknown[]): void;
  error(...values: unknown[]): void;
}

/** Called within the logging call: a sink that reads or writes anything queues that work. */
export interface LoggerSink {
  onLog?(level: LogLevel, scope: string, scrubbedArguments: unknown[]): void;
  /** For error lines only, with the arguments as the caller passed them. */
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

function writeLine(level: LogLevel, scope: string, values: unknown[]): void {
  const scrubbed = values.map(scrubArgument);
  const print = level === "warn" || level === "error" ? console[level] : console.log;
  print(`[${scope}]`, ...scrubbed);
  for (const sink of [...sinks]) {
    try {
      sink.onLog?.(level, scope, scrubbed);
    } catch {
      // A line about a sink that cannot take lines would come back to it.
    }
  }
}

function scrubArgument(value: unknown): unknown {
  try {
    return value instanceof Error ? sanitizeErrorForLog(value) : sanitizeValueForConsole(value);
  } catch {
    // A revoked proxy does not even tell what it is.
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

/** To the page's hook for uncaught errors. The main process has none: there the error is dropped. */
export function reportUnhandledError(error: unknown): void {
  (globalThis as { reportError?: (error: unknown) => void }).reportError?.(error);
}

/** For records in a log line, where an error itself would lose its name and message. */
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
