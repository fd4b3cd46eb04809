import type { Referrer, WebContents } from "electron";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { isRootWindowInTerminalDrain } from "../../lifecycle/closeGate.ts";
import { isWindowOnScreen } from "../../platform/windowPresence.ts";
import { isModalOverlayBlockingInput } from "../../rootWindow/overlay/overlayView.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import {
  isActiveTrustedWorkspaceOpener,
  isWorkspaceFrameReferrer,
} from "../../serverView/routing/trustedOpener.ts";
import { currentViewAtom } from "../../state/settings/currentView.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import {
  hasServerWebContentsActiveCapture,
  isServerWebContentsInMeeting,
} from "../../workspaceContents/mediaOwnership.ts";
import { isActiveWorkspaceTabContents } from "../../workspaceContents/workspaceContents.ts";
import type { PipOpenAuthorization } from "./pipRegistry.ts";

/* Conditions for a hosted page to have a picture-in-picture window. */

function isRootWindowOnScreen(): boolean {
  const window = getLiveRootWindow();
  return window !== undefined && isWindowOnScreen(window);
}

export function isShownToUser(page: WebContents): boolean {
  return isRootWindowOnScreen() && isActiveWorkspaceTabContents(page);
}

/** While true, no window opens or stays open by itself. */
export function isAutoPipSurfaceBlocked(): boolean {
  return (
    isModalOverlayBlockingInput() ||
    desktopStore.get(currentViewAtom) === "add-new-server" ||
    // Quitting hides the root window, which is no reason to open another.
    isRootWindowInTerminalDrain()
  );
}

export function ownsAutoPipEligibleMedia(page: WebContents): boolean {
  return isServerWebContentsInMeeting(page) || hasServerWebContentsActiveCapture(page);
}

/** True if the page may open a window without a user gesture, apart from the permit that it needs. */
export function isEligibleForAutoPip(page: WebContents): boolean {
  return !isShownToUser(page) && !isAutoPipSurfaceBlocked() && ownsAutoPipEligibleMedia(page);
}

const normalizeDocumentUrlForOpenerMatch = (url: string) => tryParseUrl(url)?.href.replace(/#.*$/s, "");

/** Returns the page's URL without its fragment. */
export function getPipDocumentUrl(page: WebContents): string | undefined {
  return page.isDestroyed() ? undefined : normalizeDocumentUrlForOpenerMatch(page.getURL());
}

/** Checks the conditions of an earlier authorization again. `referrer` is that of the window-open request. */
export function isPendingPipStillAuthorized(
  opener: WebContents,
  { documentUrl, allowBackground }: PipOpenAuthorization,
  referrer: Referrer,
): boolean {
  return (
    getPipDocumentUrl(opener) === documentUrl &&
    normalizeDocumentUrlForOpenerMatch(opener.mainFrame.url) === documentUrl &&
    isWorkspaceFrameReferrer(opener, referrer) &&
    (allowBackground ? isEligibleForAutoPip(opener) : isActiveTrustedWorkspaceOpener(opener))
  );
}
