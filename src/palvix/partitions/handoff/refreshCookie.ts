import type { Cookie, Session } from "electron";
import { MS_PER_SECOND } from "../../../lang/time.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import {
  decodeWorkspaceRefreshTokenMetadata,
  isWorkspaceBrowserRefreshTokenUsable,
} from "../../../palvixProtocol/refreshTokens.shared.ts";
import { REFRESH_TOKEN_COOKIE_NAME } from "../../../palvixProtocol/workspaceSession.shared.ts";
import { getZorbelAuthRootDomainForHostname } from "../../../servers/serviceHosts.shared.ts";

const logger = createLogger("palvix/workspaceSessions");

/** Electron folds repeated `Set-Cookie` headers into one. The comma in an `Expires` date separates nothing. */
const FOLDED_COOKIE_SEPARATOR = /,\s*(?=[^\s;,=]+=)/;
const REFRESH_COOKIE_PAIR = new RegExp(`^${REFRESH_TOKEN_COOKIE_NAME}=([^;,\\s]*)`);
const DOMAIN_ATTRIBUTE = /;\s*domain=/i;

/** True for a cookie that was set with a `Domain` attribute, and is therefore shared with subdomains. */
export function isDomainCookie({ domain }: Cookie): boolean {
  return domain?.startsWith(".") ?? false;
}

/** Returns the refresh cookies visible at `origin` that hold a usable browser token of the account. */
export async function readUsableRefreshCookies(
  session: Session,
  origin: string,
  userHash: string,
): Promise<Cookie[]> {
  const cookies = await session.cookies.get({ url: origin, name: REFRESH_TOKEN_COOKIE_NAME });
  return cookies.filter(({ value }) => isWorkspaceBrowserRefreshTokenUsable(value, userHash));
}

/** Returns the account's browser token among `Set-Cookie` values, unless the choice is ambiguous. */
export function readWorkspaceRefreshTokenFromHeaders(
  headers: readonly string[],
  userHash: string,
): string | undefined {
  const named = headers
    .flatMap((header) => header.split(FOLDED_COOKIE_SEPARATOR))
    .flatMap((cookie) => {
      const token = REFRESH_COOKIE_PAIR.exec(cookie)?.[1];
      return token === undefined ? [] : [{ token, isHostOnly: !DOMAIN_ATTRIBUTE.test(cookie) }];
    });
  const usable = named.filter(({ token }) => isWorkspaceBrowserRefreshTokenUsable(token, userHash));
  const distinctTokens = (cookies: typeof named) => [...new Set(cookies.map(({ token }) => token))];
  const candidates = distinctTokens(usable);
  if (candidates.length === 1) return candidates[0];

  const hostOnly = distinctTokens(usable.filter(({ isHostOnly }) => isHostOnly));
  const counts = { namedCookieCount: named.length, usableCookieCount: candidates.length };
  if (hostOnly.length === 1) {
    logger.warn(
      "Workspace handoff returned multiple usable refresh cookies; using the host-only one",
      counts,
    );
    return hostOnly[0];
  }
  logger.warn("Workspace handoff response had no unique usable refresh cookie", {
    ...counts,
    hostOnlyCandidateCount: hostOnly.length,
    stringHeaderCount: headers.length,
  });
  return undefined;
}

/** Installs nothing if the headers hold no suitable token. The caller's completion check notices that. */
export async function installWorkspaceRefreshTokenFromResponse(
  session: Session,
  targetOrigin: string,
  headers: readonly string[],
  userHash: string,
): Promise<void> {
  const token = readWorkspaceRefreshTokenFromHeaders(headers, userHash);
  if (!token) {
    logger.warn(
      "Handoff response carried no refresh token for this identity; workspace will not stay signed in",
      { headerCount: headers.length, targetOrigin },
    );
    return;
  }
  const { expiresAtMs } = decodeWorkspaceRefreshTokenMetadata(token);
  if (expiresAtMs === null) {
    logger.warn("Handoff refresh token has no decodable expiry; refusing to install", { targetOrigin });
    return;
  }
  await installCanonicalWorkspaceRefreshCookies(session, targetOrigin, token, expiresAtMs);
}

/** Makes `token` the only refresh cookie at the origin: host-only, and hidden from page scripts. */
export async function installCanonicalWorkspaceRefreshCookies(
  { cookies }: Session,
  targetOrigin: string,
  token: string,
  expiresAtMs: number,
): Promise<void> {
  const authRoot = getZorbelAuthRootDomainForHostname(new URL(targetOrigin).hostname);
  if (authRoot) {
    await cookies.remove(targetOrigin, REFRESH_TOKEN_COOKIE_NAME);
    await cookies.remove(`https://${authRoot}`, REFRESH_TOKEN_COOKIE_NAME);
  }
  await cookies.set({
    url: targetOrigin,
    name: REFRESH_TOKEN_COOKIE_NAME,
    value: token,
    path: "/",
    secure: targetOrigin.startsWith("https://"),
    httpOnly: true,
    sameSite: "lax",
    expirationDate: Math.floor(expiresAtMs / MS_PER_SECOND),
  });
}
