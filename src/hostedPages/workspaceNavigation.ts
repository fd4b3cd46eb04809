import type { BrowserWindow, WebContents } from "electron";
import { isHttpUrl } from "../lang/urls.shared.ts";
import { isWorkspaceNavigationUrlAllowed } from "../servers/workspaceUrls.shared.ts";
import { openInSystemBrowser, routeInternalWorkspaceUrl } from "../serverView/routing/workspaceRouting.ts";
import { getKnownServerUrls } from "../serverView/serverReferences.ts";
import { endInitialLoadRecoveryForRefusedRedirect } from "../serverView/views/initialLoad.ts";
import { isActiveWorkspaceTabContents } from "../workspaceContents/workspaceContents.ts";
import { askBeforeLosingWork } from "./unsavedWork.ts";

const REASON = "guestWebContents.navigation";

interface GuardedView {
  readonly window: BrowserWindow;
  readonly serverId: string;
  readonly serverUrl: string;
}

/** A view shows its own workspace. Links that lead elsewhere open beside it, or in the browser. */
export function guardWorkspaceNavigation(
  contents: WebContents,
  { window, serverId, serverUrl }: GuardedView,
): void {
  const openBeside = (url: string, background = false) => {
    // Whatever a page wants that nobody looks at, no person has asked for it.
    if (!isActiveWorkspaceTabContents(contents)) return;
    if (getKnownServerUrls().some((known) => isWorkspaceNavigationUrlAllowed(url, known))) {
      routeInternalWorkspaceUrl(window, url, {
        preferredServerReference: serverId,
        reason: REASON,
        openInTab: true,
        background,
      });
    } else if (isHttpUrl(url)) {
      void openInSystemBrowser(url, REASON);
    }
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
