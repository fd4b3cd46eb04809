/*
 * Connects the two sources of incoming calls, messages from server pages and rings from notifiers,
 * to one shared `IncomingCallCards`. A report is wrapped in a newly made ring owner before it
 * reaches the cards, so an owner is matched by what it carries, not by object identity. Window
 * attention, the active workspace and modal overlays change no ring and only make the cards sync
 * again. The returned undo clears the cards and removes every subscription made here.
 */
import type { WebContents } from "electron";
import type { IncomingCallState } from "../../ipc/contracts/callContracts.shared.ts";
import { handle, mainFrameOnly } from "../../ipc/handle.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { actOnNativeCard } from "../../notifications/cards/nativeCards.ts";
import { subscribeToNotifierRings } from "../../notifications/notifiers/notifierRings.ts";
import { watchWindowAttention } from "../../rootWindow/attention/windowAttention.ts";
import { subscribeModalOverlayBlocking } from "../../rootWindow/overlay/overlayView.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { isActiveTrustedWorkspaceOpener } from "../../serverView/routing/trustedOpener.ts";
import { hasPreparedIncomingCall, prepareIncomingCall } from "../../workspaceContents/callIntents.ts";
import { onDocumentGone } from "../../workspaceContents/documentLifetimes.ts";
import { consumeWorkspaceUserGesture } from "../../workspaceContents/userGestures.ts";
import {
  isServerTabContents,
  subscribeActiveWorkspaceChange,
} from "../../workspaceContents/workspaceContents.ts";
import { showCallCard } from "./callNotification.ts";
import { IncomingCallCards } from "./incomingCallCards.ts";
import { createNotifierRingOwner, createPageRingOwner } from "./ringOwners.ts";

/** Shows the calls that hosted pages and notifiers report. Needs the root window. */
export function setupIncomingCallCards(): Undo {
  const cards = new IncomingCallCards({ showCallCard, actOnNativeCard });
  const pages = watchRingingPages(cards);
  const sync = () => cards.syncCards();
  // Looked up once, so the attention watch stays bound to the window that is live at setup.
  const rootWindow = getLiveRootWindow();

  // The result goes back to the page as `accepted`. Clearing reports true without checking that
  // there was a ring to clear.
  function setPageRing(page: WebContents, ring: IncomingCallState | null, callId?: string): boolean {
    if (!isServerTabContents(page)) return false;
    const owner = createPageRingOwner(page);
    if (!ring) {
      cards.clearForOwner(owner, callId);
      return true;
    }
    // Watched before the ring is stored, so that a ring never outlives the document that reported
    // it.
    pages.watch(page);
    return cards.setRing(owner, ring);
  }

  /** Called when the user accepts the call in its page, which then continues in a new tab. */
  function prepareAccept(page: WebContents, meetingHash: string, callId?: string): boolean {
    if (!isServerTabContents(page)) return false;
    // A repeated request for a prepared call succeeds here, without needing a second user gesture.
    if (hasPreparedIncomingCall(page, meetingHash, callId)) return true;
    if (!isActiveTrustedWorkspaceOpener(page)) return false;
    const ring = cards.getRing(page.id);
    // Also refuses when the page has no ring, since `undefined` differs from the hash. Two missing
    // call ids count as equal.
    if (ring?.meeting_hash !== meetingHash || ring.call_id !== callId) return false;
    // Consumes the gesture last, so that a request refused by an earlier check does not use it up.
    return consumeWorkspaceUserGesture(page) && prepareIncomingCall(page, ring);
  }

  return combineUndos(
    () => cards.clear(),
    pages.stop,
    rootWindow ? watchWindowAttention(rootWindow, sync) : () => {},
    subscribeActiveWorkspaceChange(sync),
    subscribeModalOverlayBlocking(sync),
    handle(
      "incoming-call/set",
      (page, ring, callId) => ({ accepted: setPageRing(page, ring, callId) }),
      mainFrameOnly,
    ),
    handle(
      "incoming-call/prepare-accept",
      (page, meetingHash, callId) => ({ accepted: prepareAccept(page, meetingHash, callId) }),
      mainFrameOnly,
    ),
    subscribeToNotifierRings((notifier, ring) => {
      const owner = createNotifierRingOwner(notifier);
      if (ring) cards.setRing(owner, ring);
      else cards.clearForOwner(owner);
    }),
  );
}

/** Ends a page's ring when its document is replaced or lost. */
function watchRingingPages(cards: IncomingCallCards) {
  const ownerListenerCleanups = new Map<WebContents, Undo>();
  return {
    watch(page: WebContents): void {
      // One listener per page is enough, however many rings the page reports.
      if (ownerListenerCleanups.has(page)) return;
      const owner = createPageRingOwner(page);
      // The callback reads `unwatch`, so it must not run before `onDocumentGone` has returned.
      const unwatch = onDocumentGone(page, () => {
        unwatch();
        // Lets the next ring of the same page start a new watch for its new document.
        ownerListenerCleanups.delete(page);
        cards.forgetOwner(owner);
      });
      ownerListenerCleanups.set(page, unwatch);
    },
    stop(): void {
      for (const unwatch of ownerListenerCleanups.values()) unwatch();
      ownerListenerCleanups.clear();
    },
  };
}
