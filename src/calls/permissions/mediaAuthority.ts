import type { Session, WebContents } from "electron";
import {
  isModalOverlayBlockingInput,
  isScreenSharingPickerOverlayBlockingInput,
} from "../../rootWindow/overlay/overlayView.ts";
import { hasIncomingCallMediaIntent } from "../../workspaceContents/callIntents.ts";
import { getPipMediaPermissionContinuation } from "../../workspaceContents/mediaControlInput.ts";
import {
  hasServerWebContentsUserMediaAuthority,
  isServerWebContentsInMeeting,
  markServerWebContentsUserMediaGrant,
  type UserMediaType,
} from "../../workspaceContents/mediaOwnership.ts";
import {
  hasRecentWorkspaceNativeMediaContinuation,
  hasRecentWorkspaceUserGesture,
  markWorkspaceNativeMediaContinuation,
} from "../../workspaceContents/userGestures.ts";
import { isActiveWorkspaceTabContents } from "../../workspaceContents/workspaceContents.ts";
import {
  handleMediaPermissionRequest,
  hasNoExplicitMediaDenial,
  hasRequiredDarwinMediaAccessWithoutDenial,
  hasRequiredPersistedMediaAccess,
  hasRequiredWindowsMediaAccess,
} from "./osMediaAccess.ts";
import {
  getOriginOrNull,
  getRequestedMediaTypes,
  getRequestingFrameUrl,
  type PermissionDetails,
} from "./permissionDetails.ts";
import { isTrustedMediaFrame, type PermissionFrame, type PermissionRequestState } from "./permissionTrust.ts";

/* A hosted page gets the camera or microphone only for a reason that comes from the user. */

type MediaTypes = readonly UserMediaType[];

/** Windows has no prompt whose answer it could remember, so grants are kept here, by origin, for one run. */
const windowsMediaGrantsBySession = new WeakMap<Session, Map<string, Set<UserMediaType>>>();

function rememberWindowsMediaGrant({ session }: WebContents, origin: string | null, types: MediaTypes): void {
  if (process.platform !== "win32" || !origin) return;
  const grants = windowsMediaGrantsBySession.get(session) ?? new Map<string, Set<UserMediaType>>();
  grants.set(origin, new Set([...(grants.get(origin) ?? []), ...types]));
  windowsMediaGrantsBySession.set(session, grants);
}

function hasWindowsMediaGrant({ session }: WebContents, origin: string | null, types: MediaTypes): boolean {
  const granted = origin ? windowsMediaGrantsBySession.get(session)?.get(origin) : undefined;
  return types.every((type) => granted?.has(type)) && hasRequiredWindowsMediaAccess(types);
}

function hasRememberedMediaAccess(contents: WebContents, origin: string | null, types: MediaTypes): boolean {
  return (
    isActiveWorkspaceTabContents(contents) &&
    (hasRequiredPersistedMediaAccess(types) || hasWindowsMediaGrant(contents, origin, types))
  );
}

function getLiveMediaAuthority(contents: WebContents, details: PermissionDetails, types: MediaTypes) {
  const isActive = isActiveWorkspaceTabContents(contents);
  const hasNativeMediaContinuation = isActive && hasRecentWorkspaceNativeMediaContinuation(contents);
  // Asked even if there is a gesture, so that the call's own page claims the intent before another can.
  const hasCallIntent = isActive && hasIncomingCallMediaIntent(contents, types);
  const hasGesture = isActive && hasRecentWorkspaceUserGesture(contents, details);
  return {
    hasLiveMediaAuthority: hasGesture || hasNativeMediaContinuation || hasCallIntent,
    hasNativeMediaContinuation,
  };
}

function isInputAllowed(): boolean {
  return !isModalOverlayBlockingInput() || isScreenSharingPickerOverlayBlockingInput();
}

/** On macOS a page needs no click to raise the OS's prompt: the user's answer there is reason enough. */
function canRaiseFirstMacMediaPrompt(contents: WebContents, types: MediaTypes): boolean {
  return isActiveWorkspaceTabContents(contents) && hasRequiredDarwinMediaAccessWithoutDenial(types);
}

