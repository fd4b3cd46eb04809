import type { WebContents } from "electron";
import { markNavigationSelfGuarded } from "../ipc/pageSecurity.ts";
import { createRandomId } from "../lang/randomId.shared.ts";
import { isHttpUrl } from "../lang/urls.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { isInternalWorkspaceUrl } from "../servers/workspaceUrls.shared.ts";
import { openExternal } from "../state/externalProtocols.ts";
import { SERVER_TAB_ADDED } from "../store/actions.shared.ts";
import { dispatch } from "../store/store.shared.ts";

const logger = createLogger("serverView/navigation");

export function isWorkspaceNavigationUrlAllowed(url: string, serverUrl: string): boolean {
  return isInternalWorkspaceUrl(url, { currentServerUrl: serverUrl, allowRootDomainMatches: false });
}

function openInBrowser(url: string): void {
  if (!isHttpUrl(url)) return;
  openExternal(url).catch((error) => logger.warn("Could not open an outside link", error));
}

/** A workspace's view shows its own workspace: links inside it open as tabs, all others in the browser. */
export function guardWorkspaceNavigation(
  contents: WebContents,
  { serverId, serverUrl }: { readonly serverId: string; readonly serverUrl: string },
): void {
  markNavigationSelfGuarded(contents);
  contents.setWindowOpenHandler(({ url, disposition }) => {
    if (isWorkspaceNavigationUrlAllowed(url, serverUrl)) {
      dispatch({
        type: SERVER_TAB_ADDED,
        payload: {
          serverUrl: serverId,
          tabUrl: url,
          tabId: createRandomId(),
          background: disposition === "background-tab",
        },
      });
    } else {
      openInBrowser(url);
    }
    return { action: "deny" };
  });
  contents.on("will-navigate", (event) => {
    if (isWorkspaceNavigationUrlAllowed(event.url, serverUrl)) return;
    event.preventDefault();
    openInBrowser(event.url);
  });
  contents.on("will-redirect", (event) => {
    if (event.isMainFrame && !isWorkspaceNavigationUrlAllowed(event.url, serverUrl)) event.preventDefault();
  });
}
