import { type Session, session as sessions } from "electron";
import { getErrorMessage } from "../../lang/errors.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { REFRESH_TOKEN_COOKIE_NAME } from "../../palvixProtocol/workspaceSession.shared.ts";
import {
  buildWorkspaceSessionOrigins,
  getWorkspaceSessionTargetOrigin,
} from "../api/workspaceOrigins.shared.ts";
import { isDomainCookie, readUsableRefreshCookies } from "./handoff/refreshCookie.ts";
import { isAddressableSeed, type WorkspaceSeedFailure, type WorkspaceSessionSeed } from "./sessionSeed.ts";

const logger = createLogger("palvix/workspaceSessions");

interface ExistingBrowserAuth {
  /** A usable token of the account, held as a host cookie at the target origin. Absent if a read failed. */
  readonly existingRefreshToken?: string;
  /** True if the only usable token is at another of the workspace's origins, as after a move to a region. */
  readonly staleOriginRefreshToken: boolean;
}

const NO_BROWSER_AUTH: ExistingBrowserAuth = { staleOriginRefreshToken: false };

/** Never rejects: a failure is appended to `failures`, and the partition then counts as not signed in. */
export async function inspectExistingBrowserAuth(
  session: Session,
  seed: WorkspaceSessionSeed,
  failures: WorkspaceSeedFailure[],
): Promise<ExistingBrowserAuth> {
  const { partition } = seed;
  const fail = (message: string) =>
    failures.push({ partition, cookieName: REFRESH_TOKEN_COOKIE_NAME, message });
  try {
    return await getBestExistingBrowserRefreshToken(session, seed, fail);
  } catch (error) {
    const message = getErrorMessage(error);
    fail(message);
    logger.warn("Failed to inspect existing auth cookies", { partition, message });
    return NO_BROWSER_AUTH;
  }
}

async function getBestExistingBrowserRefreshToken(
  session: Session,
  seed: WorkspaceSessionSeed,
  onReadFailure: (message: string) => void,
): Promise<ExistingBrowserAuth> {
  const target = getWorkspaceSessionTargetOrigin(seed);
  if (!target) return NO_BROWSER_AUTH;
  const read = (origin: string) => readUsableRefreshCookies(session, origin, seed.userHash);
  try {
    const existing = (await read(target)).find((cookie) => !isDomainCookie(cookie));
    if (existing) return { existingRefreshToken: existing.value, staleOriginRefreshToken: false };
  } catch (error) {
    onReadFailure(`${target}: ${getErrorMessage(error)}`);
    return NO_BROWSER_AUTH;
  }
  const otherOrigins = buildWorkspaceSessionOrigins(seed).filter((origin) => origin !== target);
  const elsewhere = await Promise.all(otherOrigins.map((origin) => read(origin).catch(() => [])));
  return { staleOriginRefreshToken: elsewhere.flat().length > 0 };
}

/** Returns the partitions that need a handoff. It only reads, so it does not wait in the mutation queue. */
export async function inspectStartupBrowserSessions(
  seeds: readonly WorkspaceSessionSeed[],
): Promise<Set<string>> {
  const needingHandoff = new Set<string>();
  await Promise.all(
    seeds.filter(isAddressableSeed).map(async (seed) => {
      const auth = await inspectExistingBrowserAuth(sessions.fromPartition(seed.partition), seed, []);
      if (!auth.existingRefreshToken) needingHandoff.add(seed.partition);
    }),
  );
  return needingHandoff;
}
