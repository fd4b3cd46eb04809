/* Messages from the main process that tell a hosted page how to draw its boundary line. */

/** Carries the window's scheme, "light" or "dark". */
export const WORKSPACE_CHROME_SCHEME_CHANNEL = "workspace:chrome-scheme";

/** Carries true while the side bar's rail is next to the page. */
export const WORKSPACE_RAIL_CHANNEL = "workspace:rail-beside";
