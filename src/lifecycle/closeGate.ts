import { isTerminalActionActive } from "./terminalAction.ts";

/** False until a shutdown has saved everything. */
let isCloseAllowed = false;
/** True once the root window is certain to close, however the process then exits. */
let isQuitting = false;

/** True once shutdown has begun. Nothing should be shown over the root window after that. */
export function isRootWindowInTerminalDrain(): boolean {
  return isQuitting || isTerminalActionActive();
}

export function markRootWindowQuitting(): void {
  isQuitting = true;
}

export function isRootWindowCloseAllowed(): boolean {
  return isCloseAllowed;
}

export function allowRootWindowTeardownAfterQuitFlush(): void {
  isCloseAllowed = true;
}

/** Needed because the update installer closes the windows itself, before `before-quit` is emitted. */
export function allowRootWindowCloseForUpdateInstall(): void {
  if (!isCloseAllowed) {
    throw new Error("Cannot close the root window for an update before quit preparation");
  }
  markRootWindowQuitting();
}
