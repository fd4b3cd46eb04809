/*
 * Messages from the main process to a workspace's pane in the root window's page. The first argument always
 * identifies the workspace.
 */

/** Further arguments: the tab's URL and optional `ActivateTabOptions`. */
export const ACTIVATE_TAB_BY_URL_CHANNEL = "activate-tab-by-url";
/** Further argument: the tab id. */
export const RELOAD_TAB_CHANNEL = "reload-tab";
/** Further argument: the tab id. */
export const CLOSE_TAB_CHANNEL = "close-tab";

export interface ActivateTabOptions {
  /** Match any of the workspace's chat tabs, not just one with this URL. */
  readonly matchingMode?: "workspace-chat";
  /** The URL to navigate the tab to, if it differs from the URL that identifies the tab. */
  readonly targetUrl?: string;
  /** The main process has already selected the workspace and the tab. */
  readonly skipStateDispatch?: true;
  /** Activate this exact tab, which may not have reached the page's store yet. */
  readonly existingTabId?: string;
  /** Do not select the workspace or the tab. */
  readonly background?: true;
}
