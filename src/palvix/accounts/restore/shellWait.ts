/*
 * Chooses whether startup must hold the shell until workspaces are seeded. It looks at the
 * selected workspace if there is one, otherwise at every workspace that could be seeded. Only a
 * "healthy" result lets the shell go early; whatever is missing, forced or unreadable means
 * waiting.
 */
import { createLogger, errorLogFields } from "../../../logging/logger.shared.ts";
import type { Server } from "../../../servers/server.shared.ts";
import { resolveSelectedServer } from "../../../servers/serverIdentity.shared.ts";
import { currentViewAtom } from "../../../state/settings/currentView.shared.ts";
import type { StoredAccount } from "../../../store/accounts/accounts.shared.ts";
import { desktopStore } from "../../../store/store.shared.ts";
import { inspectStartupBrowserSessions } from "../../partitions/browserAuthInspection.ts";
import { buildSeedableWorkspaces } from "./startupSeeds.ts";

const logger = createLogger("palvix/seedOnStartup");

export interface StartupShellWaitDecision {
  readonly waitForSeeding: boolean;
  readonly reason:
    | "no-workspace-to-check"
    | "repair-forced"
    | "no-browser-session"
    | "healthy"
    | "inspection-failed";
  readonly checkedCount: number;
  readonly needingHandoffCount: number;
  readonly selectedOnly: boolean;
}

/**
 * For decisions made without looking at any workspace, hence the zero counts.
 */
export function waitDecision(reason: StartupShellWaitDecision["reason"]): StartupShellWaitDecision {
  return { waitForSeeding: true, reason, checkedCount: 0, needingHandoffCount: 0, selectedOnly: false };
}

/** Decides from the cookies on disk whether the first workspace can open before the service has answered. */
export async function decideStartupShellWait(
  servers: readonly Server[],
  accounts: readonly StoredAccount[],
): Promise<StartupShellWaitDecision> {
  const view = desktopStore.get(currentViewAtom);
  // Stays undefined on the add-server view or if the URL matches no server; then all servers are
  // considered.
  const selected = view === "add-new-server" ? undefined : resolveSelectedServer(servers, view.url)?.server;
  // Leaves out workspaces without a usable refresh token, which seeding could not help.
  const candidates = buildSeedableWorkspaces(selected ? [selected] : servers, accounts);
  const decide = (reason: StartupShellWaitDecision["reason"], needingHandoffCount = 0) => ({
    waitForSeeding: reason !== "healthy",
    reason,
    checkedCount: candidates.length,
    needingHandoffCount,
    selectedOnly: selected !== undefined,
  });
  if (candidates.length === 0) return decide("no-workspace-to-check");

  // A forced repair replaces the session whatever the cookies say, so inspecting them would be
  // wasted time.
  const forced = candidates.filter((workspace) => workspace.forceBrowserSessionRepair);
  if (forced.length > 0) return decide("repair-forced", forced.length);
  try {
    // `size` counts the workspaces that need a new session. One of three gives
    // "no-browser-session" with `checkedCount` 3 and `needingHandoffCount` 1; none gives
    // "healthy".
    const { size } = await inspectStartupBrowserSessions(candidates);
    return decide(size > 0 ? "no-browser-session" : "healthy", size);
  } catch (error) {
    logger.warn("Could not inspect workspace browser sessions before the shell", errorLogFields(error));
    return decide("inspection-failed");
  }
}
