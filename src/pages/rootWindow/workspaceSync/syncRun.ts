/*
 * Carries out one workspace sync: it syncs the planned accounts in parallel, seeds sessions for
 * the visible workspaces, publishes the new lists, and then adds the workspaces to the store one
 * by one. The snapshot taken at construction ties these steps together, and the run gives up when
 * the accounts no longer match it. Hidden workspaces are listed but neither seeded nor added.
 * Single failures don't end the run, but they make its result false, so that a caller can try
 * again.
 */
import type { DesktopIpcArgs } from "../../../ipc/contracts.shared.ts";
import { omitUndefined } from "../../../lang/records.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { buildWorkspaceBootstrapAuthUrl } from "../../../palvixProtocol/workspaceSession.shared.ts";
import { buildWorkspaceNavigationState, hasLostSession } from "../../../servers/authSurfaces.shared.ts";
import { HOME_TAB_ID, type Server } from "../../../servers/server.shared.ts";
import { currentViewAtom } from "../../../state/settings/currentView.shared.ts";
import type { WorkspaceEntry } from "../../../store/accounts/accounts.shared.ts";
import { PALVIX_ADD_WORKSPACE, PALVIX_WORKSPACES_LOADED } from "../../../store/actions.shared.ts";
import { desktopStore } from "../../../store/store.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";
import { pageDispatch, selectWorkspace } from "../pageDispatch.ts";
import { reconnectTargetAtom } from "../signIn/signInTargets.ts";
import { type AccountSyncResult, type FreshLogin, planAccountsToSync, syncAccount } from "./accountSync.ts";
import { chooseRestoredSelection, chooseSelectionAfterSync } from "./selectionAfterSync.ts";
import { SyncSnapshot } from "./syncSnapshot.ts";
import { type SeedingOutcome, type SessionRepairBudget, seedWorkspaces } from "./workspaceSeeding.ts";

const logger = createLogger("palvix/workspaceSync");

/**
 * The first argument of the main process call, so a deferred navigation can later be sent as it
 * is.
 */
export type HomeNavigation = DesktopIpcArgs<"wcv/navigate">[0];

export interface SyncRequest {
  /** Set during a sign-in. The run then selects no workspace, because `createLoginCompletion` does. */
  readonly freshLogin?: FreshLogin;
  /** Receives the Home navigations in place of the main process. */
  readonly deferViewNavigation?: (navigation: HomeNavigation) => void;
}

/** One pass over all accounts, from their sessions to the workspaces in the store. */
export class SyncRun {
  readonly #request: SyncRequest;
  /**
   * Comes from the caller and is only handed on to the seeding, so one budget can span several
   * runs.
   */
  readonly #repairBudget: SessionRepairBudget;
  readonly #snapshot: SyncSnapshot;
  /** Servers that were signed out and that this run signed in again. */
  readonly #restoredIds = new Set<string>();

  constructor(request: SyncRequest, repairBudget: SessionRepairBudget) {
    this.#request = request;
    // The state is captured here and not in `run`, so a change between the two already makes the
    // run stale.
    this.#snapshot = new SyncSnapshot(request.freshLogin?.pendingLoginId);
    this.#repairBudget = repairBudget;
  }

