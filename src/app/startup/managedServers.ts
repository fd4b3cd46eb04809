import { lstat } from "node:fs/promises";
import path from "node:path";
import { createLogger } from "../../logging/logger.shared.ts";
import { readBoundedJsonObjectFile } from "../../platform/files/configurationFile.ts";
import { packagedBuildInformation, packageJsonInformation } from "../../platform/packageInformation.ts";
import { isWindowsManagedFileTrusted } from "../../servers/managed/managedFileTrust.ts";
import {
  type ManagedServer,
  mergeServers,
  normalizeServerConfiguration,
} from "../../servers/managed/managedList.ts";
import type { Server } from "../../servers/server.shared.ts";
import { findServerByReference, getServerId } from "../../servers/serverIdentity.shared.ts";
import { currentViewAtom } from "../../state/settings/currentView.shared.ts";
import { SERVERS_LOADED } from "../../store/actions.shared.ts";
import { desktopStore, dispatch, getState } from "../../store/store.shared.ts";

/* Managed workspaces are configured by an administrator for all users of this machine. */

const logger = createLogger("servers/main");

const MANAGED_SERVERS_FILE_NAME = "servers.json";

/**
 * Dispatches the restored workspaces immediately and merges the managed ones later, because checking their
 * file can take seconds.
 */
export function setupServers(): void {
  loadManagedServers()
    .catch((error) => {
      logger.warn("Could not read the managed workspace configuration", error);
      return null;
    })
    .then(applyManagedServers)
    .catch((error) => logger.warn("Could not apply the managed workspace configuration", error));
  announceServers(mergeServers(getState().servers, []).servers);
}

function getManagedServersFilePath(): string | undefined {
  const { productName } = packageJsonInformation;
  const { ProgramData } = process.env;
  switch (process.platform) {
    case "darwin":
      return path.join("/Library/Preferences", productName, MANAGED_SERVERS_FILE_NAME);
    case "win32":
      return ProgramData ? path.join(ProgramData, productName, MANAGED_SERVERS_FILE_NAME) : undefined;
    case "linux":
      return path.join("/etc", packagedBuildInformation.linuxExecutableName, MANAGED_SERVERS_FILE_NAME);
    default:
      return undefined;
  }
}

/** Resolves to null if the file is missing or untrusted. */
async function loadManagedServers(): Promise<ManagedServer[] | null> {
  const file = getManagedServersFilePath();
  if (!file || !(await lstat(file).catch(() => undefined))) return null;
  // On Windows any user can create this folder. On other systems only an administrator can.
  if (process.platform === "win32" && !(await isWindowsManagedFileTrusted(file))) {
    logger.warn("Ignored a managed workspace configuration that a non-administrator can write");
    return null;
  }
  try {
    return normalizeServerConfiguration(await readBoundedJsonObjectFile(file));
  } catch (error) {
    logger.warn("Could not read the managed workspace configuration", error);
    return [];
  }
}

function applyManagedServers(managed: readonly ManagedServer[] | null): void {
  if (!managed) return;
  const { servers, managedChanged } = mergeServers(getState().servers, managed);
  if (managedChanged) announceServers(servers);
}

function announceServers(servers: readonly Server[]): void {
  const view = desktopStore.get(currentViewAtom);
  const shown = view === "add-new-server" ? undefined : findServerByReference(servers, view.url);
  const selected = shown ?? servers[0];
  dispatch({ type: SERVERS_LOADED, payload: { servers, selected: selected ? getServerId(selected) : null } });
}
