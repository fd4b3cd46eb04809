import { openWindows } from "./desktop.ts";

/* macOS: hiding and showing the whole application, as with Command+H. */

let wasHidden = false;

/** False again once a window is shown, which also activates the application. */
export function isApplicationHidden(): boolean {
  return wasHidden && !openWindows().some((window) => window.isShown());
}

export function setApplicationHidden(hidden: boolean): void {
  wasHidden = hidden;
  for (const window of openWindows()) window.setCovered(hidden);
}
