export type LogLevel = "debug" | "info" | "warn" | "error";

export interface Logger {
  debug(...values: unknown[]): void;
  info(...values: unknown[]): void;
  warn(...values: unknown[]): void;
  error(...values: unknown[]): void;
}

export interface LoggerSink {
  onLog?(level: LogLevel, scope: string, scrubbedArguments: unknown[]): void;
  onError?(scope: string, rawArguments: unknown[]): void;
}

export function createLogger(scope: string): Logger {
  const write = (level: LogLevel) => () => console[level](`[${scope}]`);
  return { debug: write("debug"), info: write("info"), warn: write("warn"), error: write("error") };
}
