import { MS_PER_SECOND } from "../../lang/time.shared.ts";
import {
  decodeWorkspaceRefreshTokenMetadata,
  isWorkspaceNativeRefreshTokenUsable,
} from "../../palvixProtocol/refreshTokens.shared.ts";
import {
  buildWorkspaceUserHashCookieName,
  USER_HASH_COOKIE_PREFIX,
} from "../../palvixProtocol/workspaceSession.shared.ts";
import { buildWorkspaceSessionOrigins, type WorkspaceLocation } from "./workspaceOrigins.shared.ts";

export const INVALID_WORKSPACE_REFRESH_TOKEN_MESSAGE = "Workspace refresh token is invalid or expired";

/** The argument of `cookies.set`. It has no `domain`, which would share the cookie with subdomains. */
export interface WorkspaceSessionCookieSeed {
  readonly url: string;
  readonly path: "/";
  readonly secure: boolean;
  readonly name: string;
  readonly value: string;
  readonly sameSite: "lax";
  /** Seconds since the epoch. */
  readonly expirationDate: number;
}

/** Returns the cookies that name the workspace's account. They expire with the account's refresh token. */
export function buildWorkspaceSessionCookieSeeds(
  seed: WorkspaceLocation & { readonly userHash: string; readonly refreshToken: string },
): WorkspaceSessionCookieSeed[] {
  const { expiresAtMs } = decodeWorkspaceRefreshTokenMetadata(seed.refreshToken);
  if (expiresAtMs === null || !isWorkspaceNativeRefreshTokenUsable(seed.refreshToken, seed.userHash)) {
    throw new Error(INVALID_WORKSPACE_REFRESH_TOKEN_MESSAGE);
  }
  const names = [USER_HASH_COOKIE_PREFIX, buildWorkspaceUserHashCookieName(seed.subdomain)];
  return buildWorkspaceSessionOrigins(seed).flatMap((url) =>
    names.map((name) => ({
      url,
      path: "/",
      secure: url.startsWith("https://"),
      name,
      value: seed.userHash,
      sameSite: "lax",
      expirationDate: Math.floor(expiresAtMs / MS_PER_SECOND),
    })),
  );
}
