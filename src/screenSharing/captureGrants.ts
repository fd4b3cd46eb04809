import {
  webContents as allContents,
  type DesktopCapturerSource,
  type WebContents,
  type WebFrameMain,
} from "electron";
import { createValidatedIpcListener } from "../ipc/gate.ts";
import { isMainFrame, isSameWebFrame } from "../ipc/pageSecurity.ts";
import { listenTo } from "../lang/listenTo.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { onDocumentGone } from "../workspaceContents/documentLifetimes.ts";
import { isActiveWorkspaceTabContents } from "../workspaceContents/workspaceContents.ts";
import { CaptureGrant, type GrantedSource } from "./captureGrant.ts";
import { holdCaptureMark } from "./captureMark.ts";
import type { CaptureSession } from "./captureSession.ts";
import type { ScreenCapturePurpose } from "./pill/capturePillState.shared.ts";
import type { ShareStopper } from "./shareStopper.ts";
import { resolveCaptureSourceName, resolveDisplayIdForSource } from "./sourceDisplays.ts";

const logger = createLogger("screen-sharing/overlay");

const SCREEN_SHARING_STATE_CHANGED_CHANNEL = "screen-sharing/state-changed";
const SCREEN_SHARING_GRANT_CONFIRMATION_TIMEOUT_MS = 30_000;

export interface PickedSource {
  readonly source: DesktopCapturerSource;
  /** Picked in the system's own picker, which does not say what it is. */
  readonly isPortalCapture: boolean;
}

/** Only the main frame of the active workspace tab may capture. */
function getEligibleOwnerForFrame(frame: WebFrameMain | null): WebContents | undefined {
  if (!frame || frame.isDestroyed()) return undefined;
  const owner = allContents.fromFrame(frame);
  return owner && isActiveWorkspaceTabContents(owner) && isMainFrame(frame, owner) ? owner : undefined;
}

function describeSource({ source, isPortalCapture }: PickedSource): GrantedSource {
  return {
    displayId: isPortalCapture ? null : resolveDisplayIdForSource(source),
    name: resolveCaptureSourceName(source),
    isScreen: isPortalCapture || source.id.startsWith("screen:"),
  };
}

/**
 * Grants captures to hosted pages, and follows what the pages' capture observers report about them. A page
 * that never confirms its capture is stopped.
 */
export class CaptureGrants {
  readonly #session: CaptureSession;
  readonly #stopper: ShareStopper;
  #grantConfirmationTimer: NodeJS.Timeout | undefined;

  constructor(session: CaptureSession, stopper: ShareStopper) {
    this.#session = session;
    this.#stopper = stopper;
  }

  /** The page that captures may change its source, but no other page may start a second capture. */
  canGrantScreenSharingForFrame(frame: WebFrameMain | null): boolean {
    const { grant, stopState, isOverlayRecoveryExhausted, isScreenSharingShutdownPending } = this.#session;
    const owner = isScreenSharingShutdownPending ? undefined : getEligibleOwnerForFrame(frame);
    if (!owner) return false;
    if (!grant) return true;
    if (stopState === "pending" || isOverlayRecoveryExhausted) return false;
    return grant.owner === owner && isSameWebFrame(frame, grant.frame) && grant.origin === frame!.origin;
  }

  /** True if the only obstacle to a new capture is the running one. */
  get isTaken(): boolean {
    return this.#session.grant !== undefined && !this.#session.isScreenSharingShutdownPending;
  }

  isScreenSharingHeldBy(contents: WebContents): boolean {
    return this.#session.grant?.owner === contents;
  }

  /** Call before the page gets its stream. Returns false if it must not get one. */
  activateScreenSharingOverlayForGrantedFrame(frame: WebFrameMain, picked: PickedSource): boolean {
    if (!this.canGrantScreenSharingForFrame(frame)) return false;
    const { grant } = this.#session;
    const source = describeSource(picked);
    return grant ? this.#replaceSource(grant, source) : this.#start(frame, source);
  }