  /** Resolves to true if nothing failed. Stops with false once the accounts change under it. */
  async run(): Promise<boolean> {
    const snapshot = this.#snapshot;
    const { freshLogin } = this.#request;
    const accounts = planAccountsToSync(snapshot.accountState, freshLogin);
    const results = await Promise.all(accounts.map((account) => syncAccount(account, snapshot, freshLogin)));

    // A fresh sign-in's tokens are stored by its commit, which comes after the sync.
    const refreshed = results.flatMap(({ refreshedAccount }) => refreshedAccount ?? []);
    const wasCurrent = snapshot.isCurrent();
    if (wasCurrent && !freshLogin && refreshed.length > 0) snapshot.adopt(refreshed);
    if (!wasCurrent || !snapshot.isCurrent()) {
      logger.info("Discarding stale workspace sync result (kept refreshed account tokens)");
      return false;
    }

    // An account without a result adds nothing here; `#publishLists` preserves its earlier
    // entries.
    const entries = results.flatMap(({ workspaces }) => workspaces ?? []);
    // `entries` still contains the hidden workspaces, because `#publishLists` needs them for its
    // separate hidden list.
    const visible = entries.filter(({ serverId }) => !snapshot.isHidden(serverId));
    const seeding = await seedWorkspaces(visible, { snapshot, freshLogin, repairBudget: this.#repairBudget });
    if (!snapshot.isCurrent()) {
      logger.info("Discarding stale workspace sync after auth seeding");
      return false;
    }
    let hasFailed = seeding.hasFailed || results.some((result) => result.hasFailed);

    // Read it first: the new lists can remove this workspace.
    const reconnectTarget = desktopStore.get(reconnectTargetAtom);
    this.#publishLists(results, entries);
    for (const entry of visible) {
      // Adding a workspace can wait for a navigation, during which an account may be signed out.
      // Without this check the remaining entries could bring its workspaces back.
      if (!snapshot.isCurrent()) return false;
      try {
        await this.#addWorkspaceFromEntry(entry, seeding);
      } catch (error) {
        logger.error(`Failed to process ${entry.subdomain}`, error);
        // The other workspaces are still added, but the run reports a failure.
        hasFailed = true;
      }
    }
    if (!snapshot.isCurrent()) return false;

    // Must follow the loop, which fills `#restoredIds` and updates the servers that the choice
    // reads.
    const selection = !freshLogin && this.#chooseSelection(visible, reconnectTarget);
    if (selection) selectWorkspace(selection);
    return !hasFailed;
  }

  /** An account that could not be synced keeps its previous workspaces. */
  #publishLists(results: readonly AccountSyncResult[], entries: readonly WorkspaceEntry[]): void {
    const { workspaces, hiddenWorkspaces } = this.#snapshot.accountState;
    // An account counts as synced if it returned a list, even an empty one, which then clears its
    // old entries. After a rename the former hash counts too, or the workspaces would remain under
    // both hashes.
    const syncedUserHashes = results.flatMap(({ workspaces: synced, refreshedAccount, renamedFrom }) =>
      synced ? [refreshedAccount?.userHash, renamedFrom].filter((userHash) => userHash !== undefined) : [],
    );
    const isKept = ({ accountUserHash }: WorkspaceEntry) => !syncedUserHashes.includes(accountUserHash);
    const isHidden = ({ serverId }: WorkspaceEntry) => this.#snapshot.isHidden(serverId);
    // If account A was synced and B failed, A's old entries are dropped in favour of the new ones,
    // while B's come from the snapshot. Entries without an owner are not kept.
    const kept = workspaces.filter((entry) => entry.accountUserHash && isKept(entry));
    pageDispatch({
      type: PALVIX_WORKSPACES_LOADED,
      payload: {
        workspaces: [...kept, ...entries].filter((entry) => !isHidden(entry)),
        hiddenWorkspaces: [...hiddenWorkspaces.filter(isKept), ...entries.filter(isHidden)],
        syncedUserHashes,
      },
    });
  }

  /**
   * Merges an entry with the server already known under its id, stores the result, and reloads its
   * Home tab if the session was renewed and the page needs it.
   */
  async #addWorkspaceFromEntry(entry: WorkspaceEntry, seeding: SeedingOutcome): Promise<void> {
    const { serverId, chatUrl, partition } = entry;
    const existing = this.#snapshot.getLatestServer(serverId);
    const isHydrated = seeding.hydrated.has(partition);
    // Has to be noted before the dispatch below, which marks the server as signed in.
    if (isHydrated && existing?.userLoggedIn === false) this.#restoredIds.add(serverId);

    const navigation = buildWorkspaceNavigationState({
      bootstrapAuthUrl: buildWorkspaceBootstrapAuthUrl(chatUrl, entry.accountUserHash),
      canonicalUrl: chatUrl,
      existingServer: existing,
      workspaceChatUrl: chatUrl,
      workspacePartition: partition,
    });
    // Keep the old `lastPath` and `serverUrl`, by which the next sync recognises that the workspace still needs a
    // repair.
    const unrepaired = seeding.budgetExhausted.has(partition) && {
      lastPath: existing?.lastPath || navigation.lastPath,
      serverUrl: this.#snapshot.getServer(serverId)?.serverUrl || entry.serverUrl,
    };
    // Without a new session the previous value stands. For an unknown server that is undefined,
    // and `omitUndefined` leaves the field out.
    const userLoggedIn = isHydrated || existing?.userLoggedIn;
    // Later spreads win, so the values kept in `unrepaired` replace the new `lastPath` and
    // `serverUrl`.
    const server = omitUndefined({ ...toServer(entry), ...navigation, ...unrepaired, userLoggedIn });
    pageDispatch({ type: PALVIX_ADD_WORKSPACE, payload: { server } });

    // `existing` was read before the dispatch, so this compares the old path with the new one. A
    // workspace that is new to the store needs no renavigation.
    if (!isHydrated || !existing || !needsHomeRenavigation(existing, navigation.lastPath)) return;
    const home = { serverId, tabId: HOME_TAB_ID, url: navigation.lastPath, unlessOccupied: true };
    // A deferred navigation is only handed over, so the run does not wait for it.
    if (this.#request.deferViewNavigation) this.#request.deferViewNavigation(home);
    else await invokeMain("wcv/navigate", home);
  }

  #chooseSelection(visible: readonly WorkspaceEntry[], reconnectTarget?: Server): string | undefined {
    // Uses the view as it is now, not the one in the snapshot, since the user may have moved
    // during the sync.
    return desktopStore.get(currentViewAtom) === "add-new-server"
      ? chooseRestoredSelection(this.#snapshot, this.#restoredIds, reconnectTarget)
      : chooseSelectionAfterSync(this.#snapshot, visible);
  }
}

function needsHomeRenavigation(existing: Server, lastPath: string): boolean {
  // Even an unchanged path must be loaded again if the old server had lost its session.
  return existing.lastPath !== lastPath || hasLostSession(existing);
}

/**
 * Holds only what the entry itself knows. The sign-in state and `lastPath` are added by
 * `#addWorkspaceFromEntry`, and the logo doubles as the favicon.
 */
function toServer(entry: WorkspaceEntry): Server {
  return {
    url: entry.chatUrl,
    id: entry.serverId,
    title: entry.workspaceName,
    subdomain: entry.subdomain,
    displayUrl: entry.displayUrl,
    isOwner: entry.isOwner,
    chatUsername: entry.chatUsername,
    workspaceId: entry.workspaceId,
    workspaceUserId: entry.workspaceUserId,
    primaryColor: entry.primaryColor,
    workspaceName: entry.workspaceName,
    logoUrl: entry.logoUrl,
    favicon: entry.logoUrl,
    accountEmail: entry.accountEmail,
    accountUserHash: entry.accountUserHash,
    partition: entry.partition,
    serverUrl: entry.serverUrl,
  };
}
