import type { BrowserWindow, WebContents } from "electron";
import { isModalOverlayBlockingInput } from "../../rootWindow/overlay/overlayView.ts";
import { isWorkspaceNavigationUrlAllowed } from "../../servers/workspaceUrls.shared.ts";
import {
  captureWorkspacePermissionLifetime,
  getDocumentUrl,
} from "../../workspaceContents/documentLifetimes.ts";
import {
  getServerUrlByWebContentsId,
  isActiveWorkspaceTabContents,
} from "../../workspaceContents/workspaceContents.ts";
import {
  getOriginOrNull,
  getPermissionDetailsUrl,
  getRequestedMediaTypes,
  type PermissionDetails,
} from "./permissionDetails.ts";

/** True if the URL is inside the page's own workspace. */
export function isTrusted(contents: WebContents, url: string | undefined): boolean {
  const serverUrl = getServerUrlByWebContentsId(contents.id);
  return serverUrl !== undefined && url !== undefined && isWorkspaceNavigationUrlAllowed(url, serverUrl);
}

function isCurrentDocumentOnOrigin(contents: WebContents, origin: string): boolean {
  const url = getDocumentUrl(contents);
  return getOriginOrNull(url) === origin && isTrusted(contents, url);
}

/** True for the active tab's page, unless a dialog covers it. */
function isInFrontOfUser(contents: WebContents): boolean {
  return isActiveWorkspaceTabContents(contents) && !isModalOverlayBlockingInput();
}

export interface PermissionFrame {
  readonly contents: WebContents;
  readonly details: PermissionDetails;
  readonly frameUrl: string | undefined;
  readonly isTrustedMainFrame: boolean;
}

/** A subframe gets the camera or microphone only if it has the same origin as its page. */
export function isTrustedMediaFrame(frame: PermissionFrame): boolean {
  if (frame.isTrustedMainFrame) return true;
  const { contents, details, frameUrl } = frame;
  const origin = getOriginOrNull(frameUrl);
  return (
    getRequestedMediaTypes(details).length > 0 &&
    origin !== null &&
    (details.embeddingOrigin === undefined || getOriginOrNull(details.embeddingOrigin) === origin) &&
    isTrusted(contents, frameUrl) &&
    isCurrentDocumentOnOrigin(contents, origin)
  );
}

/** A permission request and its page's state at the time of the request. */
export interface PermissionRequestState {
  readonly contents: WebContents;
  readonly details: PermissionDetails;
  /** The parent of any prompt. */
  readonly rootWindow: BrowserWindow;
  readonly requestOrigin: string | null;
  readonly isTrustedMainFrame: boolean;
  readonly isActiveTrustedMainFrame: boolean;
  /** The page itself is trusted and in front, though the request may come from any of its frames. */
  readonly isActiveTrustedEmbeddingDocument: boolean;
  /** Call after every wait. False if the request was cancelled or its document is gone. */
  isStillTrustedMainFrame(options: { readonly mustBeActive: boolean }): boolean;
}

export function buildPermissionRequestState(
  contents: WebContents,
  details: PermissionDetails,
  rootWindow: BrowserWindow,
): PermissionRequestState {
  const requestUrl = getPermissionDetailsUrl(details);
  const requestOrigin = getOriginOrNull(requestUrl);
  const serverUrl = getServerUrlByWebContentsId(contents.id);
  const isPending = captureWorkspacePermissionLifetime(contents);
  const isTrustedMainFrame = details.isMainFrame === true && isTrusted(contents, requestUrl);
  const isInFront = isInFrontOfUser(contents);
  return {
    contents,
    details,
    rootWindow,
    requestOrigin,
    isTrustedMainFrame,
    isActiveTrustedMainFrame: isInFront && isTrustedMainFrame,
    isActiveTrustedEmbeddingDocument: isInFront && isTrusted(contents, getDocumentUrl(contents)),
    isStillTrustedMainFrame: ({ mustBeActive }) =>
      isPending() &&
      requestOrigin !== null &&
      serverUrl !== undefined &&
      getServerUrlByWebContentsId(contents.id) === serverUrl &&
      (!mustBeActive || isInFrontOfUser(contents)) &&
      isCurrentDocumentOnOrigin(contents, requestOrigin),
  };
}
