import { type ChromeScheme, getOsChromeScheme } from "../../rootWindow/chrome.ts";
import { isLiveEntry, type WorkspaceViewEntry } from "./registry.ts";

const APP_BACKGROUND_COLOR: Record<ChromeScheme, string> = { dark: "#131318", light: "#f3f3f1" };

/** Sets the colour shown until the page paints, to avoid a white flash before each load. */
export function applyWorkspaceBackgroundColor(entry: WorkspaceViewEntry): void {
  const { view, session, serverUrl } = entry;
  const paint = (theme?: string) => {
    const scheme = theme === "dark" || theme === "light" ? theme : getOsChromeScheme();
    view.setBackgroundColor(APP_BACKGROUND_COLOR[scheme]);
  };
  paint();
  session.cookies.get({ url: serverUrl, name: "theme" }).then(
    ([cookie]) => {
      if (isLiveEntry(entry)) paint(cookie?.value);
    },
    // Keep the OS theme's colour.
    () => {},
  );
}
