import type { WebContents } from "electron";
import type { DesktopIpcArgs } from "../../ipc/contracts.shared.ts";
import { listenTo } from "../../lang/listenTo.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { isRootWindowInTerminalDrain } from "../../lifecycle/closeGate.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import {
  isWorkspaceNetworkSuspendedBy,
  setWorkspaceBrowserNetworkSuspended,
} from "../partitions/networkSuspension.ts";
import { cancelPendingPalvixOAuth } from "../signIn/browserSignIn.ts";

const logger = createLogger("palvix/ipc");

type LeaseRequest = DesktopIpcArgs<"palvix/set-workspace-auth-network-suspended">[0];

/** The lease that each page holds. A page holds at most one. */
const networkOwnerCleanup = new WeakMap<WebContents, { readonly owner: string; readonly cleanup: Undo }>();

/** Pauses or resumes the network of workspaces whose sessions a sign-in is replacing. False on failure. */
export async function changeNetworkLease(
  page: WebContents,
  { owner, partitions, suspended }: LeaseRequest,
): Promise<boolean> {
  try {
    const change = setWorkspaceBrowserNetworkSuspended(partitions, suspended, owner);
    bindWorkspaceNetworkOwner(page, owner, suspended);
    await change;
  } catch (error) {
    logger.error("Failed to change workspace browser network state", errorLogFields(error));
    return false;
  }
  const fields = { suspended, partitionCount: partitions.length };
  if (suspended && partitions.length === 0) logger.debug("Workspace browser network lease bound", fields);
  else logger.info("Workspace browser network state changed", fields);
  return true;
}

/** Ties the lease to the page's document, so that a crash or reload cannot leave workspaces offline. */
function bindWorkspaceNetworkOwner(page: WebContents, owner: string, suspended: boolean): void {
  const previous = networkOwnerCleanup.get(page);
  if (!suspended && previous?.owner !== owner) return;
  previous?.cleanup();
  if (!suspended) return;

  const events = listenTo(page);
  const cleanup = () => {
    events.stop();
    networkOwnerCleanup.delete(page);
  };
  const abandon = () => {
    cleanup();
    abandonLease(owner);
  };
  networkOwnerCleanup.set(page, { owner, cleanup });
  events.on("render-process-gone", abandon);
  events.on("destroyed", abandon);
  events.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) abandon();
  });
  if (page.isDestroyed() || page.isCrashed()) abandon();
}

function abandonLease(owner: string): void {
  if (!isWorkspaceNetworkSuspendedBy(owner)) return;
  try {
    // A quit destroys the page too. Its sign-in keeps the checkpoint, so that the next start can finish it.
    if (!isRootWindowInTerminalDrain()) {
      cancelPendingPalvixOAuth("Sign-in renderer was replaced.");
    }
  } catch (error) {
    logger.error("Could not durably cancel abandoned sign-in", errorLogFields(error));
  }
  setWorkspaceBrowserNetworkSuspended([], false, owner).catch((error) =>
    logger.warn("Could not release abandoned sign-in network lease", errorLogFields(error)),
  );
}
