import { randomBytes } from "node:crypto";
import type { BrowserWindow, WebContents } from "electron";
import { handle, mainFrameOnly } from "../../ipc/handle.ts";
import { listenTo } from "../../lang/listenTo.ts";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { isHttpUrl } from "../../lang/urls.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { findServerByReference } from "../../servers/serverIdentity.shared.ts";
import { getMatchingServerUrl } from "../../servers/workspaceUrls.shared.ts";
import { getKnownServers } from "../../serverView/serverReferences.ts";
import { onDocumentGone } from "../../workspaceContents/documentLifetimes.ts";
import { onMainFrameDocumentCommitted } from "../../workspaceContents/pageState.ts";
import {
  getServerReferenceByWebContentsId,
  getServerUrlByWebContentsId,
} from "../../workspaceContents/workspaceContents.ts";
import { captureDesktopIntegrationOAuthRetirement } from "../integrations/integrationOAuth.ts";
import { forgetPendingBlankWindow, getBlankWindows, getPendingBlankWindow } from "./blankWindows.ts";
import { getIsolatedPopup } from "./isolatedPopups.ts";

/*
 * Lets a hosted page close the blank windows and the sign-in popup that it has left behind, in two steps.
 * "Begin" takes a snapshot and returns a nonce. "Complete" closes those windows of the snapshot that have not
 * navigated since, so a window that the user has gone on with stays open. It also cancels the integration
 * sign-in that was pending at the snapshot.
 */

const RETIREMENT_LEASE_MS = 2 * MS_PER_MINUTE;
const NONCE_BYTES = 32;

interface Lease {
  readonly nonce: string;
  /** The workspace's record when the lease was made. */
  readonly server: Server;
  retire(): void;
  dispose(): void;
}

const leases = new WeakMap<WebContents, Lease>();

export function registerWorkspacePopupRetirementHandlers(): Undo {
  return combineUndos(
    handle("server-view/begin-popup-retirement", beginWorkspacePopupRetirement, mainFrameOnly),
    handle("server-view/complete-popup-retirement", completeWorkspacePopupRetirement, mainFrameOnly),
  );
}

export function beginWorkspacePopupRetirement(page: WebContents): string | false {
  leases.get(page)?.dispose();
  const server = resolveOwner(page);
  if (!server) return false;
  const popups = captureWorkspacePopupRetirement(page);
  const retireIntegrationSignIn = captureDesktopIntegrationOAuthRetirement(page);
  const expiry = setTimeout(dispose, RETIREMENT_LEASE_MS).unref();
  const stopWatching = onDocumentGone(page, dispose);
  const nonce = randomBytes(NONCE_BYTES).toString("base64url");
  leases.set(page, { nonce, server, retire, dispose });
  return nonce;

  function retire(): void {
    popups.retire();
    retireIntegrationSignIn();
  }

  function dispose(): void {
    leases.delete(page);
    clearTimeout(expiry);
    stopWatching();
    popups.dispose();
  }
}

export function completeWorkspacePopupRetirement(page: WebContents, nonce: string): boolean {
  const lease = leases.get(page);
  if (lease?.nonce !== nonce) return false;
  lease.dispose();
  const server = resolveOwner(page);
  const isSameAccount =
    server?.accountUserHash === lease.server.accountUserHash && server?.partition === lease.server.partition;
  if (!isSameAccount) return false;
  lease.retire();
  return true;
}

/** Returns the record of the page's workspace, or undefined if the page has left it or it has no account. */
function resolveOwner(page: WebContents): Server | undefined {
  const reference = getServerReferenceByWebContentsId(page.id);
  const server = reference ? findServerByReference(getKnownServers(), reference) : undefined;
  if (!server?.accountUserHash || !server.partition) return undefined;
  if (server.url !== getServerUrlByWebContentsId(page.id) || !isHttpUrl(server.url)) return undefined;
  const isOwn = (url: string) => getMatchingServerUrl(url, [server.url]) !== undefined;
  return [page.getURL(), page.mainFrame.url].every(isOwn) ? server : undefined;
}

function captureWorkspacePopupRetirement(opener: WebContents): Pick<Lease, "retire" | "dispose"> {
  const pendingBlank = getPendingBlankWindow(opener);
  const popup = getIsolatedPopup(opener);
  const untouched = new Set([...getBlankWindows(opener), ...(popup?.isOAuth ? [popup.window] : [])]);
  const watches = [...untouched].map((window) => onAnyNavigation(window, () => untouched.delete(window)));
  return {
    dispose: combineUndos(...watches),
    retire() {
      forgetPendingBlankWindow(opener, pendingBlank);
      for (const window of untouched) if (!window.isDestroyed()) window.destroy();
    },
  };
}

function onAnyNavigation({ webContents }: BrowserWindow, listener: () => void): Undo {
  const page = listenTo(webContents);
  page.on("did-navigate-in-page", (_event, _url, isInMainFrame) => {
    if (isInMainFrame) listener();
  });
  return combineUndos(page.stop, onMainFrameDocumentCommitted(webContents, listener));
}
