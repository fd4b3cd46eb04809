import type { WebContents } from "electron";
import { isModalOverlayBlockingInput } from "../../rootWindow/overlay/overlayView.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { isActiveWorkspaceTabContents } from "../../workspaceContents/workspaceContents.ts";
import { FindSession, logger } from "./findSession.ts";

/** The application has at most one find bar. */
function createWorkspaceFindBar() {
  let session: FindSession | undefined;
  let installShortcuts: (bar: WebContents) => void = () => {};

  const getSessionFor = (contents: WebContents | undefined) =>
    session?.isOpen && session.target === contents ? session : undefined;

  function closeWorkspaceFindBar(): void {
    const closing = session;
    session = undefined;
    closing?.close();
  }

  function startFindSession(target: WebContents): void {
    closeWorkspaceFindBar();
    const host = getLiveRootWindow();
    if (!host) return;
    session = new FindSession(host, target);
    installShortcuts(session.bar);
    session.start();
  }

  return {
    closeWorkspaceFindBar,

    /** `install` makes the window's shortcuts work while the bar has the focus. */
    setFindBarShortcutInstaller(install: (bar: WebContents) => void): void {
      installShortcuts = install;
    },

    /** Opens the bar over a hosted page. If it is already open there, selects its text. */
    openWorkspaceFindBar(target: WebContents): void {
      // The root page hides a page that has failed to load, and shows an error screen instead.
      if (!isActiveWorkspaceTabContents(target) || isModalOverlayBlockingInput()) return;
      try {
        const open = getSessionFor(target);
        if (open) open.focus();
        else startFindSession(target);
      } catch (error) {
        logger.warn("Could not open the find bar", error);
        closeWorkspaceFindBar();
      }
    },

    closeWorkspaceFindBarUnlessFor(contents: WebContents | undefined): void {
      if (!getSessionFor(contents)) closeWorkspaceFindBar();
    },

    /** Returns the page's find bar if the user was last there, or else the page. */
    getLastFocusedPage: (contents: WebContents) => getSessionFor(contents)?.lastFocused ?? contents,

    repositionWorkspaceFindBarFor: (contents: WebContents) => getSessionFor(contents)?.positionFindBar(),

    /** Call after raising the page's view, which would otherwise cover its bar. */
    raiseWorkspaceFindBarFor: (contents: WebContents) => getSessionFor(contents)?.raise(),
  };
}

export const {
  closeWorkspaceFindBar,
  closeWorkspaceFindBarUnlessFor,
  getLastFocusedPage,
  openWorkspaceFindBar,
  raiseWorkspaceFindBarFor,
  repositionWorkspaceFindBarFor,
  setFindBarShortcutInstaller,
} = createWorkspaceFindBar();
