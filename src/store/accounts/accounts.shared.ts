/**
 * A signed-in account, one per user hash. `refreshToken` stays in the main process and is absent from the
 * copies that pages hold.
 */
export interface StoredAccount {
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly userHash: string;
  readonly email: string;
  /** Milliseconds since the epoch; 0 when unknown. */
  readonly expiresAt: number;
}

/** A sign-in that has tokens but is not committed yet. */
export interface PendingLogin {
  readonly pendingLoginId: string;
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly userHash: string;
  readonly email: string | null;
  readonly expiresAt: number;
  /** Linked accounts of the same sign-in, staged until the commit. */
  readonly accounts?: readonly StoredAccount[];
}

/** A workspace membership of an account. */
export interface WorkspaceEntry {
  readonly serverId: string;
  readonly partition: string;
  readonly subdomain: string;
  readonly workspaceName: string;
  readonly chatUsername: string;
  readonly chatUserId: string;
  readonly domain: string;
  readonly serverUrl: string;
  readonly chatUrl: string;
  readonly displayUrl: string;
  readonly logoUrl: string;
  readonly primaryColor: string;
  readonly accountEmail: string;
  readonly accountUserHash: string;
  readonly workspaceId: number;
  readonly workspaceUserId: number;
  readonly unreadCount: number;
  readonly isOwner: boolean;
}

/** The account slice of the state. */
export interface PalvixState {
  readonly isAuthenticated: boolean;
  readonly accessToken: string | null;
  readonly refreshToken: string | null;
  readonly userHash: string | null;
  readonly email: string | null;
  readonly expiresAt: number | null;
  readonly isLoading: boolean;
  readonly isSyncing: boolean;
  readonly error: string | null;
  readonly workspaces: readonly WorkspaceEntry[];
  readonly hiddenWorkspaceIds: readonly string[];
  readonly hiddenWorkspaces: readonly WorkspaceEntry[];
  readonly accounts: readonly StoredAccount[];
  readonly rootDomain: string;
  readonly pendingLogin: PendingLogin | null;
}
