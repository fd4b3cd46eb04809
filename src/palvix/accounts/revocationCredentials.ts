/*
 * Lists the sessions behind the accounts in the state, and tells which of them a pending
 * revocation job already covers. The first function merges the copies of a session that the top
 * level of the state, its account list and a pending login may hold. The second loads the queue
 * once and returns a check over that snapshot, so jobs queued later go unseen until it is called
 * again.
 */
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { buildAccountRefreshLineageKey } from "../../palvixProtocol/refreshTokens.shared.ts";
import { readPersistedPalvixRevocationJobs } from "../../state/credentials/signInRows.ts";
import type { PalvixState, StoredAccount } from "../../store/accounts/accounts.shared.ts";

const logger = createLogger("palvix/ipc");

/** Returns every distinct session that the state holds tokens for, optionally of one user only. */
export function getCredentialsForRevocation(state: PalvixState, onlyUserHash?: string): StoredAccount[] {
  const { accounts, pendingLogin } = state;
  const holders = [
    ...accounts,
    state,
    ...(pendingLogin ? [pendingLogin, ...(pendingLogin.accounts ?? [])] : []),
  ];
  const credentials = new Map<string, StoredAccount>();
  for (const { userHash, accessToken, refreshToken, email, expiresAt } of holders) {
    if (!userHash || !(accessToken || refreshToken)) continue;
    if (onlyUserHash !== undefined && userHash !== onlyUserHash) continue;
    // The refresh token identifies a session, and the access token counts only without one. Copies
    // (u, R, A1) and (u, R, no access token) share a key and merge into one entry with A1.
    const key = JSON.stringify([userHash, refreshToken || "", refreshToken ? "" : accessToken]);
    const known = credentials.get(key);
    credentials.set(key, {
      userHash,
      accessToken: known?.accessToken || accessToken || "",
      refreshToken: refreshToken || "",
      email: known?.email || email || "",
      expiresAt: Math.max(known?.expiresAt ?? 0, expiresAt ?? 0),
    });
  }
  return [...credentials.values()];
}

type Session = Pick<StoredAccount, "userHash" | "refreshToken">;

/** Reads the revocation queue. The returned check is true for a session that a queued job will end. */
export function readQueuedSignOuts(): (session: Session) => boolean {
  const toKey = ({ userHash, refreshToken }: Session) =>
    `${userHash}\0${buildAccountRefreshLineageKey(refreshToken)}`;
  try {
    const jobs = readPersistedPalvixRevocationJobs().filter(
      (job) => job.refreshToken && job.status === "pending",
    );
    const queued = new Set(jobs.map(toKey));
    return (session) => queued.size > 0 && queued.has(toKey(session));
  } catch (error) {
    logger.warn("Could not read the queued sign-outs", errorLogFields(error));
    // With an unreadable queue, no session counts as queued.
    return () => false;
  }
}
