import { combineUndos, type Undo } from "../../../lang/undo.shared.ts";
import { isRecord } from "../../../lang/values.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { getServerId } from "../../../servers/serverIdentity.shared.ts";
import { currentViewAtom } from "../../../state/settings/currentView.shared.ts";
import { getSignedInWorkspaceOwners } from "../../../store/accounts/hiddenWorkspaces.shared.ts";
import {
  PALVIX_WORKSPACE_LOGIN_OAUTH_RESULT,
  PALVIX_WORKSPACE_SYNC_REQUESTED,
  SIDE_BAR_RESTORE_SERVER_CLICKED,
} from "../../../store/actions.shared.ts";
import { desktopStore, getState, listen } from "../../../store/store.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";
import { listenToWindow } from "../../kit/windowEvents.ts";
import { selectWorkspace } from "../pageDispatch.ts";
import type { CompleteLogin } from "../signIn/loginCompletion.ts";
import { findServerOfAccount } from "./accountWorkspaces.ts";
import { startWorkspaceSyncLoop } from "./syncLoop.ts";
import type { SyncWorkspaces } from "./workspaceSync.ts";

const logger = createLogger("ui/Shell");

export function retryRevocationsWhenOnline(): Undo {
  return listenToWindow("online", () => {
    invokeMain("palvix/retry-session-revocations").catch((error) =>
      logger.warn("[Shell] Pending remote sign-out will retry later:", error),
    );
  });
}

/**
 * Finishes a sign-in that has its tokens but was not committed, for example because Zorbel quit. Takes the id
 * and not the record: every attempt rotates the record's tokens, and a new loop would forget the back-off.
 */
export function completePendingLogin(pendingLoginId: string, completeLogin: CompleteLogin): Undo {
  const attempt = async () => {
    const { pendingLogin } = getState().palvix;
    if (pendingLogin?.pendingLoginId !== pendingLoginId) return true;
    return completeLogin(pendingLogin).catch((error) => {
      logger.warn("[Shell] Pending Zorbel login completion will retry:", error);
      return false;
    });
  };
  const stop: Undo = startWorkspaceSyncLoop(attempt, () => stop(), { retryAttempt: 0 });
  return stop;
}

/** Completes sign-ins that began on a workspace's own login page. */
export function completeWorkspaceLogins(completeLogin: CompleteLogin): Undo {
  return desktopIpc.on(PALVIX_WORKSPACE_LOGIN_OAUTH_RESULT, (message) => {
    if (!isRecord(message)) return;
    const [accessToken, userHash, email, pendingLoginId, loginPageServerId] = [
      message.accessToken,
      message.userHash,
      message.email,
      message.pendingLoginId,
      message.serverId,
    ].map((value) => (typeof value === "string" ? value : undefined));
    if (!accessToken || !userHash) return;
    completeLogin({ accessToken, userHash, email, pendingLoginId }, { loginPageServerId }).catch((error) =>
      logger.error("[Shell] Failed to complete workspace OAuth login:", error),
    );
  });
}

export function answerSyncRequests(syncWorkspaces: SyncWorkspaces): Undo {
  const restores = new Map<string, Undo>();
  return combineUndos(
    listen(PALVIX_WORKSPACE_SYNC_REQUESTED, ({ payload }) => {
      logger.info("[Shell] Workspace refresh requested by main:", payload.reason);
      void syncWorkspaces();
    }),
    listen(SIDE_BAR_RESTORE_SERVER_CLICKED, ({ payload }) => {
      restores.get(payload)?.();
      restores.set(payload, showRestoredWorkspace(payload, syncWorkspaces));
    }),
    () => {
      for (const stop of restores.values()) stop();
    },
  );
}

/**
 * Syncs until the workspace is back in the side bar, then selects it unless the user has moved on. Giving up
 * earlier would leave it in neither the side bar nor the menu of hidden workspaces.
 */
function showRestoredWorkspace(serverId: string, syncWorkspaces: SyncWorkspaces): Undo {
  const initialView = desktopStore.get(currentViewAtom);
  const isWanted = () => {
    const { palvix } = getState();
    const entry = palvix.workspaces.find((workspace) => workspace.serverId === serverId);
    return entry !== undefined && getSignedInWorkspaceOwners(palvix).has(entry.accountUserHash);
  };
  const isAdded = () => getState().servers.some((server) => getServerId(server) === serverId);
  const attempt = async () => {
    // The first call may join a sync that started before the restore, which is stale now.
    const hasSynced = isWanted() && ((await syncWorkspaces()) || (await syncWorkspaces()));
    return hasSynced || isAdded() || !isWanted();
  };
  const stop: Undo = startWorkspaceSyncLoop(
    attempt,
    () => {
      stop();
      const hasMovedOn = desktopStore.get(currentViewAtom) !== initialView;
      if (isAdded() && isWanted() && !hasMovedOn) selectWorkspace(serverId);
    },
    { retryAttempt: 0 },
  );
  return stop;
}

/** Leaves the set-up screen once the account that was waiting there has its first workspace. */
export function selectFirstWorkspaceOf(userHash: string): void {
  const { palvix, servers } = getState();
  const isWaiting =
    palvix.isAuthenticated &&
    palvix.userHash === userHash &&
    desktopStore.get(currentViewAtom) === "add-new-server";
  const server = isWaiting && findServerOfAccount(servers, userHash);
  if (server) selectWorkspace(getServerId(server));
}
