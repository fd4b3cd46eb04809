/*
 * Answers two kinds of question from Electron about a hosted page. A request arrives with a
 * callback and may wait for a decision, while a check must return its answer at once. Both start
 * from the page, its details and the trust of its origin, then choose a rule by permission name.
 * Media goes to functions of its own in both paths. The two switches list the same permissions
 * except "openExternal", which only the request path can grant, so a change to one usually
 * concerns the other.
 */
import type { BrowserWindow, Session, WebContents } from "electron";
import { createLogger } from "../../logging/logger.shared.ts";
import { sanitizeErrorForLog } from "../../logging/scrubbing.shared.ts";
import { isModalOverlayBlockingInput } from "../../rootWindow/overlay/overlayView.ts";
import { getDocumentUrl } from "../../workspaceContents/documentLifetimes.ts";
import {
  consumeWorkspaceUserGesture,
  hasRecentWorkspaceUserGesture,
} from "../../workspaceContents/userGestures.ts";
import { isActiveWorkspaceTabContents } from "../../workspaceContents/workspaceContents.ts";
import {
  checkHeldMediaPermission,
  checkMediaPermission,
  handleMediaPermissionCase,
} from "./mediaAuthority.ts";
import {
  asPermissionDetailsRecord,
  getExternalPermissionUrl,
  getPermissionDetailsUrl,
  getRequestingFrameUrl,
} from "./permissionDetails.ts";
import { buildPermissionRequestState, isTrusted, type PermissionRequestState } from "./permissionTrust.ts";
import { isProtocolAllowed } from "./protocolApproval.ts";

/* Decides the permissions of hosted pages. Whatever is not listed here is denied, and so is every failure. */

const logger = createLogger("serverView/permissions");

/** Returns a function that installs the policy on a workspace's session, once per session. */
export function createSessionPermissionInstaller(rootWindow: BrowserWindow): (session: Session) => void {
  // Weak, so that remembering a session does not keep it alive. The two handlers below are shared
  // by all sessions of this root window.
  const installedSessions = new WeakSet<Session>();
  const requestHandler = createPermissionRequestHandler(rootWindow);
  const checkHandler = createPermissionCheckHandler();
  return (session) => {
    if (installedSessions.has(session)) return;
    installedSessions.add(session);
    session.setPermissionRequestHandler(requestHandler);
    session.setPermissionCheckHandler(checkHandler);
  };
}

export function createPermissionRequestHandler(rootWindow: BrowserWindow) {
  return async (
    contents: WebContents,
    permission: string,
    answer: (isGranted: boolean) => void,
    details: unknown,
  ): Promise<void> => {
    // Stays false unless the whole decision completes, so a throw or a rejected promise ends in a
    // denial.
    let isGranted = false;
    try {
      const request = buildPermissionRequestState(contents, asPermissionDetailsRecord(details), rootWindow);
      // The await must stay inside the try: without it, a rejection of an asynchronous case would
      // skip the catch and the answer.
      isGranted = await handlePermissionRequestCase(permission, request);
    } catch (error) {
      logger.warn("Permission request failed closed", { permission, error: sanitizeErrorForLog(error) });
    }
    // Outside the try, so the callback runs once on either path. Without it the page's request
    // would stay pending.
    answer(isGranted);
  };
}

function handlePermissionRequestCase(
  permission: string,
  request: PermissionRequestState,
): boolean | Promise<boolean> {
  switch (permission) {
    case "media":
      return handleMediaPermissionCase(request);
    case "fullscreen":
      // Any frame may ask, so that an embedded video player works.
      return request.isActiveTrustedEmbeddingDocument;
    case "speaker-selection":
    case "clipboard-sanitized-write":
      return request.isActiveTrustedMainFrame;
    case "display-capture":
    case "clipboard-read":
      return (
        request.isActiveTrustedMainFrame && hasRecentWorkspaceUserGesture(request.contents, request.details)
      );
    case "openExternal":
      return handleExternalUrlRequest(request);
    default:
      // Includes "notifications": hosted pages show theirs through the bridge.
      return false;
  }
}

async function handleExternalUrlRequest(request: PermissionRequestState): Promise<boolean> {
  const url = getExternalPermissionUrl(request.details);
  // Comes before the gesture is consumed, so a request without a usable URL or from an untrusted
  // frame does not use one up.
  if (!url || !request.isActiveTrustedMainFrame) return false;
  if (!consumeWorkspaceUserGesture(request.contents, request.details)) return false;
  // The page can navigate or lose its tab during the wait, so its trust is asked for again after
  // approval.
  return (await isProtocolAllowed(url)) && request.isStillTrustedMainFrame({ mustBeActive: true });
}

export function createPermissionCheckHandler() {
  return (
    contents: WebContents | null,
    permission: string,
    requestingOrigin: string,
    rawDetails: unknown,
  ): boolean => {
    if (!contents || contents.isDestroyed()) return false;
    const details = asPermissionDetailsRecord(rawDetails);
    // The details are untyped, so a missing isMainFrame counts as a subframe. An empty origin
    // falls back to the URL in the details.
    const isTrustedMainFrame =
      details.isMainFrame === true &&
      isTrusted(contents, requestingOrigin || getPermissionDetailsUrl(details));
    const frameUrl = requestingOrigin || getRequestingFrameUrl(details);
    const frame = { contents, details, frameUrl, isTrustedMainFrame };
    // Under a blocking overlay, every permission but media is refused, and media is left to the
    // check for what is already held.
    if (isModalOverlayBlockingInput()) return permission === "media" && checkHeldMediaPermission(frame);

    const isActive = isActiveWorkspaceTabContents(contents);
    switch (permission) {
      case "media":
        return checkMediaPermission(frame);
      case "fullscreen":
        // Judges the document in the tab and not the requesting origin, so a foreign frame inside
        // a trusted page passes.
        return isActive && isTrusted(contents, getDocumentUrl(contents));
      // A page may offer to share the screen at any time, but its request needs a click.
      case "display-capture":
      case "speaker-selection":
      case "clipboard-sanitized-write":
        return isActive && isTrustedMainFrame;
      case "clipboard-read":
        return isActive && isTrustedMainFrame && hasRecentWorkspaceUserGesture(contents, details);
      default:
        return false;
    }
  };
}
