import { type ChromeScheme, getOsChromeScheme } from "../../rootWindow/chrome.ts";
import { isLiveEntry, type WorkspaceViewEntry } from "./registry.ts";

const APP_BACKGROUND_COLOR: Record<ChromeScheme, string> = { dark: "#131318", light: "#f3f3f1" };

/** What a view shows until its page paints. White would flash up before each page that isn't. */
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
    // The system's colour stays.
    () => {},
  );
}
