/*
 * Signs one account or all accounts out at the user's request. Both actions take the same path:
 * the main process asks for confirmation, the affected workspaces close, the main process signs
 * out, and only its success changes the page's store. The wrappers around `invokeMain` turn a
 * rejected call into a negative result, so the actions branch on a value and need no `catch`.
 * Failure and revocation notices are sent without waiting for them.
 */
import { flushSync } from "react-dom";
import type { DesktopIpcArgs, DesktopIpcResult } from "../../../ipc/contracts.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { findServerByReference, getServerId } from "../../../servers/serverIdentity.shared.ts";
import { currentViewAtom } from "../../../state/settings/currentView.shared.ts";
import { findAccount } from "../../../store/accounts/accountList.shared.ts";
import type { StoredAccount } from "../../../store/accounts/accounts.shared.ts";
import { PALVIX_ACCOUNT_DISCONNECTED, PALVIX_LOGOUT_ALL } from "../../../store/actions.shared.ts";
import { dispatchLocal } from "../../../store/pageStore.shared.ts";
import { desktopStore, getState } from "../../../store/store.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";
import { selectWorkspace, showAccountScreen } from "../pageDispatch.ts";
import { leavingAccountsAtom } from "../serverSelection.ts";
import { collectPartitions } from "../workspaceSync/accountWorkspaces.ts";

const logger = createLogger("ui/accountActions");

type RemoteRevocation = DesktopIpcResult<"palvix/logout-all">["remoteRevocation"];
type SignOutResult = { success: true; remoteRevocation: RemoteRevocation } | { success: false };

/**
 * A failed call counts as a refusal, so an error while asking leaves the user signed in.
 */
async function confirmSignOut(request: DesktopIpcArgs<"palvix/confirm-sign-out">[0]): Promise<boolean> {
  try {
    return (await invokeMain("palvix/confirm-sign-out", request)).confirmed;
  } catch (error) {
    logger.error("Failed to confirm sign-out:", error);
    return false;
  }
}

async function runLogoutAll(): Promise<SignOutResult> {
  try {
    return await invokeMain("palvix/logout-all");
  } catch (error) {
    logger.error("Failed to run main-process logout cleanup:", error);
    return { success: false };
  }
}

/**
 * A `success: false` answer and a rejected call reach the caller in the same form. The store is
 * not touched here, because the caller may change it only after a success.
 */
async function runDisconnect(userHash: string, partitions: string[]): Promise<SignOutResult> {
  try {
    const result = await invokeMain("palvix/disconnect-account", { userHash, partitions });
    if (!result.success) {
      logger.error("Kept renderer account state unchanged because disconnect persistence failed.");
    }
    return result;
  } catch (error) {
    logger.error("Failed to disconnect account in main:", error);
    return { success: false };
  }
}

function reportSignOutFailure(): void {
  invokeMain("palvix/report-sign-out-failure").catch((error) =>
    logger.error("Failed to surface the sign-out failure dialog:", error),
  );
}

function reportRemoteSignOutIncomplete(reason: RemoteRevocation): void {
  if (reason === "complete") return;
  invokeMain("palvix/report-remote-sign-out-incomplete", { reason }).catch((error) =>
    logger.error("Failed to surface the remote sign-out notice:", error),
  );
}

/** Closes the workspaces of the account, or of all, before `signOut` begins. They come back if it fails. */
export async function closeWorkspacesFor(
  userHash: string | null,
  signOut: () => Promise<void>,
): Promise<void> {
  const accounts = desktopStore.get(leavingAccountsAtom);
  // `flushSync` makes React render the closed workspaces before `signOut` starts. The entry is
  // appended, so that sign-outs which overlap keep their own entries; `null` stands for all
  // accounts.
  flushSync(() => desktopStore.set(leavingAccountsAtom, [...accounts, userHash]));
  try {
    await signOut();
  } finally {
    // The list is read again, since other sign-outs may have changed it during the wait. One
    // matching entry goes: `[null, "mara", null]` becomes `["mara", null]`, and the other two
    // sign-outs keep their workspaces closed.
    const remaining = desktopStore.get(leavingAccountsAtom);
    desktopStore.set(leavingAccountsAtom, remaining.toSpliced(remaining.indexOf(userHash), 1));
  }
}

async function logoutAll(): Promise<void> {
  if (!(await confirmSignOut({ scope: "all" }))) return;
  await closeWorkspacesFor(null, async () => {
    const result = await runLogoutAll();
    if (!result.success) return reportSignOutFailure();
    // Dispatched inside the callback, while the workspaces still count as leaving, so that they do
    // not come back for a moment before the store drops them.
    dispatchLocal({ type: PALVIX_LOGOUT_ALL });
    reportRemoteSignOutIncomplete(result.remoteRevocation);
  });
}

async function disconnectAccount(userHash: string, email: string | undefined): Promise<void> {
  if (!(await confirmSignOut({ scope: "account", email: email || userHash }))) return;
  await closeWorkspacesFor(userHash, async () => {
    // Collected while the store still lists the account's servers. The main process and the store
    // action get the same list.
    const partitions = collectPartitions(getState().servers, [userHash]);
    const result = await runDisconnect(userHash, partitions);
    if (!result.success) return reportSignOutFailure();
    dispatchLocal({ type: PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash, partitions } });
    reportRemoteSignOutIncomplete(result.remoteRevocation);
    // Has to follow the dispatch, because it looks for the shown workspace among the servers that
    // remain.
    leaveRemovedWorkspace();
  });
}

function leaveRemovedWorkspace(): void {
  const view = desktopStore.get(currentViewAtom);
  const { servers } = getState();
  // The add-server view and a workspace that still exists stay as they are. Otherwise the first
  // remaining server is shown, or the account screen if there is none.
  if (view === "add-new-server" || findServerByReference(servers, view.url)) return;
  if (servers[0]) selectWorkspace(getServerId(servers[0]));
  else showAccountScreen();
}

/** Both actions ask the user first, and show a dialog if they fail or the service could not be told. */
export function useAccountActions(accounts: readonly StoredAccount[]) {
  return {
    handleLogoutAll: () => void logoutAll(),
    // The list serves only to find the e-mail address. An account that is missing from it can
    // still be disconnected, and the confirmation then names its hash.
    handleDisconnectAccount: (userHash: string) =>
      void disconnectAccount(userHash, findAccount(accounts, userHash)?.email),
  };
}
