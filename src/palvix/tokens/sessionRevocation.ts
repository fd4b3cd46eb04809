import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import {
  buildAccountRefreshLineageKey,
  decodeWorkspaceRefreshTokenMetadata,
} from "../../palvixProtocol/refreshTokens.shared.ts";
import { readPersistedPalvixRevocationJobs } from "../../state/credentials/signInRows.ts";
import { isSignedInOrSigningIn } from "../../store/accounts/accountList.shared.ts";
import type { PalvixState } from "../../store/accounts/accounts.shared.ts";
import {
  type DesktopAction,
  PALVIX_ACCOUNT_DISCONNECTED,
  PALVIX_LOGIN_SUCCEEDED,
  PALVIX_PENDING_LOGIN_CANCELLED,
  PALVIX_PENDING_LOGIN_STARTED,
} from "../../store/actions.shared.ts";
import type { RevocableAccount } from "./revocationRules.ts";

const logger = createLogger("palvix/ipc");

type Session = Pick<RevocableAccount, "userHash" | "refreshToken">;

const TOKEN_DROPPING_TYPES: readonly string[] = [
  PALVIX_PENDING_LOGIN_STARTED,
  PALVIX_PENDING_LOGIN_CANCELLED,
  PALVIX_LOGIN_SUCCEEDED,
  PALVIX_ACCOUNT_DISCONNECTED,
];

/** Says which sessions to revoke on each occasion. A session that several accounts share is revoked for each of them. */
export const sessionsToRevoke = {
  /**
   * A sign-in was answered, completed or cancelled, or an account was removed: the sessions whose tokens are dropped by
   * that, which no later sign-out could end. A session that a linked account still uses is left alone until one of its
   * accounts signs out. Nobody has asked for that yet, and it must not depend on the service whether the linked account
   * stays signed in.
   */
  afterAction({ type, payload }: DesktopAction, before: PalvixState, after: PalvixState): RevocableAccount[] {
    if (!TOKEN_DROPPING_TYPES.includes(type)) return [];
    // A removed account's own sessions were revoked by its sign-out, or the service had already ended them.
    const removed = type === PALVIX_ACCOUNT_DISCONNECTED ? payload.userHash : undefined;
    const used = getCredentialsForRevocation(after);
    return listSessions(before).filter((session) => session.userHash !== removed && !isUsed(session, used));
  },

  /**
   * The user signs out of one account, or of all without a `userHash`: the accounts' `own` sessions, and those through
   * which a linked account would find them again.
   */
  onSignOut(state: PalvixState, userHash?: string): Record<"all" | "own", RevocableAccount[]> {
    const isLeaving = (session: Session) => userHash === undefined || session.userHash === userHash;
    return {
      all: listSessions(state).filter(isLeaving),
      own: getCredentialsForRevocation(state).filter(isLeaving),
    };
  },

  /** The service created a session for a sign-in that was cancelled or can't be saved. */
  ofUnadoptedSignIn: (session: RevocableAccount) => [session, ...readLinkedAccounts(session)],
};

/** Returns every distinct session that the state holds tokens for. */
export function getCredentialsForRevocation(state: PalvixState): RevocableAccount[] {
  const { accounts, pendingLogin } = state;
  const holders = [
    ...accounts,
    state,
    ...(pendingLogin ? [pendingLogin, ...(pendingLogin.accounts ?? [])] : []),
  ];
  const credentials = new Map<string, RevocableAccount>();
  for (const { userHash, accessToken, refreshToken } of holders) {
    if (!userHash || !(accessToken || refreshToken)) continue;
    const key = JSON.stringify([userHash, refreshToken || accessToken]);
    credentials.set(key, {
      userHash,
      accessToken: credentials.get(key)?.accessToken || accessToken || "",
      refreshToken: refreshToken || "",
    });
  }
  return [...credentials.values()];
}

/**
 * Returns the sessions that the accounts use, and those that their tokens have for linked accounts. A linked account
 * that is not signed in has left the session, unless the page has not asked yet who is linked to a pending login.
 */
function listSessions(state: PalvixState): RevocableAccount[] {
  const used = getCredentialsForRevocation(state);
  const linked = used
    .flatMap(readLinkedAccounts)
    .filter(({ userHash }) => isSignedInOrSigningIn(state, userHash));
  return [...used, ...linked, ...(state.pendingLogin ? readLinkedAccounts(state.pendingLogin) : [])];
}

/** Reads from a session's refresh token which other accounts it is for. Each of them has to be revoked by itself. */
function readLinkedAccounts({ userHash, refreshToken }: Session): RevocableAccount[] {
  return decodeWorkspaceRefreshTokenMetadata(refreshToken)
    .userHashes.filter((linked) => linked !== userHash)
    .map((linked) => ({ userHash: linked, refreshToken, accessToken: "" }));
}

function getLineageRoots({ refreshToken }: Session): Set<string> {
  const { identities } = decodeWorkspaceRefreshTokenMetadata(refreshToken);
  return new Set(identities.map(({ lineageRootJti }) => lineageRootJti));
}

/** False only if the refresh tokens prove that the two come from different sign-ins. */
export function mayBeSameSession(left: Session, right: Session): boolean {
  const [leftRoots, rightRoots] = [getLineageRoots(left), getLineageRoots(right)];
  return leftRoots.size === 0 || rightRoots.size === 0 || !leftRoots.isDisjointFrom(rightRoots);
}

const isUsed = (session: Session, accounts: readonly Session[]) =>
  accounts.some((account) => mayBeSameSession(session, account));

/** True if the account's user is signing in again. Removing the account would drop that pending login as well. */
export function isBeingReplaced(account: Session, { pendingLogin }: PalvixState): boolean {
  return pendingLogin?.userHash === account.userHash && !mayBeSameSession(account, pendingLogin);
}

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
    return () => false;
  }
}
