import { type ChromeScheme, getOsChromeScheme } from "../../rootWindow/chrome.ts";
import { isLiveEntry, type WorkspaceViewEntry } from "./registry.ts";

const APP_BACKGROUND_COLOR: Record<ChromeScheme, string> = { dark: "#131318", light: "#f3f3f1" };

/** Follows the OS theme unless `theme` is "dark" or "light". */
export function getAppBackgroundColor(theme?: string): string {
  return APP_BACKGROUND_COLOR[theme === "dark" || theme === "light" ? theme : getOsChromeScheme()];
}

/** Sets the colour shown until the page paints, to avoid a white flash before each load. */
export function applyWorkspaceBackgroundColor(entry: WorkspaceViewEntry): void {
  const { view, session, serverUrl } = entry;
  const paint = (theme?: string) => view.setBackgroundColor(getAppBackgroundColor(theme));
  paint();
  session.cookies.get({ url: serverUrl, name: "theme" }).then(
    ([cookie]) => {
      if (isLiveEntry(entry)) paint(cookie?.value);
    },
    // Keep the OS theme's colour.
    () => {},
  );
}
