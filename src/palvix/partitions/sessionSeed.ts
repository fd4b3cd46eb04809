/** One workspace to sign in for one account. Only the main process fills in the tokens. */
export interface WorkspaceSessionSeed {
  readonly partition: string;
  readonly workspaceChatUrl: string;
  readonly subdomain: string;
  readonly userHash: string;
  /** The account's native token. It sets the expiry of the user-hash cookies and never enters a partition. */
  readonly refreshToken?: string;
  readonly accessToken?: string;
  readonly workspaceId?: number;
  /** Determines the workspace's regional origin. */
  readonly serverUrl?: string;
  readonly previousWorkspaceOrigins?: readonly string[];
  /** Replaces the partition's browser session even if it looks usable. */
  readonly forceBrowserSessionRepair?: boolean;
}

export type SignedInSeed = WorkspaceSessionSeed & { readonly refreshToken: string };

export interface WorkspaceSeedFailure {
  readonly partition: string;
  /** The cookie whose step failed, or a marker of the step, such as "<workspace-handoff>". */
  readonly cookieName: string;
  readonly message: string;
  /** Set if trying again is pointless. */
  readonly permanent?: true;
}

export interface WorkspaceSeedResult {
  readonly success: boolean;
  readonly failures: readonly WorkspaceSeedFailure[];
}

export function isAddressableSeed(seed: WorkspaceSessionSeed): boolean {
  return Boolean(seed.partition && seed.workspaceChatUrl && seed.subdomain && seed.userHash);
}

export function canHydrateSeed(
  seed: WorkspaceSessionSeed,
): seed is WorkspaceSessionSeed & { accessToken: string; workspaceId: number } {
  const { accessToken, workspaceId = 0 } = seed;
  return Boolean(accessToken) && Number.isSafeInteger(workspaceId) && workspaceId > 0;
}

export function getSeedKey({ partition, userHash }: WorkspaceSessionSeed): string {
  return `${partition}:${userHash}`;
}

export function toSeedResult(failures: readonly WorkspaceSeedFailure[]): WorkspaceSeedResult {
  return { success: failures.length === 0, failures };
}
