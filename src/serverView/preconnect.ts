import { session } from "electron";
import { PARTITION_PATTERN } from "../ipc/schemas.shared.ts";
import { isRecent } from "../lang/time.shared.ts";
import { tryParseUrl } from "../lang/urls.shared.ts";
import { isRecord } from "../lang/values.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import type { Server } from "../servers/server.shared.ts";
import { findServerByReference } from "../servers/serverIdentity.shared.ts";
import { isHttpsOrLoopbackUrl } from "../servers/serviceHosts.shared.ts";
import { isWorkspacePartitionNetworkSuspended } from "../state/live/suspendedPartitions.ts";
import { readStartupSetting } from "../state/settings/startupSettings.ts";

const logger = createLogger("serverView/preconnect");

const PRECONNECT_WINDOW_MS = 30_000;

/** Keyed by partition. */
const lastPreconnectAt = new Map<string, number>();

/** Opens a connection ahead of a workspace's page load. Only an optimisation, so it never throws. */
export function preconnectWorkspace(serverUrl: string, partition: string): void {
  try {
    const url = tryParseUrl(serverUrl);
    if (!PARTITION_PATTERN.test(partition) || !url || !isHttpsOrLoopbackUrl(url)) return;
    if (isWorkspacePartitionNetworkSuspended(partition)) return;
    if (isRecent(lastPreconnectAt.get(partition) ?? -Infinity, PRECONNECT_WINDOW_MS)) return;
    lastPreconnectAt.set(partition, Date.now());
    session.fromPartition(partition).preconnect({ url: url.origin, numSockets: 1 });
  } catch (error) {
    logger.debug("workspace preconnect skipped", error);
  }
}

/** Preconnects to the workspace that will be shown first, before the saved state has been loaded. */
export function preconnectStartupWorkspace(): void {
  try {
    const view = readStartupSetting("currentView");
    const stored = readStartupSetting("servers");
    if (!isRecord(view) || typeof view.url !== "string" || !Array.isArray(stored)) return;
    const server = findServerByReference(stored.flatMap(readStoredServer), view.url);
    if (server?.partition) preconnectWorkspace(server.url, server.partition);
  } catch (error) {
    logger.debug("startup preconnect skipped", error);
  }
}

/** Reads only the fields needed to find a server and preconnect. Returns [] for an invalid record. */
function readStoredServer(stored: unknown): Server[] {
  if (!isRecord(stored) || typeof stored.url !== "string") return [];
  const { url, id, partition, workspaceUserId } = stored;
  return [
    {
      url,
      id: typeof id === "string" ? id : undefined,
      partition: typeof partition === "string" ? partition : undefined,
      workspaceUserId: typeof workspaceUserId === "number" ? workspaceUserId : undefined,
    },
  ];
}
