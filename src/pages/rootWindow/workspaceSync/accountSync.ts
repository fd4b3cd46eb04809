import { createLogger } from "../../../logging/logger.shared.ts";
import {
  getPalvixApiErrorCode,
  getPalvixApiErrorStatus,
  hasAuthRejectionStatus,
  isDefinitiveAccountRejection,
} from "../../../palvix/api/apiErrors.shared.ts";
import type { PalvixAccountList } from "../../../palvixProtocol/bootstrapAccounts.shared.ts";
import type { LoadedAccount } from "../../../store/accounts/accountList.shared.ts";
import type { PalvixState, WorkspaceEntry } from "../../../store/accounts/accounts.shared.ts";
import { PALVIX_ACCOUNT_DISCONNECTED } from "../../../store/actions.shared.ts";
import { extractLinkedAccounts, getAccounts, resolveAuthSession } from "./accountCalls.ts";
import { collectPartitions } from "./accountWorkspaces.ts";
import { commitAuthActionDurably } from "./durableAuthCommit.ts";
import type { SyncSnapshot } from "./syncSnapshot.ts";
import { collectWorkspaceEntries } from "./workspaceEntries.ts";

const logger = createLogger("palvix/workspaceSync");

/** A sign-in whose session was just confirmed and whose account list was just loaded. */
export interface FreshLogin {
  readonly accessToken: string;
  readonly userHash: string;
  readonly email?: string;
  readonly expiresAt: number;
  readonly accountsResponse: PalvixAccountList;
  readonly pendingLoginId?: string;
}

export interface AccountSyncResult {
  /** The account with its confirmed session, even if its workspaces could not be loaded. */
  readonly refreshedAccount?: LoadedAccount;
  /** The account's previous user hash, if the service answered with another one. */
  readonly renamedFrom?: string;
  /** Undefined if the account was not synced. */
  readonly workspaces?: readonly WorkspaceEntry[];
  readonly hasFailed?: boolean;
}

export function planAccountsToSync(state: PalvixState, freshLogin: FreshLogin | undefined): LoadedAccount[] {
  const planned = new Map<string, LoadedAccount>();
  const plan = (userHash: string, accessToken: string, email?: string | null, expiresAt?: number | null) => {
    if (userHash)
      planned.set(userHash, { userHash, accessToken, email: email ?? "", expiresAt: expiresAt ?? 0 });
  };
  for (const { userHash, accessToken, email, expiresAt } of state.accounts) {
    if (!planned.has(userHash)) plan(userHash, accessToken, email, expiresAt);
  }
  if (state.accessToken && state.userHash)
    plan(state.userHash, state.accessToken, state.email, state.expiresAt);
  if (freshLogin) {
    const { userHash, accessToken, email, expiresAt } = freshLogin;
    plan(userHash, accessToken, email, expiresAt);
    for (const listed of extractLinkedAccounts(freshLogin.accountsResponse)) {
      if (listed.user_hash === userHash) plan(userHash, accessToken, listed.email || email, expiresAt);
      else plan(listed.user_hash, "", listed.email);
    }
  }
  return [...planned.values()];
}

/**
 * Result for an account that was skipped because the snapshot was stale. It counts as a failure because the
 * run may still succeed: the main process can broadcast a refreshed token before it answers with it, which
 * makes the snapshot stale only until the answer arrives.
 */
const SKIPPED: AccountSyncResult = { hasFailed: true };

/** Confirms one account's session and loads its workspaces. Disconnects it if its session has ended. */
export async function syncAccount(
  account: LoadedAccount,
  snapshot: SyncSnapshot,
  freshLogin: FreshLogin | undefined,
): Promise<AccountSyncResult> {
  if (account.userHash === freshLogin?.userHash) {
    return { refreshedAccount: account, ...readWorkspaces(freshLogin.accountsResponse, account) };
  }
  let confirmed: AccountSyncResult = {};
  try {
    const { refreshTokenStatus, accessToken, userHash, expiresAt } = await resolveAuthSession(
      account.accessToken,
      account.userHash,
    );
    const refreshedAccount = { accessToken, userHash, email: account.email, expiresAt };
    if (refreshTokenStatus === "refreshed" && !snapshot.adopt([refreshedAccount])) return SKIPPED;
    confirmed = {
      refreshedAccount,
      renamedFrom: userHash === account.userHash ? undefined : account.userHash,
    };
    return { ...confirmed, ...readWorkspaces(await getAccounts(userHash), refreshedAccount) };
  } catch (error) {
    if (!snapshot.isCurrent()) return SKIPPED;
    if (isDefinitiveAccountRejection(error)) {
      return { hasFailed: !(await disconnectRejectedAccount(account.userHash, snapshot, error)) };
    }
    if (hasAuthRejectionStatus(error)) {
      const status = getPalvixApiErrorStatus(error);
      logger.warn("Transient auth failure syncing account; will retry", { status });
    } else {
      logger.warn("Failed to sync account:", error);
    }
    return { refreshedAccount: confirmed.refreshedAccount, hasFailed: true };
  }
}

/**
 * The service also lists an account that has no workspace. If the account is missing, the answer is incomplete, and
 * must not remove its workspaces and their tabs.
 */
function readWorkspaces(response: PalvixAccountList, { email, userHash }: LoadedAccount): AccountSyncResult {
  const isListed = extractLinkedAccounts(response).some((account) => account.user_hash === userHash);
  if (isListed) return { workspaces: collectWorkspaceEntries(response, email, userHash) };
  logger.warn("Failed to load account workspaces");
  return { hasFailed: true };
}

function buildAccountDisconnectAction(userHash: string, { accountState, servers }: SyncSnapshot) {
  const partitions = collectPartitions([...accountState.workspaces, ...servers], [userHash]);
  return {
    type: PALVIX_ACCOUNT_DISCONNECTED,
    payload: { userHash, ...(partitions.length > 0 && { partitions }) },
  };
}

async function disconnectRejectedAccount(
  userHash: string,
  snapshot: SyncSnapshot,
  rejection: unknown,
): Promise<boolean> {
  if (!(await commitAuthActionDurably(buildAccountDisconnectAction(userHash, snapshot)))) {
    logger.error("Refused to advance renderer after account-disconnect persistence failure");
    return false;
  }
  logger.info("Disconnected account after definitive auth rejection", {
    status: getPalvixApiErrorStatus(rejection),
    code: getPalvixApiErrorCode(rejection),
  });
  return true;
}
