/** Every workspace has this tab without a record of its own. */
export const HOME_TAB_ID = "__home__";

export interface ServerTab {
  readonly id: string;
  readonly title?: string;
  /** What the tab's view loads. */
  readonly url: string;
  /** What the tab was opened with. */
  readonly originalUrl?: string;
  /** Where it navigated to since. */
  readonly currentUrl?: string;
  readonly active?: boolean;
  /** Opened in the background; true until its first title arrives. */
  readonly loadInBackground?: boolean;
  /** Of this run only, never saved. */
  readonly favicon?: string;
}

/** A workspace as the shell shows it. The list order is the side bar order. */
export interface Server {
  readonly id?: string;
  readonly url: string;
  readonly title?: string;
  readonly lastPath?: string;
  readonly userLoggedIn?: boolean;
  readonly subdomain?: string;
  readonly displayUrl?: string;
  readonly isOwner?: boolean;
  readonly chatUsername?: string;
  readonly workspaceId?: number;
  readonly workspaceUserId?: number;
  readonly primaryColor?: string;
  readonly workspaceName?: string;
  readonly logoUrl?: string;
  readonly accountEmail?: string;
  readonly accountUserHash?: string;
  readonly partition?: string;
  readonly serverUrl?: string;
  readonly tabs?: readonly ServerTab[];

  // Of this run only, never saved.
  readonly badge?: "•" | number;
  readonly favicon?: string;
  readonly pageTitle?: string;
  readonly webContentsId?: number;
}
