/*
 * Turns server records into the requests that startup purges, inspects and seeds with, and later
 * into corrections of those records. Each stage is stricter than the last: a cleanup request needs
 * only a complete record, a seedable workspace also a usable refresh token, and a real seed a
 * fresh access token. Once seeding has ended, the plan tells which page each workspace opens on
 * and which actions its record needs. Nothing is dispatched here; the caller does that.
 */
import { tryParseUrl } from "../../../lang/urls.shared.ts";
import { isWorkspaceNativeRefreshTokenUsable } from "../../../palvixProtocol/refreshTokens.shared.ts";
import { isValidatedPalvixAccessSession } from "../../../palvixProtocol/sessionValidation.shared.ts";
import { buildWorkspaceBootstrapAuthUrl } from "../../../palvixProtocol/workspaceSession.shared.ts";
import { buildWorkspaceNavigationState, hasLostSession } from "../../../servers/authSurfaces.shared.ts";
import type { Server } from "../../../servers/server.shared.ts";
import { getServerId } from "../../../servers/serverIdentity.shared.ts";
import { findAccount } from "../../../store/accounts/accountList.shared.ts";
import type { StoredAccount } from "../../../store/accounts/accounts.shared.ts";
import {
  type DesktopAction,
  WORKSPACE_VIEW_DID_NAVIGATE,
  WORKSPACE_VIEW_USER_LOGGED_IN,
} from "../../../store/actions.shared.ts";
import { getWorkspaceSessionTargetOrigin } from "../../api/workspaceOrigins.shared.ts";
import type { WorkspaceSessionSeed } from "../../partitions/sessionSeed.ts";

/** Describes a server's partition for purging and inspection, which need no tokens. */
function buildCleanupRequest(server: Server): WorkspaceSessionSeed | undefined {
  const { partition, subdomain, accountUserHash: userHash, displayUrl, serverUrl, workspaceId } = server;
  const workspaceChatUrl = tryParseUrl(server.url)?.href;
  // A URL that does not parse counts as missing, just like an absent partition, subdomain or
  // account.
  if (!partition || !subdomain || !userHash || !workspaceChatUrl) return undefined;
  // Optional fields are left out entirely rather than set to undefined. A `workspaceId` of 0, -1
  // or 1.5 is dropped this way, and the server can then still be purged but not seeded.
  return {
    partition,
    workspaceChatUrl,
    subdomain,
    userHash,
    ...(displayUrl && { previousWorkspaceOrigins: [displayUrl] }),
    ...(serverUrl && { serverUrl }),
    ...(Number.isSafeInteger(workspaceId) && Number(workspaceId) > 0 && { workspaceId }),
  };
}

export function buildStartupWorkspaceCleanupRequests(servers: readonly Server[]): WorkspaceSessionSeed[] {
  return servers.flatMap((server) => buildCleanupRequest(server) ?? []);
}

/** Returns a seed for each server whose account has a usable refresh token. */
export function buildSeedableWorkspaces(servers: readonly Server[], accounts: readonly StoredAccount[]) {
  return servers.flatMap((server) => {
    const request = buildCleanupRequest(server);
    // Without a request or a `workspaceId` this is undefined, and the next line skips the server.
    const account = request?.workspaceId && findAccount(accounts, request.userHash);
    if (!account || !isWorkspaceNativeRefreshTokenUsable(account.refreshToken, account.userHash)) return [];
    const { accessToken, refreshToken } = account;
    // Decided from the server's record alone, so the shell decision can use it before any cookie
    // is read.
    const forceBrowserSessionRepair = isStartupBrowserSessionRepairForced(server, request);
    return [{ ...request, accessToken, refreshToken, forceBrowserSessionRepair }];
  });
}

export function buildStartupWorkspaceSessionSeeds(
  servers: readonly Server[],
  accounts: readonly StoredAccount[],
): WorkspaceSessionSeed[] {
  // The shell decision uses the unfiltered list because it runs beside the refresh, when access
  // tokens may still be stale. Seeding needs one that is valid now, so an account whose refresh
  // failed is seeded only if its old access token is still fresh.
  return buildSeedableWorkspaces(servers, accounts).filter(({ accessToken, userHash }) =>
    isValidatedPalvixAccessSession(accessToken, userHash, undefined, { fresh: true }),
  );
}

function isStartupBrowserSessionRepairForced(server: Server, workspace: WorkspaceSessionSeed): boolean {
  if (hasLostSession(server)) return true;
  // For a workspace recorded as logged in, a different target origin alone does not force a
  // repair. If `userLoggedIn` is false or not set, it does.
  return server.userLoggedIn !== true && hasRelocatedWorkspaceSessionTargetOrigin(workspace);
}

function hasRelocatedWorkspaceSessionTargetOrigin(workspace: WorkspaceSessionSeed): boolean {
  try {
    const targetOrigin = getWorkspaceSessionTargetOrigin(workspace);
    // An undefined target means that none is known, which does not count as a move.
    return targetOrigin !== undefined && targetOrigin !== new URL(workspace.workspaceChatUrl).origin;
  } catch {
    // An address that cannot be resolved is no proof of a move, so no repair is forced.
    return false;
  }
}

export interface HydratedWorkspace {
  readonly serverId: string;
  /** The page that the workspace opens on. */
  readonly lastPath: string;
  readonly hadLostSession: boolean;
  /** Store actions that correct the workspace's record. */
  readonly actions: readonly DesktopAction[];
}

/** Decides how freshly signed-in workspaces leave their sign-in pages. */
export function planHydratedStartupWorkspaces(
  servers: readonly Server[],
  hydratedPartitions: ReadonlySet<string>,
): HydratedWorkspace[] {
  return servers.flatMap((server) => {
    const { partition, accountUserHash } = server;
    // Keeps only workspaces that were really signed in; moving another off its login page would
    // leave it without a session.
    if (!partition || !accountUserHash || !hydratedPartitions.has(partition)) return [];
    const { lastPath } = buildWorkspaceNavigationState({
      bootstrapAuthUrl: buildWorkspaceBootstrapAuthUrl(server.url, accountUserHash),
      canonicalUrl: server.url,
      existingServer: server,
      workspaceChatUrl: server.url,
      workspacePartition: partition,
    });
    const serverId = getServerId(server);
    const actions: DesktopAction[] = [];
    // Actions are added only for what differs. A server with the right `lastPath` but
    // `userLoggedIn` false gets one action, and one that is already correct gets none.
    if (lastPath !== server.lastPath)
      actions.push({ type: WORKSPACE_VIEW_DID_NAVIGATE, payload: { url: serverId, pageUrl: lastPath } });
    if (server.userLoggedIn !== true)
      actions.push({ type: WORKSPACE_VIEW_USER_LOGGED_IN, payload: { url: serverId, userLoggedIn: true } });
    // `hadLostSession` is taken from the record as it was before the actions, since the caller
    // needs the old state to know whether an open page may still show the login.
    return { serverId, lastPath, hadLostSession: hasLostSession(server), actions };
  });
}
