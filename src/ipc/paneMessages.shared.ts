/* What the main process asks of a workspace's pane in the root window's page. Each names the workspace first. */

/** Then the tab's address, and `ActivateTabOptions` if there are any. */
export const ACTIVATE_TAB_BY_URL_CHANNEL = "activate-tab-by-url";
/** Then the tab's id. */
export const RELOAD_TAB_CHANNEL = "reload-tab";
/** Then the tab's id. */
export const CLOSE_TAB_CHANNEL = "close-tab";

export interface ActivateTabOptions {
  /** Any chat tab of the workspace will do. */
  readonly matchingMode?: "workspace-chat";
  /** What the tab is to show in the end, where that isn't the address that it is kept under. */
  readonly targetUrl?: string;
  /** The main process has selected the workspace and the tab already. */
  readonly skipStateDispatch?: boolean;
  /** This very tab, of which the page may not have heard yet. */
  readonly existingTabId?: string;
  /** Nothing is selected. */
  readonly background?: true;
}
