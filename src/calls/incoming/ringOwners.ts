import type { WebContents } from "electron";
import type { IncomingCallState } from "../../ipc/contracts/callContracts.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import type { NotifierRingOwner } from "../../notifications/notifiers/notifierRings.ts";
import { observedRings } from "../../notifications/notifiers/observedRings.ts";
import { focusWorkspace } from "../../notifications/presentation/workspaceFocus.ts";
import { closeDialogForCall } from "../../rootWindow/overlay/openDialogMirror.ts";
import { isModalOverlayBlockingInput } from "../../rootWindow/overlay/overlayView.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { isWindowInForeground } from "../../rootWindow/visibility.ts";
import { prepareIncomingCall } from "../../workspaceContents/callIntents.ts";
import {
  getServerReferenceByWebContentsId,
  isActiveWorkspaceTabContents,
} from "../../workspaceContents/workspaceContents.ts";
import { bringCallWorkspaceForward } from "./bringCallWorkspaceForward.ts";

const logger = createLogger("notifications/incoming-call");

const ACTION_CHANNEL = "incoming-call/action";

/** Reports an incoming call and carries out the user's answer. Has at most one ring at a time. */
export interface RingOwner {
  /** The page's `WebContents` id, or the server reference of a workspace that a notifier serves. */
  readonly id: number | string;
  readonly serverReference: string | undefined;
  /** True while the user can answer in the page that rings, which needs no card. */
  isCallVisibleInPage(): boolean;
  /** False if a newer call of the workspace has replaced `ring`. */
  isCurrent(ring: IncomingCallState): boolean;
  /**
   * Returns true if `ring` is over, and false if the owner will end it later. Calls `onFailure` if the call may
   * ring on.
   */
  accept(ring: IncomingCallState, onFailure: () => void): boolean;
  decline(ring: IncomingCallState): void;
  silence(ring: IncomingCallState): void;
  /** Shows the user the page that rings, or the workspace, without answering. */
  bringForward(): void;
}

export function createPageRingOwner(page: WebContents): RingOwner {
  const { id } = page;

  function sendAction(action: "accept" | "decline", { meeting_hash, call_id }: IncomingCallState): void {
    if (page.isDestroyed()) return;
    try {
      page.send(ACTION_CHANNEL, action, meeting_hash, call_id);
    } catch (error) {
      logger.warn("Failed to relay the incoming-call action", error);
    }
  }

  return {
    id,
    serverReference: getServerReferenceByWebContentsId(id),
    isCallVisibleInPage() {
      const window = getLiveRootWindow();
      if (!window || isModalOverlayBlockingInput()) return false;
      return isWindowInForeground(window) && isActiveWorkspaceTabContents(page);
    },
    isCurrent: () => true,
    accept(ring) {
      // The page continues the call in a new tab, which needs the intent to open and to use the microphone.
      if (!prepareIncomingCall(page, ring)) return false;
      closeDialogForCall();
      bringCallWorkspaceForward(id);
      sendAction("accept", ring);
      return true;
    },
    decline: (ring) => sendAction("decline", ring),
    silence() {},
    bringForward: () => bringCallWorkspaceForward(id),
  };
}

export function createNotifierRingOwner(notifier: NotifierRingOwner): RingOwner {
  const { serverReference } = notifier;
  return {
    id: serverReference,
    serverReference,
    isCallVisibleInPage: () => false,
    isCurrent: (ring) => observedRings.isObservedRing(serverReference, ring),
    accept(ring, onFailure) {
      notifier.accept(ring, onFailure);
      return false;
    },
    decline: (ring) => notifier.decline(ring),
    silence: (ring) => notifier.silence(ring),
    bringForward: () => focusWorkspace(serverReference),
  };
}
