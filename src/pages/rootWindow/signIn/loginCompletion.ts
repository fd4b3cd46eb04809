import { atom } from "jotai/vanilla";
import { omitUndefined } from "../../../lang/records.shared.ts";
import type { PalvixAccountList } from "../../../palvixProtocol/bootstrapAccounts.shared.ts";
import type { Server } from "../../../servers/server.shared.ts";
import { getServerId } from "../../../servers/serverIdentity.shared.ts";
import {
  currentServerAtom,
  currentViewAtom,
  findMatchingServer,
  lastSelectedServerUrlAtom,
} from "../../../state/settings/currentView.shared.ts";
import type { PendingLogin } from "../../../store/accounts/accounts.shared.ts";
import {
  PALVIX_ACCOUNTS_LOADED,
  PALVIX_LOGIN_SUCCEEDED,
  PALVIX_PENDING_LOGIN_UPDATED,
} from "../../../store/actions.shared.ts";
import { dispatchLocal } from "../../../store/pageStore.shared.ts";
import { desktopStore, getState, watch } from "../../../store/store.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";
import { selectWorkspace, showAccountScreen } from "../pageDispatch.ts";
import { extractLinkedAccounts, getAccounts, resolveAuthSession } from "../workspaceSync/accountCalls.ts";
import type { FreshLogin } from "../workspaceSync/accountSync.ts";
import { collectPartitions } from "../workspaceSync/accountWorkspaces.ts";
import { commitAuthActionDurably } from "../workspaceSync/durableAuthCommit.ts";
import type { HomeNavigation } from "../workspaceSync/syncRun.ts";
import type { SyncWorkspaces } from "../workspaceSync/workspaceSync.ts";
import { pauseWorkspaceNetwork, resumeWorkspaceNetwork } from "./networkPause.ts";
import { isAddingAccountAtom } from "./signInTargets.ts";

const LOGIN_SERVER_WAIT_MS = 4000;

/** True while the sign-in screen drives a sign-in, and so completes the pending one itself. */
export const loginFlowActiveAtom = atom(false);

interface Login {
  readonly accessToken: string;
  readonly userHash: string;
  readonly email?: string | null;
  readonly pendingLoginId?: string;
}

interface CompletionOptions {
  /** Checked after every step until the sign-in is committed, and before a workspace is selected. */
  readonly isStale?: () => boolean;
  /** The owner under which the caller paused the workspaces' network. It must resume it after a failure. */
  readonly networkSuspensionOwner?: string;
  /** Defaults to true. */
  readonly selectWorkspace?: boolean;
  /** The id of the workspace on whose own login page the sign-in began. */
  readonly loginPageServerId?: string;
}

/**
 * Takes over the session of a finished browser sign-in. Resolves to false if the caller went stale or the
 * main process refused a step, and rejects if a service call failed.
 */
export type CompleteLogin = (login: Login, options?: CompletionOptions) => Promise<boolean>;

type ConfirmedLogin = FreshLogin & { readonly email: string };

/** Calls for the same pending sign-in share one run, but each shows the destination that its own options ask for. */
export function createLoginCompletion(syncWorkspaces: SyncWorkspaces): CompleteLogin {
  const inFlight = new Map<string, Promise<ConfirmedLogin | undefined>>();

  function run(login: Login, options: CompletionOptions): Promise<ConfirmedLogin | undefined> {
    const id = login.pendingLoginId;
    if (!id) return runLoginCompletion(login, options, syncWorkspaces);
    const completion =
      inFlight.get(id) ??
      runLoginCompletion(login, options, syncWorkspaces).finally(() => inFlight.delete(id));
    inFlight.set(id, completion);
    return completion;
  }

  return async (login, options = {}) => {
    const completed = await run(login, options);
    if (!completed || options.isStale?.()) return false;
    return options.selectWorkspace === false || showDestination(completed, options);
  };
}

/** Resolves to undefined if the sign-in was not committed, or the workspaces' network not resumed. */
async function runLoginCompletion(
  login: Login,
  options: CompletionOptions,
  syncWorkspaces: SyncWorkspaces,
): Promise<ConfirmedLogin | undefined> {
  const { isStale = () => false, networkSuspensionOwner: owner } = options;
  const confirmed = await confirmLogin(login, isStale);
  if (!confirmed) return undefined;

  // A Home view cannot load while its partition is paused, so its navigation waits for the commit.
  const heldBack: HomeNavigation[] = [];
  if (owner) {
    await pauseWorkspaceNetwork(owner, collectSuspensionPartitions(getState().servers, confirmed));
    if (isStale()) return undefined;
  }
  // The sign-in is committed even if the sync fails. The account upkeep then syncs again.
  await syncWorkspaces(confirmed, owner ? { deferViewNavigation: (home) => heldBack.push(home) } : {});
  if (isStale() || !(await commitLogin(confirmed))) return undefined;

  // The account is signed in now. Even if the user has cancelled, its Home views must leave their login pages.
  if (owner && !(await resumeWorkspaceNetwork(owner))) return undefined;
  for (const navigation of heldBack) await invokeMain("wcv/navigate", navigation);
  return confirmed;
}

