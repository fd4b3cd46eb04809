import { createLogger } from "../../logging/logger.shared.ts";
import { readBoundedJsonObjectFile } from "../../platform/files/configurationFile.ts";
import { findManagedServersFile } from "../../platform/managedFiles/managedFile.ts";
import { type ManagedServer, mergeServers, normalizeServerConfiguration } from "../../servers/managedList.ts";
import type { Server } from "../../servers/server.shared.ts";
import { findServerByReference, getServerId } from "../../servers/serverIdentity.shared.ts";
import {
  currentViewAtom,
  findMatchingServer,
  lastSelectedServerUrlAtom,
} from "../../state/settings/currentView.shared.ts";
import { selectRestorableWorkspaces } from "../../store/accounts/hiddenWorkspaces.shared.ts";
import { SERVERS_LOADED } from "../../store/actions.shared.ts";
import { desktopStore, dispatch, getState, select } from "../../store/store.shared.ts";

const logger = createLogger("servers/main");

/**
 * Dispatches the restored workspaces immediately and merges the managed ones later, because checking their
 * file can take seconds.
 */
export function setupServers(): void {
  loadManagedServers()
    .then(applyManagedServers)
    .catch((error) => logger.warn("Could not apply the managed workspace configuration", error));
  const { servers } = mergeServers(getState().servers, []);
  announceServers(servers, getLastUsed(servers));
}

/** Resolves to null if the file is missing or untrusted. */
async function loadManagedServers(): Promise<ManagedServer[] | null> {
  const file = await findManagedServersFile();
  if (!file) return null;
  try {
    return normalizeServerConfiguration(await readBoundedJsonObjectFile(file));
  } catch (error) {
    logger.warn("Could not read the managed workspace configuration", error);
    return [];
  }
}

function applyManagedServers(managed: readonly ManagedServer[] | null): void {
  if (!managed) return;
  const { servers: known, palvix } = getState();
  const hiddenUrls = select(selectRestorableWorkspaces).map(({ chatUrl }) => chatUrl);
  const { servers, managedChanged } = mergeServers(
    known,
    managed.filter(({ url }) => !hiddenUrls.includes(url)),
  );
  // By now the user may be signing in or creating a workspace, which selecting another one would interrupt. On a
  // first start the sign-in view is shown anyway, and is in use only once a sign-in has begun.
  const isInUse = known.length > 0 || palvix.isLoading || palvix.isAuthenticated;
  const isAdding = isInUse && desktopStore.get(currentViewAtom) === "add-new-server";
  if (managedChanged) announceServers(servers, isAdding ? undefined : getLastUsed(servers));
}

function getLastUsed(servers: readonly Server[]): Server | undefined {
  return findMatchingServer(servers, desktopStore.get(lastSelectedServerUrlAtom)) ?? servers[0];
}

/** Selects `fallback` unless the window already shows one of the workspaces. */
function announceServers(servers: readonly Server[], fallback: Server | undefined): void {
  const view = desktopStore.get(currentViewAtom);
  const shown = view === "add-new-server" ? undefined : findServerByReference(servers, view.url);
  const selected = shown ?? fallback;
  dispatch({ type: SERVERS_LOADED, payload: { servers, selected: selected ? getServerId(selected) : null } });
}
