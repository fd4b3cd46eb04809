/*
 * Restores workspace sessions at startup while holding the shell back no longer than needed. The
 * exported entry point starts the restore without awaiting it, then races its decision, and if
 * necessary its end, against one deadline. The restore purges inherited cookies and refreshes
 * accounts side by side, then seeds the workspaces and corrects their records. The two sides share
 * a `RestoreProgress`: the restore reports its decision through it, and the entry point marks
 * there that the shell has started, which limits what the restore may still move.
 */
import { getErrorMessage } from "../../../lang/errors.shared.ts";
import { waitAtMost } from "../../../lang/waitAtMost.ts";
import { createLogger, errorLogFields } from "../../../logging/logger.shared.ts";
import { getLiveRootWindow } from "../../../rootWindow/rootWindow.ts";
import { HOME_TAB_ID, type Server } from "../../../servers/server.shared.ts";
import { navigateView } from "../../../serverView/viewRequestHandlers.ts";
import { getServerTabContents } from "../../../serverView/views/registry.ts";
import type { StoredAccount } from "../../../store/accounts/accounts.shared.ts";
import { dispatch, getState } from "../../../store/store.shared.ts";
import { purgeInheritedWorkspaceAuthCookies } from "../../partitions/authCookieRemoval.ts";
import { seedWorkspaceAuthSessions } from "../../partitions/seeding.ts";
import type { WorkspaceSessionSeed } from "../../partitions/sessionSeed.ts";
import { captureAuthorities } from "../mainCredentials.ts";
import { finishInterruptedSignOuts } from "../signOut.ts";
import { decideStartupShellWait, type StartupShellWaitDecision, waitDecision } from "./shellWait.ts";
import { refreshPersistedAccountsBeforeWorkspaceHydration } from "./startupRefresh.ts";
import {
  buildStartupWorkspaceCleanupRequests,
  buildStartupWorkspaceSessionSeeds,
  type HydratedWorkspace,
  planHydratedStartupWorkspaces,
} from "./startupSeeds.ts";

const logger = createLogger("palvix/seedOnStartup");

/** The longest that the shell waits for sessions to be restored. */
const PRE_SHELL_SEED_DEADLINE_MS = 8000;

interface RestoreProgress {
  isShellStarted: boolean;
  /** Only the first call counts. */
  decideShellWait(decision: StartupShellWaitDecision): void;
}

/** Never rejects. */
let backgroundSeeding: Promise<void> = Promise.resolve();

/**
 * Refreshes the stored accounts and signs their workspaces in. Resolves when the shell may start, which is
 * at once if the selected workspace still has its session; the rest then continues in the background.
 */
export async function seedWorkspaceCookiesFromPersistedState(): Promise<void> {
  const decided = Promise.withResolvers<StartupShellWaitDecision>();
  const deadline = Promise.withResolvers<"deadline">();
  // The third argument is passed to `resolve`, so the promise yields "deadline". The timer covers
  // both races below: if the decision takes 3 s, at most 5 s are left for seeding.
  const timer = setTimeout(deadline.resolve, PRE_SHELL_SEED_DEADLINE_MS, "deadline");
  const progress: RestoreProgress = { isShellStarted: false, decideShellWait: decided.resolve };
  // Kept in the module so that others can wait for it. The `finally` settles the decision if the
  // restore failed before making one; otherwise the shell would be held until the deadline. After
  // an earlier decision it has no effect.
  backgroundSeeding = seedWorkspaceCookiesBeforeShell(progress)
    .catch((error) =>
      logger.warn("Background workspace session restore failed", { message: getErrorMessage(error) }),
    )
    .finally(() => decided.resolve(waitDecision("no-workspace-to-check")));

  const decision = await Promise.race([decided.promise, deadline.promise]);
  if (decision !== "deadline") logDecision(decision);
  const mustWait = decision === "deadline" || decision.waitForSeeding;
  // If the deadline has already won the first race it wins again here, because it is settled and
  // listed first, so the warning is logged and the shell starts at once.
  if (mustWait && (await Promise.race([deadline.promise, backgroundSeeding])) === "deadline") {
    logger.warn("Workspace sessions are still being restored; continuing startup without waiting");
  }
  // From here on the restore treats a workspace whose session it did not repair as possibly in
  // use.
  progress.isShellStarted = true;
  clearTimeout(timer);
}

