import { session } from "electron";
import { PARTITION_PATTERN } from "../ipc/schemas.shared.ts";
import { tryParseUrl } from "../lang/urls.shared.ts";
import { isRecord } from "../lang/values.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import type { Server } from "../servers/server.shared.ts";
import { findServerByReference } from "../servers/serverIdentity.shared.ts";
import { isHttpsOrLoopbackUrl } from "../servers/serviceHosts.shared.ts";
import { readStartupSetting } from "../state/settings/startupSettings.ts";

const logger = createLogger("serverView/preconnect");

const PRECONNECT_WINDOW_MS = 30_000;

/** By partition. */
const lastPreconnectAt = new Map<string, number>();

/** Opens the connection that a workspace's page is about to need. It only saves time, so it never fails. */
export function preconnectWorkspace(serverUrl: string, partition: string): void {
  try {
    const url = tryParseUrl(serverUrl);
    if (!PARTITION_PATTERN.test(partition) || !url || !isHttpsOrLoopbackUrl(url)) return;
    const now = Date.now();
    if (now - (lastPreconnectAt.get(partition) ?? -Infinity) < PRECONNECT_WINDOW_MS) return;
    lastPreconnectAt.set(partition, now);
    session.fromPartition(partition).preconnect({ url: url.origin, numSockets: 1 });
  } catch (error) {
    logger.debug("workspace preconnect skipped", error);
  }
}

/** For the workspace that will be shown first, without waiting for the saved state to be loaded. */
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

/** Just enough to be found by its reference; nothing for what is no workspace. */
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
