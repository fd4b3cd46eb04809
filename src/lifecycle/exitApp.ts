import { app } from "electron";
import { flushMainLogFile } from "../logging/logFile.ts";

/**
 * Use in place of `app.exit`. Before its message loop runs, Electron exits without the process's 'exit' event,
 * which would lose the log lines that explain the exit.
 */
export function exitApp(code: number): void {
  flushMainLogFile();
  app.exit(code);
}
