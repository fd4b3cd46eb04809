import type { Referrer, WebContents } from "electron";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { isModalOverlayBlockingInput } from "../../rootWindow/overlay/overlayView.ts";
import { isInternalWorkspaceUrl } from "../../servers/workspaceUrls.shared.ts";
import { getDocumentUrl } from "../../workspaceContents/documentLifetimes.ts";
import {
  getServerUrlByWebContentsId,
  isActiveWorkspaceTabContents,
} from "../../workspaceContents/workspaceContents.ts";
import { getKnownServerUrls } from "../serverReferences.ts";

/* Decides whether a request that a hosted page makes can have come from the user. */

/** True if the URL belongs to `ownServerUrl` or to any other known workspace. */
export function isKnownWorkspaceUrl(url: string, ownServerUrl?: string): boolean {
  return isInternalWorkspaceUrl(url, [ownServerUrl, ...getKnownServerUrls()]);
}

/** True for the active tab's page, if it shows a workspace document and no dialog covers it. */
export function isActiveTrustedWorkspaceOpener(contents: WebContents): boolean {
  if (isModalOverlayBlockingInput() || !isActiveWorkspaceTabContents(contents)) return false;
  const serverUrl = getServerUrlByWebContentsId(contents.id);
  return serverUrl !== undefined && isKnownWorkspaceUrl(getDocumentUrl(contents), serverUrl);
}

/**
 * False if a window-open request came from an embedded frame of another origin. Electron does not name the
 * requesting frame, so a request without a referrer has to count as the page's own.
 */
export function isWorkspaceFrameReferrer(contents: WebContents, referrer?: Pick<Referrer, "url">): boolean {
  if (!referrer?.url) return true;
  const origin = tryParseUrl(referrer.url)?.origin;
  return origin !== undefined && origin === tryParseUrl(getDocumentUrl(contents))?.origin;
}
