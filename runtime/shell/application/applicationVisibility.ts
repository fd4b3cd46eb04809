import { emitSafely } from "../shellEvents.ts";
import { openWindows, raiseWindow, stackedWindows } from "../windows/desktop.ts";
import { appEvents } from "./appEvents.ts";

/* Hiding and showing whole applications, as with Command+H on macOS, and which application is active. */

let isHidden = false;
let pendingReveal: NodeJS.Immediate | undefined;
let isActive = true;
let isForegroundGranted = false;

/** Stays true until the OS confirms in a later task that the application is shown again. */
export const isApplicationHidden = () => isHidden;

/** True if a window that is shown now stays invisible. */
export const areWindowsHidden = () => isHidden && !pendingReveal;

/** False while the user works in another application. */
export const isApplicationActive = () => isActive;

export function setApplicationHidden(hidden: boolean): void {
  clearImmediate(pendingReveal);
  pendingReveal = undefined;
  if (hidden) {
    isHidden = true;
  } else if (isHidden) {
    pendingReveal = setImmediate(() => {
      pendingReveal = undefined;
      isHidden = false;
    });
  }
  for (const window of openWindows()) window.setHiddenWithApplication(hidden);
  if (hidden) setApplicationActive(false);
}

/**
 * Windows grants the foreground to an application in the background once the user has clicked its tray icon or
 * pressed its shortcut, for example. macOS grants it only to one that demands it.
 */
export const mayTakeFocus = () => {
  if (process.platform === "linux") return true;
  return isActive || (process.platform === "win32" && isForegroundGranted);
};

/** Call when the user acts on the application without activating it. */
export function grantForeground(): void {
  isForegroundGranted = true;
}

export function setApplicationActive(active: boolean): void {
  isForegroundGranted = false;
  if (isActive === active) return;
  isActive = active;
  if (process.platform !== "darwin") return;
  // macOS reports the change in a later task.
  setImmediate(() => {
    if (isActive === active) emitSafely(appEvents, active ? "did-become-active" : "did-resign-active");
  });
}

/** Also shows a hidden application with all its windows. */
export function activateApplication(): void {
  if (areWindowsHidden()) setApplicationHidden(false);
  setApplicationActive(true);
}

export function setOtherApplicationsHidden(hidden: boolean): void {
  for (const window of stackedWindows()) if (window.isForeign) window.setHiddenWithApplication(hidden);
}

/** Puts the application's windows in front of other applications' windows, in their present order. */
export function bringAllToFront(): void {
  for (const window of stackedWindows()) if (!window.isForeign && window.isShown()) raiseWindow(window);
}
