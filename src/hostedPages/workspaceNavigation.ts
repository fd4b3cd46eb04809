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

/** Keeps a view on its own workspace. Other links open in a tab of their workspace or in the browser. */
export function guardWorkspaceNavigation(
  contents: WebContents,
  { window, serverId, serverUrl }: GuardedView,
): void {
  const openElsewhere = (url: string, background = false) => {
    // A request from a hidden page can't have come from the user.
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
  /** Returns false for this workspace's own URLs. Passes any other to `openElsewhere` and returns true. */
  const divertIfForeign = (url: string) => {
    if (isWorkspaceNavigationUrlAllowed(url, serverUrl)) return false;
    openElsewhere(url);
    return true;
  };
  askBeforeLosingWork(contents, divertIfForeign);
  contents.setWindowOpenHandler(({ url, disposition }) => {
    openElsewhere(url, disposition === "background-tab");
    return { action: "deny" };
  });
  contents.on("will-navigate", (event) => {
    if (divertIfForeign(event.url)) event.preventDefault();
  });
  contents.on("will-redirect", (event) => {
    if (!event.isMainFrame || isWorkspaceNavigationUrlAllowed(event.url, serverUrl)) return;
    event.preventDefault();
    endInitialLoadRecoveryForRefusedRedirect(contents, { reportFailure: true });
  });
}