/** Resolves when the restore has ended, or after `timeoutMs`. */
export function waitForBackgroundWorkspaceSeeding(timeoutMs: number): Promise<void> {
  return waitAtMost(backgroundSeeding, timeoutMs);
}

function logDecision(decision: StartupShellWaitDecision): void {
  const { reason, checkedCount: checkedWorkspaces, selectedOnly: selectedWorkspaceOnly } = decision;
  const fields = { reason, checkedWorkspaces, selectedWorkspaceOnly };
  if (decision.waitForSeeding) {
    logger.info("Waiting for workspace session seeding before starting the shell", {
      path: "wait",
      ...fields,
      workspacesNeedingHandoff: decision.needingHandoffCount,
    });
  } else {
    logger.info(
      "Workspace sessions are usable; starting the shell while refresh and seeding finish in the background",
      {
        path: "fast",
        ...fields,
      },
    );
  }
}

async function seedWorkspaceCookiesBeforeShell(progress: RestoreProgress): Promise<void> {
  // The state is read only after this, so the restore works with the accounts and servers that the
  // finished sign-outs leave.
  await finishInterruptedSignOuts();
  const { servers, palvix } = getState();
  // Captured before any request is sent, so that an account whose sign-in changes meanwhile can be
  // dropped below.
  const ownsAuthAuthority = captureAuthorities(palvix.accounts);
  // The shell decision does not wait for the refresh. Seeding waits for both, so the purge cannot
  // remove cookies that seeding has just written.
  const [, refreshed] = await Promise.all([
    purgeAndDecide(servers, palvix.accounts).then(progress.decideShellWait),
    refreshPersistedAccountsBeforeWorkspaceHydration(palvix.accounts),
  ]);
  const accounts = refreshed.filter(({ userHash }) => ownsAuthAuthority(userHash));
  const seeds = buildStartupWorkspaceSessionSeeds(servers, accounts);
  // Also ends here if no account got a fresh access token, for example when offline.
  if (seeds.length === 0) return;
  try {
    await seedAndFixNavigation(seeds, progress);
  } catch (error) {
    logger.warn("Failed to pre-seed workspace cookies", { message: getErrorMessage(error) });
  }
}

async function purgeAndDecide(servers: readonly Server[], accounts: readonly StoredAccount[]) {
  if (servers.length === 0) return waitDecision("no-workspace-to-check");
  const { success, failures } = await purgeInheritedWorkspaceAuthCookies(
    buildStartupWorkspaceCleanupRequests(servers),
  );
  if (!success) logger.warn("Some inherited workspace auth cookies could not be purged", { failures });
  // Decided after the purge, so that inherited cookies are not mistaken for a working session.
  return decideStartupShellWait(servers, accounts);
}

async function seedAndFixNavigation(
  seeds: readonly WorkspaceSessionSeed[],
  progress: RestoreProgress,
): Promise<void> {
  const repaired = new Set<string>();
  const { success, failures } = await seedWorkspaceAuthSessions(seeds, {
    onBrowserSessionRepaired: (partition) => void repaired.add(partition),
  });
  // Once the shell runs, a workspace whose session was left alone may be in use and must not be moved.
  const reported = progress.isShellStarted ? repaired : new Set(seeds.map(({ partition }) => partition));
  // With seeds A, B and C, where A was repaired and C failed, this gives A and B before the shell
  // has started, but only A afterwards.
  const hydrated = reported.difference(new Set(failures.map(({ partition }) => partition)));
  // Servers are read again because the user may have changed them while seeding ran.
  for (const workspace of planHydratedStartupWorkspaces(getState().servers, hydrated)) {
    if (workspace.hadLostSession) leaveLoginPage(workspace);
    for (const action of workspace.actions) dispatch(action);
  }
  if (!success) logger.warn("Some workspace cookies failed to pre-seed", { failures });
}

/** The user may have opened the workspace before its session was restored. Its page then still shows the login. */
function leaveLoginPage({ serverId, lastPath }: HydratedWorkspace): void {
  const window = getLiveRootWindow();
  const home = { serverId, tabId: HOME_TAB_ID };
  // Without a window or an open home tab no login page is showing, and the store actions are
  // enough.
  if (!window || !getServerTabContents(home)) return;
  navigateView({ ...home, url: lastPath, unlessOccupied: true }, window).catch((error) =>
    logger.warn("Failed to reload a restored workspace", errorLogFields(error)),
  );
}