async function confirmLogin(login: Login, isStale: () => boolean): Promise<ConfirmedLogin | undefined> {
  const { pendingLoginId } = login;
  const session = await resolveAuthSession(login.accessToken, login.userHash, pendingLoginId);
  if (isStale()) return undefined;
  const { accessToken, expiresAt } = session;
  const userHash = login.userHash || session.userHash;

  if (pendingLoginId) {
    const update = { accessToken, email: login.email || null, expiresAt, pendingLoginId, userHash };
    if (!(await invokeMain("palvix/pending-login-update", update)).success) return undefined;
    // The page's copy of a pending sign-in has no refresh token.
    dispatchLocal({ type: PALVIX_PENDING_LOGIN_UPDATED, payload: update as PendingLogin });
    if (isStale()) return undefined;
  }

  const accountsResponse = await getAccounts(session.userHash, pendingLoginId);
  if (isStale()) return undefined;
  if (pendingLoginId) stageLinkedAccounts(accountsResponse, pendingLoginId);
  const account = findListedAccount(accountsResponse, userHash);
  if (!account) throw new Error("Zorbel could not find the signed-in account. Please try again.");
  const email = account.email || login.email || "";
  return { accessToken, userHash, expiresAt, email, accountsResponse, pendingLoginId };
}

/**
 * The main process has staged these accounts and will add them with the commit. The page must do the same, or a
 * linked account whose first refresh fails would be missing from later syncs.
 */
function stageLinkedAccounts(response: PalvixAccountList, pendingLoginId: string): void {
  const accounts = extractLinkedAccounts(response).map(({ user_hash: userHash, email }) => ({
    userHash,
    email,
    accessToken: "",
    expiresAt: 0,
  }));
  dispatchLocal({ type: PALVIX_ACCOUNTS_LOADED, payload: { accounts, pendingLoginId } });
}

function findListedAccount(response: PalvixAccountList, userHash: string) {
  return extractLinkedAccounts(response).find((account) => account.user_hash === userHash);
}

/** Linked accounts share the new session, so their workspaces are paused too. */
function collectSuspensionPartitions(servers: readonly Server[], login: FreshLogin): string[] {
  const linked = extractLinkedAccounts(login.accountsResponse).map((account) => account.user_hash);
  return collectPartitions(servers, [login.userHash, ...linked]);
}

async function commitLogin(login: ConfirmedLogin): Promise<boolean> {
  const { accessToken, userHash, expiresAt, email, pendingLoginId } = login;
  const payload = omitUndefined({ accessToken, userHash, expiresAt, email, pendingLoginId });
  const action = { type: PALVIX_LOGIN_SUCCEEDED, payload } as const;
  if (!pendingLoginId) return commitAuthActionDurably(action);
  const { success } = await invokeMain("palvix/pending-login-commit", { ...payload, pendingLoginId });
  if (success) dispatchLocal(action);
  return success;
}

/**
 * Leaves the sign-in screen, or the login page on which the sign-in began, for a workspace of the account. If the
 * user has left it already, they stay where they are: a sign-in that is retried can complete minutes later, and a
 * link that waited for it has opened by now.
 */
async function showDestination(
  login: FreshLogin,
  { isStale = () => false, loginPageServerId }: CompletionOptions,
): Promise<boolean> {
  const isWaiting = () =>
    desktopStore.get(currentViewAtom) === "add-new-server" || isOnForeignLoginPage(login, loginPageServerId);
  if (!isWaiting()) return true;
  const server = findServerToShow(getState().servers, login.userHash) ?? (await waitForServerOf(login));
  if (isStale()) return false;
  desktopStore.set(isAddingAccountAtom, false);
  if (!isWaiting()) return true;
  if (server) selectWorkspace(getServerId(server));
  else showAccountScreen();
  return true;
}

/** True on the login page of a workspace that none of the signed-in accounts owns. The page would stay as it is. */
function isOnForeignLoginPage({ accountsResponse }: FreshLogin, loginPageServerId?: string): boolean {
  const shown = desktopStore.get(currentServerAtom);
  if (!shown || getServerId(shown) !== loginPageServerId) return false;
  return !extractLinkedAccounts(accountsResponse).some(
    (account) => account.user_hash === shown.accountUserHash,
  );
}

/** Prefers the workspace that the user selected last, which may have asked for this sign-in. */
function findServerToShow(servers: readonly Server[], userHash: string): Server | undefined {
  const own = servers.filter((server) => server.accountUserHash === userHash);
  return findMatchingServer(own, desktopStore.get(lastSelectedServerUrlAtom)) ?? own[0];
}

/**
 * Falls back to the first server of any account if none of this one's appears in time. Resolves to undefined at
 * once for an account without workspaces, which gets the set-up screen.
 */
async function waitForServerOf({ accountsResponse, userHash }: FreshLogin): Promise<Server | undefined> {
  if (!findListedAccount(accountsResponse, userHash)?.workspace_user.length) return undefined;
  const { promise, resolve } = Promise.withResolvers<Server | undefined>();
  const timer = setTimeout(() => resolve(getState().servers[0]), LOGIN_SERVER_WAIT_MS);
  const stopWatching = watch(
    ({ servers }) => findServerToShow(servers, userHash),
    (server) => server && resolve(server),
  );
  return promise.finally(() => {
    clearTimeout(timer);
    stopWatching();
  });
}
