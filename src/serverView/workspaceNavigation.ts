import type { WebContents } from "electron";
import { createRandomId } from "../lang/randomId.shared.ts";
import { isHttpUrl } from "../lang/urls.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { getServerId } from "../servers/serverIdentity.shared.ts";
import { isInternalWorkspaceUrl } from "../servers/workspaceUrls.shared.ts";
import { openExternal } from "../state/externalProtocols.ts";
import { SERVER_TAB_ACTIVATED, SERVER_TAB_ADDED, SIDE_BAR_SERVER_SELECTED } from "../store/actions.shared.ts";
import { dispatch, getState } from "../store/store.shared.ts";
import { askBeforeLosingWork } from "./unsavedWork.ts";
import { endInitialLoadRecoveryForRefusedRedirect } from "./views/initialLoad.ts";

const logger = createLogger("serverView/navigation");

export function isWorkspaceNavigationUrlAllowed(url: string, serverUrl: string): boolean {
  return isInternalWorkspaceUrl(url, { currentServerUrl: serverUrl, allowRootDomainMatches: false });
}

/** In the tab that shows the address already, else in a new one. False when no workspace has it. */
function openInWorkspace(url: string, openerId: string, background: boolean): boolean {
  const owners = getState().servers.filter((server) => isWorkspaceNavigationUrlAllowed(url, server.url));
  // Two accounts may be members of the same workspace.
  const owner = owners.find((server) => getServerId(server) === openerId) ?? owners[0];
  if (!owner) return false;
  const serverUrl = getServerId(owner);
  const shown = owner.tabs?.find((tab) => (tab.currentUrl ?? tab.url) === url);
  if (!shown) {
    const payload = { serverUrl, tabUrl: url, tabId: createRandomId(), background };
    dispatch({ type: SERVER_TAB_ADDED, payload });
  } else if (!background) {
    dispatch({ type: SERVER_TAB_ACTIVATED, payload: { serverUrl, tabId: shown.id } });
  }
  // Last, so that the window turns to the tab and not to whatever the workspace showed before.
  if (!background) dispatch({ type: SIDE_BAR_SERVER_SELECTED, payload: serverUrl });
  return true;
}

function openInBrowser(url: string): void {
  if (!isHttpUrl(url)) return;
  openExternal(url).catch((error) => logger.warn("Could not open an outside link", error));
}

interface GuardedView {
  readonly serverId: string;
  readonly serverUrl: string;
  isShown(): boolean;
}

/** A view shows its own workspace. Links that lead elsewhere open beside it, or in the browser. */
export function guardWorkspaceNavigation(
  contents: WebContents,
  { serverId, serverUrl, isShown }: GuardedView,
): void {
  const openBeside = (url: string, background = false) => {
    // Whatever a page wants that nobody looks at, no person has asked for it.
    if (isShown() && !openInWorkspace(url, serverId, background)) openInBrowser(url);
  };
  /** False for an address of this workspace, to which the page may go itself. */
  const leadsElsewhere = (url: string) => {
    if (isWorkspaceNavigationUrlAllowed(url, serverUrl)) return false;
    openBeside(url);
    return true;
  };
  askBeforeLosingWork(contents, leadsElsewhere);
  contents.setWindowOpenHandler(({ url, disposition }) => {
    openBeside(url, disposition === "background-tab");
    return { action: "deny" };
  });
  contents.on("will-navigate", (event) => {
    if (leadsElsewhere(event.url)) event.preventDefault();
  });
  contents.on("will-redirect", (event) => {
    if (!event.isMainFrame || isWorkspaceNavigationUrlAllowed(event.url, serverUrl)) return;
    event.preventDefault();
    endInitialLoadRecoveryForRefusedRedirect(contents, { reportFailure: true });
  });
}
