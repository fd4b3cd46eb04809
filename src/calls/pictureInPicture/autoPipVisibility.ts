/*
 * Compares what each hosted page was last told with what the user sees now, and sends a message
 * only on a difference. Events lead to one sync over all pages, most of them through a short
 * shared delay. Going from visible to hidden issues a permit that lets the page open a window, and
 * becoming visible takes it back.
 */
import type { BrowserWindow, WebContents } from "electron";
import { PIP_VISIBILITY_CHANNEL } from "../../ipc/schemas.shared.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { watchWindowAttention } from "../../rootWindow/attention/windowAttention.ts";
import { subscribeModalOverlayBlocking } from "../../rootWindow/overlay/overlayView.ts";
import { currentViewAtom } from "../../state/settings/currentView.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import {
  getAllWebContents,
  isServerTabContents,
  subscribeActiveWorkspaceChange,
} from "../../workspaceContents/workspaceContents.ts";
import { mintAutoPipOpenPermit, revokeAutoPipOpenPermit } from "./pipAuthorization.ts";
import { isAutoPipSurfaceBlocked, isShownToUser } from "./pipEligibility.ts";
import { retireAutomaticPipWindowOf } from "./pipWindow.ts";

const SYNC_DELAY_MS = 50;

type Visibility = "visible" | "hidden";

export interface AutoPipVisibility {
  /** Call for each hosted page before its first load. */
  follow(page: WebContents): void;
  readonly stop: Undo;
}

/**
 * Tells each hosted page whether the user sees it, so that a call can move into a picture-in-picture window
 * when the user leaves its tab. Closes the windows that opened this way when the user returns.
 */
export function createAutoPipVisibilitySync(rootWindow: BrowserWindow): AutoPipVisibility {
  // A page without an entry has not been told anything, so its next sync sends a message in either
  // case.
  const lastSent = new WeakMap<WebContents, Visibility>();
  let timer: NodeJS.Timeout | undefined;

  function sync(): void {
    clearTimeout(timer);
    timer = undefined;
    for (const page of getAllWebContents()) {
      if (isServerTabContents(page) && !page.isCrashed()) syncGuestVisibility(page);
      else endAutoPip(page);
    }
  }

  // Forgetting the last message means that a page which recovers from a crash is told its state
  // afresh.
  function endAutoPip(page: WebContents): void {
    lastSent.delete(page);
    revokeAutoPipOpenPermit(page);
    retireAutomaticPipWindowOf(page);
  }

  function syncGuestVisibility(page: WebContents): void {
    const visibility: Visibility = isShownToUser(page) ? "visible" : "hidden";
    const isBlocked = isAutoPipSurfaceBlocked();
    if (visibility === "visible" || isBlocked) retireAutomaticPipWindowOf(page);
    if (isBlocked) revokeAutoPipOpenPermit(page);
    const previous = lastSent.get(page);
    if (visibility === previous) return;
    // The permit must exist before the message goes out, as the page may answer it by asking to
    // open a window. A page that starts hidden has no previous value and gets no permit.
    if (visibility === "visible") revokeAutoPipOpenPermit(page);
    else if (previous === "visible") mintAutoPipOpenPermit(page);
    lastSent.set(page, visibility);
    page.send(PIP_VISIBILITY_CHANNEL, visibility);
  }

  function schedule(): void {
    // Later events join the waiting timer without extending it.
    timer ??= setTimeout(sync, SYNC_DELAY_MS).unref();
  }

  return {
    follow(page) {
      page.on("dom-ready", () => {
        // The new document has not been told anything yet.
        lastSent.delete(page);
        revokeAutoPipOpenPermit(page);
        schedule();
      });
      schedule();
    },
    stop: combineUndos(
      watchWindowAttention(rootWindow, schedule),
      subscribeActiveWorkspaceChange(sync),
      desktopStore.sub(currentViewAtom, schedule),
      subscribeModalOverlayBlocking(schedule),
      () => clearTimeout(timer),
    ),
  };
}
