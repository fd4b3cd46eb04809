import { getAppBackgroundColor } from "../../rootWindow/chrome.ts";
import { isLiveEntry, type WorkspaceViewEntry } from "./registry.ts";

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
