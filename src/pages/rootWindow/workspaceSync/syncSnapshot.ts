import { compareStringsAscending } from "../../../lang/values.shared.ts";
import type { Server } from "../../../servers/server.shared.ts";
import { getServerId } from "../../../servers/serverIdentity.shared.ts";
import { currentViewAtom } from "../../../state/settings/currentView.shared.ts";
import type { LoadedAccount } from "../../../store/accounts/accountList.shared.ts";
import type { PalvixState } from "../../../store/accounts/accounts.shared.ts";
import { palvix } from "../../../store/accounts/accountsReducer.shared.ts";
import { PALVIX_ACCOUNTS_LOADED } from "../../../store/actions.shared.ts";
import { dispatchLocal } from "../../../store/pageStore.shared.ts";
import { desktopStore, getState } from "../../../store/store.shared.ts";

/** Equal for two states that hold the same credentials and hide the same workspaces. */
function authFingerprint(state: PalvixState): string {
  return JSON.stringify({
    rootDomain: state.rootDomain,
    isAuthenticated: state.isAuthenticated,
    activeAccount: [state.userHash ?? "", state.accessToken ?? ""],
    accounts: state.accounts
      .toSorted((left, right) => compareStringsAscending(left.userHash, right.userHash))
      .map(({ userHash, accessToken }) => [userHash, accessToken]),
    hiddenWorkspaceIds: state.hiddenWorkspaceIds.toSorted(),
  });
}

/**
 * The state that a sync started from. The sync publishes its results only while the snapshot is current, so
 * that it cannot bring back the workspaces of an account that was signed out meanwhile.
 */
export class SyncSnapshot {
  readonly servers = getState().servers;
  readonly view = desktopStore.get(currentViewAtom);
  readonly #serversById = new Map(this.servers.map((server) => [getServerId(server), server]));
  readonly #pendingLoginId: string | undefined;
  #accountState = getState().palvix;
  #fingerprint = authFingerprint(this.#accountState);

  /** With a `pendingLoginId`, the snapshot is current only until that sign-in is cancelled. */
  constructor(pendingLoginId?: string) {
    this.#pendingLoginId = pendingLoginId;
  }

  get accountState(): PalvixState {
    return this.#accountState;
  }

  isCurrent(): boolean {
    return this.#matches([this.#fingerprint]);
  }

  isHidden(serverId: string): boolean {
    return this.#accountState.hiddenWorkspaceIds.includes(serverId);
  }

  getServer(serverId: string): Server | undefined {
    return this.#serversById.get(serverId);
  }

  /** Returns the server as it is in the store now, or as it was if it has been removed since. */
  getLatestServer(serverId: string): Server | undefined {
    return getState().servers.find((server) => getServerId(server) === serverId) ?? this.getServer(serverId);
  }

  /**
   * Stores tokens that the sync itself obtained, without making the snapshot stale. The main process may
   * have broadcast them already. Returns false, and stores nothing, if anything else has changed.
   */
  adopt(accounts: readonly LoadedAccount[]): boolean {
    const action = { type: PALVIX_ACCOUNTS_LOADED, payload: { accounts } } as const;
    const candidate = palvix(this.#accountState, action);
    const fingerprint = authFingerprint(candidate);
    if (!this.#matches([this.#fingerprint, fingerprint])) return false;
    this.#accountState = candidate;
    this.#fingerprint = fingerprint;
    dispatchLocal(action);
    return true;
  }

  #matches(fingerprints: readonly string[]): boolean {
    const { palvix: live } = getState();
    const isCancelled = this.#pendingLoginId && live.pendingLogin?.pendingLoginId !== this.#pendingLoginId;
    return !isCancelled && fingerprints.includes(authFingerprint(live));
  }
}
