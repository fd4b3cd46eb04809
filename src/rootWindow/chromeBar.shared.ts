import { getProcessInformation } from "../lang/processInformation.shared.ts";

/** Height of the bar at the top of the root page. On Windows it also contains the caption buttons. */
export const CHROME_BAR_HEIGHT = getProcessInformation().platform === "win32" ? 40 : 38;

export const SIDEBAR_RAIL_WIDTH = 48;
export const SIDEBAR_TOGGLE_DURATION_MS = 140;
export const SIDEBAR_TOGGLE_EASING = "ease-in-out";
export const APP_SURFACE_CORNER_RADIUS = 12;

/** Tells the root page to focus the selected tab. */
export const FOCUS_CHROME_BAR_CHANNEL = "chrome-bar/focus";

const FIRST_WINDOWS_BUILD_WITH_BACKDROP = 22_621;

export function supportsWindowsBackdropMaterial(platform: string, systemVersion: string): boolean {
  const [major, , build = 0] = systemVersion.split(".").map(Number);
  return (
    platform === "win32" &&
    major === 10 &&
    Number.isInteger(build) &&
    build >= FIRST_WINDOWS_BUILD_WITH_BACKDROP
  );
}
