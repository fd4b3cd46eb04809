import { openWindows } from "./desktop.ts";

/* macOS: hiding and showing the whole application, as with Command+H. */

let isHidden = false;

export const isApplicationHidden = () => isHidden;

export function setApplicationHidden(hidden: boolean): void {
  isHidden = hidden;
  for (const window of openWindows()) window.setCovered(hidden);
}

/** Showing a window also shows the application, but leaves its other windows hidden. */
export function revealApplication(): void {
  isHidden = false;
}