  /** Call if the page did not get its stream after all. It may still capture the source before it. */
  withdrawSource(frame: WebFrameMain): void {
    const { grant } = this.#session;
    if (!grant) this.#session.endGrant();
    else if (grant.frame === frame) this.#handleGrantedCaptureFailed(grant);
  }

  #start(frame: WebFrameMain, source: GrantedSource): boolean {
    const owner = getEligibleOwnerForFrame(frame)!;
    const session = this.#session;
    const grant = new CaptureGrant(frame, owner, source);
    const end = () => session.endGrant(grant);
    const messages = listenTo(owner.ipc);
    messages.on(
      SCREEN_SHARING_STATE_CHANGED_CHANNEL,
      createValidatedIpcListener(
        SCREEN_SHARING_STATE_CHANGED_CHANNEL,
        (_event, { state }) => this.#handleScreenSharingStateChanged(grant, state),
        ({ senderFrame }) => isMainFrame(senderFrame, owner) && owner.mainFrame.origin === grant.origin,
      ),
    );
    grant.whenOver(messages.stop);
    grant.whenOver(onDocumentGone(owner, end));
    grant.whenOver(holdCaptureMark(owner));
    grant.whenOver(() => clearTimeout(this.#grantConfirmationTimer));
    session.startGrant(grant);
    this.#awaitConfirmation(grant);
    try {
      session.broadcastOverlayStateOrThrow();
      return true;
    } catch (error) {
      logger.error("Failed to create native screen sharing controls", error);
      end();
      return false;
    }
  }

  #replaceSource(grant: CaptureGrant, source: GrantedSource): boolean {
    grant.replaceSource(source);
    this.#session.notifyGrantChange("source-replaced");
    this.#awaitConfirmation(grant);
    try {
      this.#session.broadcastOverlayStateOrThrow();
      return true;
    } catch (error) {
      logger.error("Failed to update native controls for an additional screen-share grant", error);
      this.#stopper.forceStopSharingWorkspace(
        grant,
        "Screen sharing controls failed during a grant; stopping capture fail-closed.",
      );
      return false;
    }
  }

  #awaitConfirmation(grant: CaptureGrant): void {
    clearTimeout(this.#grantConfirmationTimer);
    this.#grantConfirmationTimer = setTimeout(() => {
      if (grant.isGrantConfirmed) return;
      logger.warn("Screen share grant was not confirmed by the renderer observer; stopping it fail-closed.");
      this.#stopper.requestStopActiveScreenShare({ forceOnFailure: true });
    }, SCREEN_SHARING_GRANT_CONFIRMATION_TIMEOUT_MS).unref();
  }

  #handleScreenSharingStateChanged(
    grant: CaptureGrant,
    state: "active" | "tracked-stop" | "capture-failed",
  ): void {
    if (state === "active") {
      grant.confirmSource();
      this.#settle();
    } else if (state === "capture-failed") {
      this.#handleGrantedCaptureFailed(grant);
    } else if (grant.endTracks(this.#session.stopState === "pending")) {
      this.#session.endGrant(grant);
    } else {
      logger.debug("Ignoring stale unconfirmed screen-sharing terminal state");
    }
  }

  #handleGrantedCaptureFailed(grant: CaptureGrant): void {
    const outcome = grant.failSource();
    if (outcome === "kept") {
      logger.warn("A replacement screen share failed to start; keeping the live one.");
      this.#settle();
    } else if (outcome === "over") {
      logger.warn("The granted screen source failed to start; retiring its controls.");
      this.#session.endGrant(grant);
    }
  }

  #settle(): void {
    clearTimeout(this.#grantConfirmationTimer);
    this.#session.broadcastOverlayState();
  }

  /** Returns false if the frame does not hold the grant. */
  setScreenCapturePurposeForFrame(frame: WebFrameMain, purpose: ScreenCapturePurpose): boolean {
    const { grant } = this.#session;
    if (!grant || !isSameWebFrame(frame, grant.frame)) return false;
    if (grant.purpose !== purpose) {
      grant.purpose = purpose;
      this.#session.notifyGrantChange("purpose-changed");
      this.#session.broadcastOverlayState();
    }
    return true;
  }
}
