/** Every workspace has a home tab. It has no record in `tabs`. */
export const HOME_TAB_ID = "__home__";

export interface ServerTab {
  readonly id: string;
  readonly title?: string;
  /** The URL of the tab's first page: `originalUrl` until that has loaded, then where it led. */
  readonly url: string;
  /** The URL that the tab was opened with. */
  readonly originalUrl?: string;
  /** The URL that the tab last navigated to. */
  readonly currentUrl?: string;
  readonly active?: boolean;
  /** Opened in the background; true until its first title arrives. */
  readonly loadInBackground?: boolean;
  /** Transient, never persisted. */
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

  // Transient, never persisted.
  readonly badge?: "•" | number;
  readonly favicon?: string;
  readonly pageTitle?: string;
  readonly webContentsId?: number;
}
