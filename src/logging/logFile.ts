import { app } from "electron";
import { createFileSink, type FileSink } from "./fileSink.ts";
import { registerLoggerSink } from "./logger.shared.ts";

let sink: FileSink | undefined;

/** Writes the main process's log to a file, in packaged builds only. */
export function setupMainFileLogging(): void {
  if (!app.isPackaged) return;
  try {
    sink = createFileSink(app.getPath("userData"));
    process.once("exit", sink.flush);
    registerLoggerSink(sink);
  } catch {
    // The log file cannot be opened safely. Run without one; there is nowhere to report this.
  }
}

export function flushMainLogFile(): void {
  sink?.flush();
}

/** Call after a profile reset, which deletes the log directory. */
export function reopenMainLogFile(): void {
  try {
    sink?.reopen();
  } catch {
    // As in `setupMainFileLogging`: run without a log file.
  }
}
