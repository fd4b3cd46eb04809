import { app } from "electron";
import { createFileSink } from "./fileSink.ts";
import { registerLoggerSink } from "./logger.shared.ts";

let installed = false;

/** Packaged builds write down what the main process logs. Without a safe place for it there is no file. */
export function setupMainFileLogging(): void {
  if (installed || !app.isPackaged) return;
  try {
    const sink = createFileSink(app.getPath("userData"));
    process.once("exit", sink.flush);
    registerLoggerSink(sink);
    installed = true;
  } catch {
    // Nobody could read a complaint about a log file that does not exist.
  }
}
