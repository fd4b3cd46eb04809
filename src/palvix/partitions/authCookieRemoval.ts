/*
 * Finds and deletes refresh-token and user-hash cookies that do not belong in a workspace's
 * partition. The separate removals differ in where they look and what they match: former origins,
 * unusable tokens, domain-wide copies, or every refresh token after a rejection. The start-up
 * purge runs the first three for each distinct seed inside that partition's mutation, and collects
 * failures into a result instead of stopping at the first.
 */
import { type Cookie, type Session, session as sessions } from "electron";
import { settleAllOrThrow } from "../../lang/concurrency.shared.ts";
import { getErrorMessage } from "../../lang/errors.shared.ts";
import { isHttpUrl } from "../../lang/urls.shared.ts";
import { isWorkspaceBrowserRefreshTokenUsable } from "../../palvixProtocol/refreshTokens.shared.ts";
import {
  isWorkspaceUserHashCookieName,
  REFRESH_TOKEN_COOKIE_NAME,
} from "../../palvixProtocol/workspaceSession.shared.ts";
import { buildWorkspaceSessionOrigins } from "../api/workspaceOrigins.shared.ts";
import { isDomainCookie } from "./handoff/refreshCookie.ts";
import { admitWorkspacePartitionIdentity, runWorkspacePartitionMutation } from "./partitionMutations.ts";
import {
  getSeedKey,
  isAddressableSeed,
  toSeedResult,
  type WorkspaceSeedFailure,
  type WorkspaceSeedResult,
  type WorkspaceSessionSeed,
} from "./sessionSeed.ts";
import { getCookieUrl } from "./storage/cookieDetails.ts";

/* Removes authentication cookies that must not be in a workspace's partition. Call inside a mutation. */

const MAX_PREVIOUS_ORIGINS = 16;

function isAuthCookie({ name }: Cookie): boolean {
  return name === REFRESH_TOKEN_COOKIE_NAME || isWorkspaceUserHashCookieName(name);
}

/** Returns the number of cookies removed. */
async function removeVisibleCookies(
  { cookies }: Session,
  origins: readonly string[],
  isUnwanted: (cookie: Cookie) => boolean,
): Promise<number> {
  let count = 0;
  // Origins are handled in turn, each read after the previous removals, so a cookie visible at two
  // of them is not counted twice.
  for (const origin of origins) {
    const unwanted = (await cookies.get({ url: origin })).filter(isUnwanted);
    // Electron removes by URL and name, so the cookie's own path has to be part of the URL: a
    // cookie at `/app` is not addressed by the bare origin.
    await settleAllOrThrow(unwanted.map(({ name, path }) => cookies.remove(origin + (path || "/"), name)));
    count += unwanted.length;
  }
  return count;
}

function getPreviousOrigins(seed: WorkspaceSessionSeed): string[] {
  // The cap comes before the filters, so entries that are dropped later still use up some of the
  // 16 places.
  const urls = (seed.previousWorkspaceOrigins ?? [])
    .slice(0, MAX_PREVIOUS_ORIGINS)
    .filter(isHttpUrl)
    .map((text) => new URL(text));
  const origins = new Set(urls.filter((url) => !url.username && !url.password).map((url) => url.origin));
  // Origins that the workspace still uses are left out; otherwise a valid current sign-in would be
  // deleted along with the old ones.
  return [...origins].filter((origin) => !buildWorkspaceSessionOrigins(seed).includes(origin));
}

export async function removePreviousOriginAuthCookies(
  session: Session,
  seed: WorkspaceSessionSeed,
): Promise<number> {
  // No token is examined here: at a former origin even a usable one is removed.
  return removeVisibleCookies(session, getPreviousOrigins(seed), isAuthCookie);
}

/** Removes native, expired and malformed tokens, and those of other accounts. */
export async function removeNonBrowserWorkspaceRefreshCookies(
  session: Session,
  seed: WorkspaceSessionSeed,
): Promise<number> {
  // User-hash cookies are left alone, since only refresh tokens can be tested for usability.
  const isUnwanted = ({ name, value }: Cookie) =>
    name === REFRESH_TOKEN_COOKIE_NAME && !isWorkspaceBrowserRefreshTokenUsable(value, seed.userHash);
  return removeVisibleCookies(session, buildWorkspaceSessionOrigins(seed), isUnwanted);
}

/** Removes copies that have a `Domain` attribute, which would be sent to other workspaces' hosts too. */
export async function removeSharedDomainAuthCookies(
  { cookies }: Session,
  seed: WorkspaceSessionSeed,
): Promise<number> {
  // One domain cookie can show up at several origins. Keying by its URL and name removes and
  // counts it once.
  const shared = new Map<string, Cookie>();
  for (const origin of buildWorkspaceSessionOrigins(seed)) {
    for (const cookie of (await cookies.get({ url: origin })).filter(isDomainCookie).filter(isAuthCookie)) {
      shared.set(`${getCookieUrl(cookie)} ${cookie.name}`, cookie);
    }
  }
  // The address comes from the cookie's own details, not from the origin at which it was found.
  await settleAllOrThrow(shared.values().map((cookie) => cookies.remove(getCookieUrl(cookie), cookie.name)));
  return shared.size;
}

/** Removes every refresh cookie, however usable it looks, because the service has rejected the session. */
export async function removeRejectedWorkspaceRefreshCookies(
  { cookies }: Session,
  seed: WorkspaceSessionSeed,
): Promise<void> {
  // Removes by name at the root path without reading first, so no count is available.
  await settleAllOrThrow(
    buildWorkspaceSessionOrigins(seed).map((origin) =>
      cookies.remove(`${origin}/`, REFRESH_TOKEN_COOKIE_NAME),
    ),
  );
}

/** Removes stray authentication cookies at start-up, before any page can send them. Needs no tokens. */
export async function purgeInheritedWorkspaceAuthCookies(
  seeds: readonly WorkspaceSessionSeed[],
): Promise<WorkspaceSeedResult> {
  // When seeds share a key, the last one wins; seeds that cannot be addressed are skipped without
  // a failure entry.
  const distinct = new Map(seeds.filter(isAddressableSeed).map((seed) => [getSeedKey(seed), seed]));
  const failures: WorkspaceSeedFailure[] = [];
  await Promise.all(
    distinct.values().map((seed) => {
      const { partition, userHash } = seed;
      admitWorkspacePartitionIdentity(partition, userHash);
      // The catch belongs to one seed, so a partition that fails is recorded while the others
      // carry on.
      return runWorkspacePartitionMutation(partition, () => purgePartition(seed)).catch((error) =>
        failures.push({ partition, cookieName: "<inherited-auth-purge>", message: getErrorMessage(error) }),
      );
    }),
  );
  return toSeedResult(failures);
}

async function purgePartition(seed: WorkspaceSessionSeed): Promise<void> {
  const session = sessions.fromPartition(seed.partition);
  // The awaits run one after another, so each step sees the cookies that the previous one left,
  // and the sum does not count a cookie twice.
  const removedCount =
    (await removePreviousOriginAuthCookies(session, seed)) +
    (await removeNonBrowserWorkspaceRefreshCookies(session, seed)) +
    (await removeSharedDomainAuthCookies(session, seed));
  if (removedCount === 0) return;
  // Writes the removals to disk now; a crash before the next regular write could otherwise bring
  // the cookies back.
  await session.cookies.flushStore();
  session.flushStorageData();
}
