import { isTerminalActionActive } from "./terminalAction.ts";

/** Controls whether the root window may close. "deferred" while a quit still has data to save. */
let closeGate: "open" | "deferred" | "allowed after the quit flush" | "allowed early" = "open";
const quitting = new AbortController();

/** Aborted once the root window is certain to close, however the process then exits. */
export const rootWindowQuitSignal = quitting.signal;

/** True once shutdown has begun. Nothing should be shown over the root window after that. */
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

/** Lets the window close for a relaunch during early start-up, when there is nothing to save yet. */
export function allowRootWindowTeardownForEarlyTerminalAction(): void {
  if (closeGate !== "open" && closeGate !== "allowed early") {
    throw new Error("Cannot bypass deferred root-window teardown for an early terminal action");
  }
  closeGate = "allowed early";
  markRootWindowQuitting();
}

/** Needed because the update installer closes the windows itself, before `before-quit` is emitted. */
export function allowRootWindowCloseForUpdateInstall(): void {
  if (closeGate !== "allowed after the quit flush") {
    throw new Error("Cannot close the root window for an update before quit preparation");
  }
  markRootWindowQuitting();
}
