import { app } from "electron";
import { createFileSink, type FileSink } from "./fileSink.ts";
import { registerLoggerSink } from "./logger.shared.ts";

let sink: FileSink | undefined;

/** Packaged builds write down what the main process logs. Without a safe place for it there is no file. */
export function setupMainFileLogging(): void {
  if (sink || !app.isPackaged) return;
  try {
    sink = createFileSink(app.getPath("userData"));
    process.once("exit", sink.flush);
    registerLoggerSink(sink);
  } catch {
    // Nobody could read a complaint about a log file that does not exist.
  }
}

/** After the profile was emptied, the log's directory with it. */
export function reopenMainLogFile(): void {
  try {
    sink?.reopen();
  } catch {
    // As at the start: no safe place, no file.
  }
}