export async function handleMediaPermissionCase(request: PermissionRequestState): Promise<boolean> {
  const { contents, details, requestOrigin, rootWindow } = request;
  const types = getRequestedMediaTypes(details);
  const isUnderOverlay = isModalOverlayBlockingInput();
  const holdsMedia = () => hasServerWebContentsUserMediaAuthority(contents, types);
  if (!isTrustedMediaFrame({ ...request, frameUrl: getRequestingFrameUrl(details) })) return false;
  if (isUnderOverlay && !holdsMedia()) return false;

  const live = getLiveMediaAuthority(contents, details, types);
  // Neither for a camera nor for a microphone. Older versions of Electron ask this way for the screen.
  if (types.length === 0)
    return live.hasLiveMediaAuthority && request.isStillTrustedMainFrame({ mustBeActive: true });

  const isRemembered = () => hasRememberedMediaAccess(contents, requestOrigin, types);
  const isStillInFront = () => isActiveWorkspaceTabContents(contents) && isInputAllowed();
  /** The reasons to grant the request, as functions that tell whether they still count. */
  const reasons = [
    holdsMedia() && holdsMedia,
    isRemembered() && isRemembered,
    live.hasLiveMediaAuthority && isStillInFront,
    getPipMediaPermissionContinuation(contents, types),
  ].filter((reason) => typeof reason === "function");
  const isUnclicked = reasons.length === 0;
  if (isUnclicked && !canRaiseFirstMacMediaPrompt(contents, types)) return false;

  const showsRecovery = !isUnderOverlay && !isUnclicked;
  if (!(await handleMediaPermissionRequest(types, rootWindow, { showsRecovery }))) return false;

  // Everything is checked again, because the OS step may have waited for the user.
  if (!request.isStillTrustedMainFrame({ mustBeActive: false })) return false;
  if (!isInputAllowed() && !holdsMedia()) return false;
  // Without a click, the user's answer to the OS's prompt is the reason.
  const hasReason = isUnclicked ? isRemembered() : reasons.some((stillCounts) => stillCounts());
  if (!hasReason) return false;

  markServerWebContentsUserMediaGrant(contents, types);
  rememberWindowsMediaGrant(contents, requestOrigin, types);
  if (live.hasNativeMediaContinuation) markWorkspaceNativeMediaContinuation(contents);
  return true;
}

/**
 * Before a page plays on an output other than the default one, Chromium checks for "audio", as for a microphone. So a
 * muted participant of a meeting needs this to hear the others on a headset. The check alone opens no microphone,
 * because `getUserMedia` always goes through the request handler.
 */
function holdsMediaOrListens(contents: WebContents, types: MediaTypes): boolean {
  const isForOutput = types.length === 1 && types[0] === "audio";
  return (
    hasServerWebContentsUserMediaAuthority(contents, types) ||
    (isForOutput && isServerWebContentsInMeeting(contents))
  );
}

export function checkMediaPermission(frame: PermissionFrame): boolean {
  if (!isTrustedMediaFrame(frame)) return false;
  const { contents, details, frameUrl } = frame;
  const types = getRequestedMediaTypes(details);
  if (types.length === 0) {
    return isActiveWorkspaceTabContents(contents) && hasRecentWorkspaceUserGesture(contents, details);
  }
  const hasAuthority =
    getLiveMediaAuthority(contents, details, types).hasLiveMediaAuthority ||
    getPipMediaPermissionContinuation(contents, types) !== undefined ||
    holdsMediaOrListens(contents, types) ||
    hasRememberedMediaAccess(contents, getOriginOrNull(frameUrl), types);
  return hasAuthority && hasNoExplicitMediaDenial(types);
}

/** The check while a dialog is open: a call goes on behind the dialog, but nothing new starts. */
export function checkHeldMediaPermission(frame: PermissionFrame): boolean {
  const types = getRequestedMediaTypes(frame.details);
  return (
    isTrustedMediaFrame(frame) &&
    holdsMediaOrListens(frame.contents, types) &&
    hasNoExplicitMediaDenial(types)
  );
}
