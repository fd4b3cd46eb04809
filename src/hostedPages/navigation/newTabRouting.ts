import type { BrowserWindow, WebContents } from "electron";
import { isProtocolAllowed } from "../../calls/permissions/protocolApproval.ts";
import { isHttpUrl } from "../../lang/urls.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { sanitizeErrorForLog, sanitizeUrlForLog } from "../../logging/scrubbing.shared.ts";
import { findServerById } from "../../servers/serverIdentity.shared.ts";
import { isFileDownloadUrl } from "../../servers/tabRouting.shared.ts";
import { getMatchingServerUrl } from "../../servers/workspaceUrls.shared.ts";
import { isKnownWorkspaceUrl } from "../../serverView/routing/trustedOpener.ts";
import { openInSystemBrowser, routeInternalWorkspaceUrl } from "../../serverView/routing/workspaceRouting.ts";
import {
  getKnownServers,
  getKnownServerUrls,
  resolveServerUrlForWindowOpen,
  resolveServerUrlToReference,
} from "../../serverView/serverReferences.ts";
import { captureWorkspacePermissionLifetime } from "../../workspaceContents/documentLifetimes.ts";
import { requestDownload } from "../../workspaceContents/requestDownload.ts";
import {
  getServerReferenceByWebContentsId,
  getServerUrlByWebContentsId,
  getWebContentsByServerReference,
} from "../../workspaceContents/workspaceContents.ts";

const logger = createLogger("serverView/openTab");

export interface NewTabOptions {
  readonly background?: boolean;
  /** Set for an embedded frame of another origin, which may open the browser but never a workspace. */
  readonly isExternalOnly?: boolean;
}

/**
 * Opens a URL that a hosted page wants in a new window: as a workspace tab, as a download, or outside the
 * application. The caller must already have checked the page's trust and spent its user gesture.
 */
export async function openUrlInNewWorkspaceTab(
  window: BrowserWindow,
  sender: WebContents,
  rawUrl: string,
  reason = "openUrlInNewWorkspaceTab",
  { background = false, isExternalOnly = false }: NewTabOptions = {},
): Promise<boolean> {
  const isCurrent = captureRequest(window, sender);
  if (!isCurrent() || !(await isProtocolAllowed(rawUrl).catch(() => false)) || !isCurrent()) return false;
  if (!isHttpUrl(rawUrl)) return openInSystemBrowser(rawUrl, reason);

  const url = new URL(rawUrl).href;
  const openerServerUrl = resolveServerUrlForWindowOpen(sender, url);
  if (!isKnownWorkspaceUrl(url, openerServerUrl)) return openInSystemBrowser(url, reason);
  if (isExternalOnly) {
    const fields = { reason, url: sanitizeUrlForLog(url) };
    logger.info("[serverView] Refused a workspace URL opened by an embedded frame", fields);
    return false;
  }
  if (isFileDownloadUrl(url)) return downloadWithWorkspaceSession(window, sender, url, reason);
  return routeInternalWorkspaceUrl(window, url, {
    fallbackServerUrl: openerServerUrl,
    preferredServerReference: getServerReferenceByWebContentsId(sender.id),
    reason,
    openInTab: true,
    background,
  });
}

/** Returns a check that the sender still shows the same document, for the same workspace, to the user. */
function captureRequest(window: BrowserWindow, sender: WebContents): () => boolean {
  if (sender.isDestroyed()) return () => false;
  const isPermitted = captureWorkspacePermissionLifetime(sender);
  const serverUrl = getServerUrlByWebContentsId(sender.id);
  return () =>
    serverUrl !== undefined &&
    !window.isDestroyed() &&
    isPermitted() &&
    getServerUrlByWebContentsId(sender.id) === serverUrl;
}

/**
 * Downloads a file through the partition of the workspace that owns it, which has the cookies for it. If that
 * workspace has no page or session, shows it first, so that it is signed in when the download starts.
 */
export function downloadWithWorkspaceSession(
  window: BrowserWindow,
  sender: WebContents,
  url: string,
  reason: string,
): boolean {
  const owner = findOwner(sender, url);
  if (!owner) {
    const preferredServerReference = getServerReferenceByWebContentsId(sender.id);
    return routeInternalWorkspaceUrl(window, url, { preferredServerReference, reason });
  }
  try {
    requestDownload(owner.session, url);
    return true;
  } catch (error) {
    const fields = { url: sanitizeUrlForLog(url), error: sanitizeErrorForLog(error) };
    logger.warn("[serverView] Failed to start workspace download", fields);
    return false;
  }
}

/**
 * Prefers the sender and then its account, because another account may be a member of the same workspace. Returns
 * undefined if the file belongs to another workspace that has no page or is signed out.
 */
function findOwner(sender: WebContents, url: string): WebContents | undefined {
  const serverUrl = getMatchingServerUrl(url, getKnownServerUrls());
  const isOwn = !serverUrl || getMatchingServerUrl(url, [getServerUrlByWebContentsId(sender.id)]);
  if (isOwn) return sender;
  const reference = resolveServerUrlToReference(serverUrl, getServerReferenceByWebContentsId(sender.id));
  if (!reference || findServerById(getKnownServers(), reference)?.userLoggedIn === false) return undefined;
  return getWebContentsByServerReference(reference);
}
