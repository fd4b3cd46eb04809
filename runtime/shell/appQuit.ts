import { appEvents } from "./appEvents.ts";
import { openWindows } from "./desktop.ts";
import { isReady } from "./readiness.ts";
import { emitSafely, emitVetoable } from "./shellEvents.ts";

type Stage = "running" | "quitting" | "exiting" | "over";

let stage: Stage = "running";
let exitCode = 0;
let end: (exitCode: number) => void = (code) => process.exit(code);

/** What ends the process once everybody agreed; without it the process simply exits. */
export function setProcessEnd(endProcess: (exitCode: number) => void): void {
  end = endProcess;
}

export function isQuitting(): boolean {
  return stage !== "running";
}

/** 'before-quit', the windows one by one, 'will-quit', 'quit'. Each of the first three may say no. */
export function quit(): void {
  if (stage !== "running" || emitVetoable(appEvents, "before-quit")) return;
  stage = "quitting";
  const windows = openWindows();
  if (windows.length === 0) finishQuit();
  for (const window of windows) if (!window.isClosed) window.close();
}

/** A window, or the page in it, stays: nobody is quitting any more. */
export function quitWasRefused(): void {
  if (stage === "quitting") stage = "running";
}

export function lastWindowClosed(): void {
  if (stage === "running") emitSafely(appEvents, "window-all-closed");
  else if (stage === "quitting") finishQuit();
  else shutDown();
}

function finishQuit(): void {
  if (emitVetoable(appEvents, "will-quit")) stage = "running";
  else shutDown();
}

/** Asks nobody. What the caller still does in this turn of the event loop happens. */
export function exit(code = 0): void {
  if (stage === "over") return;
  exitCode = code;
  if (!isReady()) process.exit(code);
  stage = "exiting";
  const windows = openWindows();
  if (windows.length === 0) shutDown();
  for (const window of windows) window.destroy();
}

function shutDown(): void {
  if (stage === "over") return;
  stage = "over";
  emitVetoable(appEvents, "quit", exitCode);
  setImmediate(() => end(exitCode));
}

// Electron's own listener: removing all listeners of this event takes the default away, too.
appEvents.on("window-all-closed", () => {
  if (appEvents.listenerCount("window-all-closed") === 1) quit();
});
