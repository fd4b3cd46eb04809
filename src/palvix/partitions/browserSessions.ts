/*
 * Exchanges an account's access token for a refresh cookie in an Electron partition, either at a
 * workspace or at the sign-in authority. Both paths check the source and target before any
 * request, then have the mint and exchange repeated until a completion check finds the result in
 * the partition's cookies. The checks differ: a workspace needs a token that was not there before,
 * while the root accepts an older usable one. No state is kept here between calls.
 */
import type { Session } from "electron";
import { decodeWorkspaceRefreshTokenMetadata } from "../../palvixProtocol/refreshTokens.shared.ts";
import {
  isZorbelAuthAuthorityHostname,
  parseWorkspaceServerAuthority,
} from "../../servers/serviceHosts.shared.ts";
import { getWorkspaceSessionTargetOrigin } from "../api/workspaceOrigins.shared.ts";
import { mintAndExchangeHandoff, runHandoffWithTransportRetry } from "./handoff/handoff.ts";
import { ROOT_HANDOFF_MINT_PATH, WORKSPACE_HANDOFF_MINT_PATH } from "./handoff/handoffPaths.ts";
import {
  installCanonicalWorkspaceRefreshCookies,
  readUsableRefreshCookies,
} from "./handoff/refreshCookie.ts";
import { canHydrateSeed, type WorkspaceSessionSeed } from "./sessionSeed.ts";

interface RootSessionSeed {
  readonly accessToken: string;
  readonly authorityOrigin: string;
  readonly userHash: string;
}

/** Signs the partition in at the workspace. Rejects unless a new browser session was installed. */
export async function hydrateWorkspaceBrowserSession(
  session: Session,
  seed: WorkspaceSessionSeed,
): Promise<void> {
  if (!canHydrateSeed(seed)) throw new Error("Workspace browser-session source is incomplete");
  const origin = getWorkspaceSessionTargetOrigin(seed);
  if (!origin) throw new Error("Workspace browser-session target is not trusted");

  const { accessToken, userHash, workspaceId, forceBrowserSessionRepair } = seed;
  // Must be read before the handoff starts, because a token counts as new only if it is missing
  // from this list.
  const earlierTokens = (await readUsableRefreshCookies(session, origin, userHash)).map(({ value }) => value);
  const mintBody = { target_origin: origin, target_user_hash: userHash, target_workspace_id: workspaceId };
  const source = { accessToken, userHash, mintPath: WORKSPACE_HANDOFF_MINT_PATH, mintBody };
  // The completion check also runs after a handoff that threw, so a new token that is visible
  // despite the error still counts as success.
  await runHandoffWithTransportRetry(
    () => mintAndExchangeHandoff(session, origin, source, { sendsCookies: !forceBrowserSessionRepair }),
    () => adoptNewRefreshToken(session, origin, userHash, earlierTokens),
    "Workspace handoff did not install a new browser session",
  );
}

/** If exactly one new token is visible at the origin, installs it canonically and returns true. */
async function adoptNewRefreshToken(
  session: Session,
  origin: string,
  userHash: string,
  earlierTokens: readonly string[],
): Promise<boolean> {
  const usable = await readUsableRefreshCookies(session, origin, userHash);
  const fresh = usable.filter(({ value }) => !earlierTokens.includes(value));
  const hostOnly = fresh.filter(({ domain }) => domain?.toLowerCase() === new URL(origin).hostname);
  // The set collapses cookies that hold the same token. Shared cookies are considered only if
  // there is no host-only one, and two different tokens at the chosen level leave a rival, so
  // nothing is adopted.
  const [token, ...rivals] = new Set((hostOnly.length > 0 ? hostOnly : fresh).map(({ value }) => value));
  if (token === undefined || rivals.length > 0) return false;
  const { expiresAtMs } = decodeWorkspaceRefreshTokenMetadata(token);
  if (expiresAtMs === null) return false;
  await installCanonicalWorkspaceRefreshCookies(session, origin, token, expiresAtMs);
  return true;
}

/** Signs the partition in at the service's sign-in authority, which hosts the onboarding pages. */
export async function hydrateRootBrowserSession(
  session: Session,
  { accessToken, authorityOrigin, userHash }: RootSessionSeed,
): Promise<void> {
  if (!accessToken || !userHash) throw new Error("Root browser-session source is incomplete");
  const authority = parseWorkspaceServerAuthority(authorityOrigin);
  if (!authority || !isZorbelAuthAuthorityHostname(authority.hostname)) {
    throw new Error("Root browser-session target is not trusted");
  }

  const { origin } = authority;
  const mintBody = { target_origin: origin, target_user_hash: userHash };
  const source = { accessToken, userHash, mintPath: ROOT_HANDOFF_MINT_PATH, mintBody };
  await runHandoffWithTransportRetry(
    () => mintAndExchangeHandoff(session, origin, source, { sendsCookies: false }),
    () => hasUsableRootBrowserSession(session, origin, userHash),
    "Root handoff did not install a browser session",
  );
}

/**
 * Counts tokens from before the handoff too, so with one present the root handoff resolves even if
 * its requests failed.
 */
export async function hasUsableRootBrowserSession(
  session: Session,
  authorityOrigin: string,
  userHash: string,
): Promise<boolean> {
  return (await readUsableRefreshCookies(session, authorityOrigin, userHash)).length > 0;
}
