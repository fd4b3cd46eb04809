import { isTerminalActionActive } from "./terminalAction.ts";

/** Whether the window may really close: not while a quit still has to save what is pending. */
let closeGate: "open" | "deferred" | "allowed after the quit flush" | "allowed early" = "open";
const quitting = new AbortController();

/** Raised once the window has no future, whichever way the process then ends. */
export const rootWindowQuitSignal = quitting.signal;

/** True from the moment the application begins to end: nothing is shown over its window any more. */
export function isRootWindowInTerminalDrain(): boolean {
  return quitting.signal.aborted || isTerminalActionActive();
}

export function markRootWindowQuitting(): void {
  quitting.abort();
}

export function isRootWindowCloseAllowed(): boolean {
  return closeGate === "allowed after the quit flush" || closeGate === "allowed early";
}

export function isRootWindowTeardownDeferred(): boolean {
  return closeGate === "deferred";
}

export function deferRootWindowTeardownUntilQuitFlush(): void {
  if (closeGate !== "allowed early") closeGate = "deferred";
}

export function allowRootWindowTeardownAfterQuitFlush(): void {
  closeGate = "allowed after the quit flush";
}

/** For a relaunch so early that there is nothing to save yet. */
export function allowRootWindowTeardownForEarlyTerminalAction(): void {
  if (closeGate !== "open" && closeGate !== "allowed early") {
    throw new Error("Cannot bypass deferred root-window teardown for an early terminal action");
  }
  closeGate = "allowed early";
  markRootWindowQuitting();
}

/** An installer closes the windows itself, before any quit is announced. */
export function allowRootWindowCloseForUpdateInstall(): void {
  if (closeGate !== "allowed after the quit flush") {
    throw new Error("Cannot close the root window for an update before quit preparation");
  }
  markRootWindowQuitting();
}
