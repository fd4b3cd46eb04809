import { createLogger } from "../../../logging/logger.shared.ts";
import { PALVIX_SET_SYNC_STATE } from "../../../store/actions.shared.ts";
import { pageDispatch } from "../pageDispatch.ts";
import type { FreshLogin } from "./accountSync.ts";
import { type SyncRequest, SyncRun } from "./syncRun.ts";
import { SessionRepairBudget } from "./workspaceSeeding.ts";

const logger = createLogger("palvix/workspaceSync");

/** Resolves to true if the sync finished without any failure. Never rejects. */
export type SyncWorkspaces = (
  freshLogin?: FreshLogin,
  options?: Pick<SyncRequest, "deferViewNavigation">,
) => Promise<boolean>;

export interface WorkspaceSync {
  readonly syncWorkspaces: SyncWorkspaces;
  /** The access token of the last sign-in whose sync had no failure, and so needs no second one. */
  readonly lastCleanLoginAccessToken: string | undefined;
}

/**
 * Keeps the store's workspaces in step with the service. One sync runs at a time: a call joins the one in
 * flight, except that a fresh sign-in waits for it and then gets its own.
 */
export function createWorkspaceSync(): WorkspaceSync {
  const repairBudget = new SessionRepairBudget();
  let inFlight: Promise<boolean> | undefined;
  let lastCleanLoginAccessToken: string | undefined;

  async function run(request: SyncRequest): Promise<boolean> {
    try {
      setSyncing(true);
      const isClean = await new SyncRun(request, repairBudget).run().finally(() => setSyncing(false));
      if (isClean && request.freshLogin) lastCleanLoginAccessToken = request.freshLogin.accessToken;
      return isClean;
    } catch (error) {
      logger.error("Critical error during sync:", error);
      return false;
    }
  }

  const syncWorkspaces: SyncWorkspaces = (freshLogin, options) => {
    if (inFlight && freshLogin) return inFlight.then(() => syncWorkspaces(freshLogin, options));
    inFlight ??= run({ freshLogin, ...options }).finally(() => {
      inFlight = undefined;
    });
    return inFlight;
  };

  return {
    syncWorkspaces,
    get lastCleanLoginAccessToken() {
      return lastCleanLoginAccessToken;
    },
  };
}

function setSyncing(isSyncing: boolean): void {
  pageDispatch({ type: PALVIX_SET_SYNC_STATE, payload: { isSyncing } });
}
