// How the web app finds its account: cookies on the workspace's origin, and a query parameter.

/** The name of the origin's account cookie, and the stem of the per-workspace one. */
export const USER_HASH_COOKIE_PREFIX = "zorbel_user_hash";

/** Holds a refresh token with the delivery "browser_cookie". */
export const REFRESH_TOKEN_COOKIE_NAME = "zorbel_refresh_token";

export function buildWorkspaceUserHashCookieName(subdomain: string): string {
  return `${USER_HASH_COOKIE_PREFIX}_${subdomain.trim().toLowerCase()}`;
}

export function isWorkspaceUserHashCookieName(name: string): boolean {
  return name === USER_HASH_COOKIE_PREFIX || name.startsWith(`${USER_HASH_COOKIE_PREFIX}_`);
}

/** Returns the URL that opens a workspace as the given account. Throws if `workspaceChatUrl` is no URL. */
export function buildWorkspaceBootstrapAuthUrl(workspaceChatUrl: string, userHash: string): string {
  const url = new URL("/dashboard", new URL(workspaceChatUrl).origin);
  if (userHash) url.searchParams.set("userhash", userHash);
  return url.href;
}
