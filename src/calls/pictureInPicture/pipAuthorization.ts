/*
 * Keeps two short-lived records per page: a permit, issued when the page is hidden, and an
 * authorization, which the window-open request consumes. A page trades its permit or a user
 * gesture for an authorization over IPC, then opens the window. Both are bound to the document's
 * URL, so navigating to another document makes them useless.
 */
import type { IpcMainInvokeEvent, WebContents } from "electron";
import { parseDesktopIpcArgs } from "../../ipc/contracts.shared.ts";
import { handleUnvalidated } from "../../ipc/handle.ts";
import { isMainFrame } from "../../ipc/pageSecurity.ts";
import { PIP_AUTHORIZE_WINDOW_OPEN_CHANNEL } from "../../ipc/schemas.shared.ts";
import { isRecent } from "../../lang/time.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { isActiveTrustedWorkspaceOpener } from "../../serverView/routing/trustedOpener.ts";
import { consumeWorkspaceUserGesture } from "../../workspaceContents/userGestures.ts";
import {
  getPipDocumentUrl,
  isAutoPipSurfaceBlocked,
  isEligibleForAutoPip,
  ownsAutoPipEligibleMedia,
} from "./pipEligibility.ts";
import { isPipSlotTaken, mayOpenPipWindow, type PipOpenAuthorization } from "./pipRegistry.ts";

/*
 * A hosted page asks for an authorization before it opens a picture-in-picture window. It gets one for a user
 * gesture, or for a permit: one is issued to a page that the user leaves during a call.
 */

const PIP_OPEN_AUTHORIZATION_TTL_MS = 2000;
/**
 * Measured from the moment of hiding. A permit used after 4 seconds still yields an authorization
 * with its own full 2 seconds.
 */
const AUTO_PIP_OPEN_PERMIT_TTL_MS = 5000;

interface Permit {
  readonly documentUrl: string;
  readonly issuedAt: number;
}

const authorizations = new WeakMap<WebContents, PipOpenAuthorization>();
const permits = new WeakMap<WebContents, Permit>();

/** Issues a permit in place of any earlier one. Call when the page stops being shown. */
export function mintAutoPipOpenPermit(page: WebContents): void {
  // Comes first, so a page that no longer qualifies is left without a permit instead of keeping
  // the old one.
  revokeAutoPipOpenPermit(page);
  const documentUrl = getPipDocumentUrl(page);
  const isEligible = ownsAutoPipEligibleMedia(page) && !isAutoPipSurfaceBlocked() && !isPipSlotTaken(page);
  if (documentUrl && isEligible) permits.set(page, { documentUrl, issuedAt: Date.now() });
}

/** Also revokes an authorization that was given for a permit. */
export function revokeAutoPipOpenPermit(page: WebContents): void {
  permits.delete(page);
  // An authorization from a user gesture has allowBackground false and survives.
  if (authorizations.get(page)?.allowBackground) authorizations.delete(page);
}

export function revokePipAuthorization(page: WebContents): void {
  permits.delete(page);
  authorizations.delete(page);
}

export function registerPipAuthorizationHandler(): Undo {
  return handleUnvalidated(PIP_AUTHORIZE_WINDOW_OPEN_CHANNEL, async (event, ...args) => {
    return (
      parseDesktopIpcArgs(PIP_AUTHORIZE_WINDOW_OPEN_CHANNEL, args).success && authorizePipWindowOpen(event)
    );
  });
}

export function authorizePipWindowOpen({
  sender: page,
  senderFrame,
}: Pick<IpcMainInvokeEvent, "sender" | "senderFrame">): boolean {
  const documentUrl = getPipDocumentUrl(page);
  // Runs before the checks that can return early, so a call that fails them still uses up the
  // permit.
  const isAutomatic = spendPermit(page, documentUrl);
  if (!isMainFrame(senderFrame, page) || !documentUrl) return false;
  // A valid permit skips this test, which leaves the user's gesture unspent.
  if (!isAutomatic && !(isActiveTrustedWorkspaceOpener(page) && consumeWorkspaceUserGesture(page)))
    return false;
  // One unexpired authorization blocks another. An expired one does not, and is overwritten below.
  if (hasPipWindowOpenAuthorization(page) || !mayOpenPipWindow(page)) return false;
  authorizations.set(page, { documentUrl, allowBackground: isAutomatic, authorizedAt: Date.now() });
  return true;
}

/** A permit serves one attempt, successful or not. */
function spendPermit(page: WebContents, documentUrl: string | undefined): boolean {
  const permit = permits.get(page);
  permits.delete(page);
  // A destroyed page has no document URL, so the comparison fails before isEligibleForAutoPip
  // looks at the page.
  return (
    permit !== undefined &&
    permit.documentUrl === documentUrl &&
    isRecent(permit.issuedAt, AUTO_PIP_OPEN_PERMIT_TTL_MS) &&
    isEligibleForAutoPip(page)
  );
}

export function isUnexpired({ authorizedAt }: PipOpenAuthorization): boolean {
  return isRecent(authorizedAt, PIP_OPEN_AUTHORIZATION_TTL_MS);
}

export function hasPipWindowOpenAuthorization(page: WebContents): boolean {
  const authorization = authorizations.get(page);
  return authorization !== undefined && isUnexpired(authorization);
}

export function consumePipWindowOpenAuthorization(page: WebContents): PipOpenAuthorization | undefined {
  const authorization = authorizations.get(page);
  // Deleted before its age is tested, so an authorization serves one request even if it has
  // expired.
  authorizations.delete(page);
  return authorization && isUnexpired(authorization) ? authorization : undefined;
}
