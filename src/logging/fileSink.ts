/*
 * Turns log calls into JSON lines and appends them to the log file in batches. `onLog` serializes
 * at once, so an entry carries the time of the call, and then queues the line. A timer or a full
 * queue leads to `flush`, which hands the joined lines to the `RotatingFile`.
 */
import type { LoggerSink, LogLevel } from "./logger.shared.ts";
import { RotatingFile } from "./rotatingFile.ts";
import { sanitizeValueForConsole } from "./scrubbing.shared.ts";

const FLUSH_DELAY_MS = 250;
const MAX_QUEUED_BYTES = 256 * 1024;
const MAX_LINE_BYTES = 16_384;
/**
 * Counted in UTF-16 units, not bytes. At up to three bytes each, the cut text takes about 9000
 * bytes, which stays below `MAX_LINE_BYTES`.
 */
const TRUNCATED_LINE_LENGTH = 3000;

export interface FileSink extends LoggerSink {
  onLog(level: LogLevel, scope: string, scrubbedArguments: unknown[]): void;
  flush(): void;
  /** Recreates the log directory. Throws on failure. */
  reopen(): void;
}

/** Buffers lines and writes them `FLUSH_DELAY_MS` after the first, or at once at `MAX_QUEUED_BYTES`. */
export function createFileSink(userDataDirectory: string): FileSink {
  const open = () => new RotatingFile(userDataDirectory, "logs", "zorbel-main.log");
  let file = open();
  let lines: string[] = [];
  let queuedBytes = 0;
  let timer: NodeJS.Timeout | undefined;

  function flush(): void {
    clearTimeout(timer);
    timer = undefined;
    if (lines.length === 0) return;
    const batch = lines.join("");
    // The queue is emptied before the write, so a batch whose append throws is not written again.
    lines = [];
    queuedBytes = 0;
    file.append(batch);
  }

  return {
    flush,
    reopen() {
      // If opening throws, the previous `file` stays in place. Queued lines are kept and go to
      // whichever file is current at the next flush.
      file = open();
    },
    onLog(level, scope, scrubbedArguments) {
      const line = `${serializeEntry(level, scope, scrubbedArguments)}\n`;
      lines.push(line);
      queuedBytes += Buffer.byteLength(line);
      if (queuedBytes >= MAX_QUEUED_BYTES) flush();
      else timer ??= setTimeout(flush, FLUSH_DELAY_MS).unref();
    },
  };
}

function serializeEntry(level: LogLevel, scope: string, scrubbedArguments: unknown[]): string {
  const entry = { time: new Date().toISOString(), level, scope };
  // `JSON.stringify` throws on a bigint, so the replacer turns it into a decimal string.
  const line = JSON.stringify(
    { ...entry, args: scrubbedArguments.map(sanitizeValueForConsole) },
    (_key, value) => (typeof value === "bigint" ? String(value) : value),
  );
  if (Buffer.byteLength(line) <= MAX_LINE_BYTES) return line;
  return JSON.stringify({
    ...entry,
    args: [line.slice(0, TRUNCATED_LINE_LENGTH)],
    truncated: true,
  });
}
