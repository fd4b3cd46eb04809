import { type Session, session } from "electron";
import { PARTITION_PATTERN } from "../../ipc/schemas.shared.ts";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { isHttpsOrLoopbackUrl } from "../../servers/serviceHosts.shared.ts";
import {
  isWorkspacePartitionNetworkSuspended,
  networkSuspendedWorkspacePartitions,
} from "../../state/live/suspendedPartitions.ts";
import { DESKTOP_APP_AUTH_TIMEOUT_MS } from "../signIn/signInAttempts.ts";
import { WORKSPACE_HANDOFF_EXCHANGE_PATH, WORKSPACE_HANDOFF_MINT_PATH } from "./handoff/handoffPaths.ts";

const logger = createLogger("palvix/workspaceSessions");

const WORKSPACE_NETWORK_SUSPENSION_MAX_MS = DESKTOP_APP_AUTH_TIMEOUT_MS + MS_PER_MINUTE;
const GUARDED_URL_PATTERNS = ["http://*/*", "https://*/*", "ws://*/*", "wss://*/*"];

function isWorkspaceHandoffRequest(request: { method: string; url: string }): boolean {
  const url = tryParseUrl(request.url);
  if (request.method !== "POST" || !url || !isHttpsOrLoopbackUrl(url)) return false;
  return url.pathname === WORKSPACE_HANDOFF_MINT_PATH || url.pathname === WORKSPACE_HANDOFF_EXCHANGE_PATH;
}

/**
 * Pauses the network of workspace partitions while a sign-in adopts their account, so that their pages do not
 * use a session that is being replaced. One sign-in attempt owns the suspension at a time.
 */
function createNetworkSuspension() {
  const workspaceNetworkGuardedSessions = new Map<string, Session>();
  let holder: { readonly owner: string; readonly expiry: NodeJS.Timeout } | undefined;

  /** Takes the session's only `onBeforeRequest` listener for as long as the suspension lasts. */
  function ensureWorkspaceNetworkGuard(partition: string): Session {
    const known = workspaceNetworkGuardedSessions.get(partition);
    if (known) return known;
    const guarded = session.fromPartition(partition);
    guarded.webRequest.onBeforeRequest({ urls: GUARDED_URL_PATTERNS }, (request, answer) =>
      answer({
        cancel: isWorkspacePartitionNetworkSuspended(partition) && !isWorkspaceHandoffRequest(request),
      }),
    );
    workspaceNetworkGuardedSessions.set(partition, guarded);
    return guarded;
  }

  async function suspend(partitions: readonly string[], owner: string): Promise<void> {
    if (!partitions.every((partition) => PARTITION_PATTERN.test(partition))) {
      throw new Error("Invalid workspace network partition");
    }
    clearTimeout(holder?.expiry);
    holder = { owner, expiry: setTimeout(expire, WORKSPACE_NETWORK_SUSPENSION_MAX_MS) };
    holder.expiry.unref();
    const sessions = [...new Set(partitions)].map((partition) => {
      const guarded = ensureWorkspaceNetworkGuard(partition);
      networkSuspendedWorkspacePartitions.add(partition);
      return guarded;
    });
    await Promise.all(sessions.map((guarded) => guarded.closeAllConnections()));
  }

  function expire(): void {
    logger.warn("Releasing a workspace network suspension that outlived its sign-in attempt");
    releaseWorkspaceNetworkSuspension();
  }

  function releaseWorkspaceNetworkSuspension(): void {
    networkSuspendedWorkspacePartitions.clear();
    for (const guarded of workspaceNetworkGuardedSessions.values()) guarded.webRequest.onBeforeRequest(null);
    workspaceNetworkGuardedSessions.clear();
    clearTimeout(holder?.expiry);
    holder = undefined;
  }

  /** Suspending takes over from an earlier owner, and resolves once the open connections are closed. */
  async function setWorkspaceBrowserNetworkSuspended(
    partitions: readonly string[],
    suspended: boolean,
    owner: string,
  ): Promise<void> {
    if (suspended) await suspend(partitions, owner);
    else if (!holder || holder.owner === owner) releaseWorkspaceNetworkSuspension();
    else logger.info("Ignored a superseded sign-in attempt releasing another attempt’s network suspension");
  }

  return {
    setWorkspaceBrowserNetworkSuspended,
    releaseWorkspaceNetworkSuspension,
    isWorkspaceNetworkSuspendedBy: (owner: string) => holder?.owner === owner,
  };
}

export const {
  setWorkspaceBrowserNetworkSuspended,
  releaseWorkspaceNetworkSuspension,
  isWorkspaceNetworkSuspendedBy,
} = createNetworkSuspension();
