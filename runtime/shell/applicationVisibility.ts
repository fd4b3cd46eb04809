import { openWindows, raiseWindow, stackedWindows } from "./desktop.ts";

/* macOS: hiding and showing whole applications, as with Command+H. */

let isHidden = false;
let pendingReveal: NodeJS.Immediate | undefined;

export const isApplicationHidden = () => isHidden;

export function setApplicationHidden(hidden: boolean): void {
  if (hidden) {
    clearImmediate(pendingReveal);
    pendingReveal = undefined;
    isHidden = true;
  } else {
    revealApplication();
  }
  for (const window of openWindows()) window.setHiddenWithApplication(hidden);
}

/**
 * Showing a window also shows the application, but leaves its other windows hidden. `isHidden()` stays true
 * until the OS confirms it in a later task.
 */
export function revealApplication(): void {
  if (!isHidden) return;
  pendingReveal ??= setImmediate(() => {
    pendingReveal = undefined;
    isHidden = false;
  });
}

export function setOtherApplicationsHidden(hidden: boolean): void {
  for (const window of stackedWindows()) if (window.isForeign) window.setHiddenWithApplication(hidden);
}

/** Puts the application's windows in front of other applications' windows, in their present order. */
export function bringAllToFront(): void {
  for (const window of stackedWindows()) if (!window.isForeign && window.isShown()) raiseWindow(window);
}
