import { isApplicationRun } from "../../settings.ts";
import { emitSafely, emitVetoable } from "../shellEvents.ts";
import { openWindows } from "../windows/desktop.ts";
import { appEvents } from "./appEvents.ts";
import { dropExitListeners } from "./processExit.ts";
import { isMessageLoopRunning, isReady } from "./readiness.ts";

type Stage = "running" | "quitting" | "exiting" | "over";

let stage: Stage = "running";
let exitCode = 0;
let exitHandler: (exitCode: number) => void = (code) => process.exit(code);

/** Replaces the default `process.exit` as the last step of `quit()` and `exit()`. */
export function setExitHandler(handler: (exitCode: number) => void): void {
  exitHandler = handler;
}

export function isQuitting(): boolean {
  return stage !== "running";
}

/** Emits 'before-quit', closes each window, then emits 'will-quit' and 'quit'. All but 'quit' can cancel. */
export function quit(): void {
  if (stage !== "running" || emitVetoable(appEvents, "before-quit")) return;
  stage = "quitting";
  const windows = openWindows();
  if (windows.length === 0) finishQuit();
  for (const window of windows) if (!window.isClosed) window.close();
}

/** Called when a 'close' listener or a page's beforeunload handler keeps a window open. */
export function cancelQuit(): void {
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

/** Exits without any cancellable event. After 'ready', the caller's current tick still runs to its end. */
export function exit(code = 0): void {
  if (stage === "over") return;
  exitCode = code;
  if (!isMessageLoopRunning()) dropExitListeners();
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
  setImmediate(() => exitHandler(exitCode));
}

// As in Electron, the default is an ordinary listener, so `removeAllListeners` removes it too. A unit test has
// no application to quit, and would end before its remaining tests.
appEvents.on("window-all-closed", () => {
  if (isApplicationRun() && appEvents.listenerCount("window-all-closed") === 1) quit();
});
