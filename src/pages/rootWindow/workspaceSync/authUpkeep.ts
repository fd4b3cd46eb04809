/*
 * Keeps a signed-in session usable by turning account state into at most one background activity.
 * With an access token it runs a sync loop, unless that token is already synced and no workspace
 * is signed out. Without one it asks the main process about a refresh credential, then either
 * syncs or signs out. The synced token and the retry count outlive single evaluations, so the
 * caller must undo one evaluation before starting the next.
 */
import type { Undo } from "../../../lang/undo.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { getServerId } from "../../../servers/serverIdentity.shared.ts";
import type { PalvixState } from "../../../store/accounts/accounts.shared.ts";
import { PALVIX_ACCOUNT_DISCONNECTED, PALVIX_LOGOUT } from "../../../store/actions.shared.ts";
import type { RootState } from "../../../store/rootState.shared.ts";
import { getState } from "../../../store/store.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";
import { commitAuthActionDurably } from "./durableAuthCommit.ts";
import { RETRY_BASE_MS, type RetryState, startWorkspaceSyncLoop } from "./syncLoop.ts";
import type { WorkspaceSync } from "./workspaceSync.ts";

const logger = createLogger("ui/Shell");

const NONE_SIGNED_OUT = "[]";

/**
 * `userHash`, `rootDomain` and `pendingLogin` are included because `#checkRefreshAuthority`
 * compares them with the live state to notice a changed session.
 */
export interface AuthUpkeepInputs
  extends Pick<PalvixState, "isAuthenticated" | "accessToken" | "userHash" | "rootDomain" | "pendingLogin"> {
  /** Changes whenever a workspace loses or regains its session. */
  readonly signedOutKey: string;
}

export function selectAuthUpkeepInputs({ palvix, servers }: RootState): AuthUpkeepInputs {
  const { isAuthenticated, accessToken, userHash, rootDomain, pendingLogin } = palvix;
  // Only an explicit `false` counts as signed out; an undefined `userLoggedIn` does not.
  const signedOutIds = servers.filter((server) => server.userLoggedIn === false).map(getServerId);
  // Sorting keeps the key equal when servers are merely reordered: "b", "a" and "a", "b" both give
  // `["a","b"]`.
  const signedOutKey = JSON.stringify(signedOutIds.sort());
  return { isAuthenticated, accessToken, userHash, rootDomain, pendingLogin, signedOutKey };
}

/** Syncs once for each access token, and once more whenever a workspace loses its session. */
export class AuthUpkeep {
  readonly #sync: WorkspaceSync;
  readonly #retry: RetryState = { retryAttempt: 0 };
  /** The access token that was last synced without a failure. */
  #syncedToken: string | undefined;

  constructor(sync: WorkspaceSync) {
    this.#sync = sync;
  }

  /** Call whenever the inputs change, after undoing the previous call. */
  evaluate(inputs: AuthUpkeepInputs): Undo | undefined {
    const { isAuthenticated, accessToken, signedOutKey } = inputs;
    if (!isAuthenticated) this.#retry.retryAttempt = 0;
    if (!isAuthenticated || !accessToken) {
      // Forgetting the token makes the next one sync, even if it is the same as before.
      this.#syncedToken = undefined;
      return isAuthenticated ? this.#checkRefreshAuthority(inputs) : undefined;
    }

    const hasSignedOutWorkspace = signedOutKey !== NONE_SIGNED_OUT;
    // A clean sign-in has already synced this token, so it is recorded as done. A signed-out
    // workspace still forces a sync.
    if (!hasSignedOutWorkspace && accessToken === this.#sync.lastCleanLoginAccessToken) {
      this.#syncedToken = accessToken;
    }
    // The loop asks this again on each attempt. After a success, an 'online' event then syncs
    // again only if a workspace was signed out in these inputs.
    const isInSync = () => !hasSignedOutWorkspace && this.#syncedToken === accessToken;
    if (isInSync()) return undefined;
    return startWorkspaceSyncLoop(
      async () => isInSync() || this.#sync.syncWorkspaces(),
      () => {
        this.#syncedToken = accessToken;
      },
      this.#retry,
    );
  }

  /** Without an access token the session depends on a refresh token, which only the main process can see. */
  #checkRefreshAuthority({ userHash, rootDomain, pendingLogin }: AuthUpkeepInputs): Undo {
    let isStopped = false;
    let stopLoop: Undo | undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    // Checked again after each wait, because a sign-in, an account switch or an undo may have
    // happened meanwhile, and the old answer must not sign out the new session.
    const applies = () => {
      const live = getState().palvix;
      const isSameSession =
        live.userHash === userHash && live.rootDomain === rootDomain && live.pendingLogin === pendingLogin;
      return !isStopped && isSameSession && live.isAuthenticated && !live.accessToken;
    };
    const signOut = async () => {
      if (!applies()) return;
      const action = userHash
        ? { type: PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash } }
        : { type: PALVIX_LOGOUT };
      // A failed commit leaves the page signed in and is retried after a fixed 5 seconds, without
      // back-off, for as long as the same session lacks a token.
      if ((await commitAuthActionDurably(action)) || !applies()) return;
      logger.error("[Shell] Kept renderer auth unchanged because logout persistence failed.");
      timer = setTimeout(signOut, RETRY_BASE_MS);
    };

    invokeMain("palvix/has-refresh-authority").then(
      ({ hasRefreshAuthority }) => {
        if (!applies()) return;
        if (hasRefreshAuthority) {
          // There is no token to record on success. The shared retry state carries the back-off
          // over to the loop that starts once a token arrives.
          stopLoop = startWorkspaceSyncLoop(this.#sync.syncWorkspaces, () => {}, this.#retry);
          return;
        }
        logger.warn("[Shell] Authenticated but main holds no refresh credential. Logging out.");
        void signOut();
      },
      (error) => logger.warn("[Shell] Could not confirm refresh authority; keeping the session:", error),
    );
    return () => {
      isStopped = true;
      stopLoop?.();
      clearTimeout(timer);
    };
  }
}
