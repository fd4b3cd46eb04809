/*
 * Decides whether a capturing page may have a floating camera bubble, opens its window and ties
 * its life to the capture grant. A request passes the checks, creates a window with its placement,
 * and stays pending until the camera's page reports that it is ready. From then on, moves of the
 * window are sent to the capturing page as positions. Every way to remove the bubble goes through
 * one private method, which also answers a request that is still pending. Losing a camera that the
 * clip depends on stops the clip as well.
 */
import { type Display, type Point, screen, type WebFrameMain } from "electron";
import type { DesktopIpcArgs } from "../../../ipc/contracts.shared.ts";
import { isSameWebFrame } from "../../../ipc/pageSecurity.ts";
import { isTerminalActionActive } from "../../../lifecycle/terminalAction.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import {
  supportsCaptureExclusion,
  supportsNativeClipCameraOverlay,
} from "../../../platform/captureSupport.shared.ts";
import { isOnWayland } from "../../../platform/displayServer.ts";
import type {
  FloatingWindow,
  FloatingWindowFailure,
} from "../../../rootWindow/floatingWindow/floatingWindow.ts";
import type { CaptureGrant, GrantedSource } from "../../captureGrant.ts";
import type { CaptureSession } from "../../captureSession.ts";
import { BubblePlacement } from "./bubblePlacement.ts";
import { CAMERA_BUBBLE_STATE_CHANNEL, type CameraBubbleState } from "./cameraBubbleProtocol.shared.ts";
import { createCameraWindow } from "./cameraWindow.ts";

const logger = createLogger("screen-sharing/clip-camera");

/**
 * Carries the bubble's centre to the capturing page, as fractions of the display like the
 * `position` in the request.
 */
const POSITION_CHANNEL = "clip-camera-overlay/position";

/** Null hides the bubble. */
export type CameraBubbleRequest = DesktopIpcArgs<"screen-share/set-clip-camera-overlay">[0];
type ClipCameraOverlayState = NonNullable<CameraBubbleRequest>;

interface CameraBubbleOptions {
  /** Stops the clip whose camera picture was the bubble, because that was lost. */
  readonly stopClip: () => void;
}

/**
 * Everything that belongs to one window, kept together so that a replacement swaps all of it at
 * once.
 */
interface Bubble {
  readonly floating: FloatingWindow;
  readonly placement: BubblePlacement;
  /** The clip has no other picture of the camera than the captured bubble. */
  readonly isOverlayCaptureSource: boolean;
  /**
   * Resolved with true once the camera is ready, or with false when the bubble is hidden first.
   * Whichever comes later has no effect.
   */
  readonly result: PromiseWithResolvers<boolean>;
  /**
   * Until this is set, a lost camera only refuses the request and does not stop the clip.
   */
  hasOverlayRendered: boolean;
}

/** Floats the user's camera above everything on the desktop while a page records a clip with it. */
export class CameraBubble {
  readonly #session: CaptureSession;
  readonly #stopClip: () => void;
  #bubble: Bubble | undefined;

  constructor(session: CaptureSession, { stopClip }: CameraBubbleOptions) {
    this.#session = session;
    this.#stopClip = stopClip;
    // A new source needs a new request, since consent and display were checked against the old
    // one. "started" needs no case, because the session ends the previous grant first.
    session.onGrantChange((change) => {
      if (change === "source-replaced" || change === "ended") this.#hideClipCameraOverlay();
    });
  }

  /** Replaces the bubble by a new one. Resolves to false if the request is refused or the camera fails. */
  async setClipCameraOverlayForFrame(frame: WebFrameMain, request: CameraBubbleRequest): Promise<boolean> {
    const { grant } = this.#session;
    // Comes before the hiding below, so that a page without the grant cannot remove the bubble of
    // the page that has it.
    if (!grant || !isSameWebFrame(frame, grant.frame)) return false;
    // Also answers an earlier request that is still pending with false. The old bubble is gone
    // even if the new request is then refused.
    this.#hideClipCameraOverlay();
    if (!request) return true;
    // Undefined for a source without a known display, or if that display has been disconnected.
    const captured = screen.getAllDisplays().find(({ id }) => id === grant.source.displayId);
    if (!this.#canShow(grant.source, request, captured)) return false;
    try {
      return await this.#showClipCameraOverlay(grant, request, captured);
    } catch (error) {
      logger.warn("Failed to create the clip camera preview", error);
      // If placing the window failed, the bubble is already stored and gets destroyed here. If
      // creating the window failed, there is nothing to hide.
      this.#hideClipCameraOverlay();
      return false;
    }
  }

  /** A bubble that the capture will show must be expected by the page, and on the captured display. */
  #canShow(
    { isScreen }: GrantedSource,
    request: ClipCameraOverlayState,
    captured: Display | undefined,
  ): boolean {
    if (this.#session.isScreenSharingShutdownPending) return false;
    const { platform } = process;
    const version = process.getSystemVersion();
    if (!supportsNativeClipCameraOverlay(platform, version, isOnWayland())) return false;
    const isOverlayBurnedIntoCapture = isScreen && !supportsCaptureExclusion(platform, version);
    // A captured window never counts as showing the bubble. For a captured screen on a system
    // without capture exclusion, consent alone is not enough: with `displayId` null there is no
    // captured display to keep the bubble on, so the request is refused.
    return !isOverlayBurnedIntoCapture || (request.allowCapturedPreview === true && captured !== undefined);
  }

  #showClipCameraOverlay(
    grant: CaptureGrant,
    request: ClipCameraOverlayState,
    captured: Display | undefined,
  ): Promise<boolean> {
    const { cameraLabel, allowCapturedPreview = false, position } = request;
    // The callbacks use `placement` and `bubble`, which are declared further down, so none of them
    // may run before this method has got that far.
    const floating: FloatingWindow = createCameraWindow({
      cameraLabel,
      isCapturable: allowCapturedPreview,
      onReady: () => this.#handleReady(bubble),
      onFailure: (failure) => this.#handleFailure(failure),
      onDisplayChange: () => placement.refresh(),
      onUserMove: () => placement.handleWindowMoved(),
    });
    const placement = new BubblePlacement(floating, {
      captured,
      position,
      onPositionChange: (point) => sendPosition(grant, point),
    });
    const bubble: Bubble = {
      floating,
      placement,
      isOverlayCaptureSource: allowCapturedPreview,
      result: Promise.withResolvers(),
      hasOverlayRendered: false,
    };
    // Stored before the remaining steps, so that the caller can clean up if one of them throws.
    this.#bubble = bubble;
    floating.on("clip-camera-overlay/failed", (message) =>
      this.#loseCamera("Native clip camera preview failed", message),
    );
    // Keeps the window open when the user tries to close it. During a quit the close must go
    // through, because a prevented close would cancel the quit.
    floating.window.on("close", (event) => {
      if (!this.#session.isScreenSharingShutdownPending && !isTerminalActionActive()) event.preventDefault();
    });
    placement.start();
    return bubble.result.promise;
  }

  #handleReady(bubble: Bubble): void {
    bubble.hasOverlayRendered = true;
    // Shown only now, so that the user does not see a window without a picture.
    bubble.floating.show();
    // The first report to the page. It may differ from the requested position: 0 on a display 1920
    // wide puts the bubble at 12, which is reported as 106 / 1920.
    bubble.placement.reportPosition();
    // The clip may already be paused when the bubble opens, and its page has not been told so yet.
    this.setClipCameraOverlayPaused(this.#session.clips.activeClipRecording?.status === "paused");
    bubble.result.resolve(true);
  }

  /**
   * Does nothing while there is no bubble; `#handleReady` catches up on the state for one that
   * opens later.
   */
  setClipCameraOverlayPaused(isPaused: boolean): void {
    const state: CameraBubbleState = { paused: isPaused };
    this.#bubble?.floating.send(CAMERA_BUBBLE_STATE_CHANNEL, state);
  }

  #handleFailure(failure: FloatingWindowFailure): void {
    // A page that hangs may recover, and a clip should not end for that.
    if (failure.kind === "unresponsive") return;
    // Only some kinds of failure carry an error, so it is added to the log line just for those.
    this.#loseCamera(describeFailure(failure), ...("error" in failure ? [failure.error] : []));
  }

  #loseCamera(reason: string, ...details: unknown[]): void {
    logger.warn(reason, ...details);
    // Has to be read before hiding, which clears the bubble.
    const isClipIncomplete = this.#bubble?.isOverlayCaptureSource && this.#bubble.hasOverlayRendered;
    this.#hideClipCameraOverlay();
    // A page that shares its screen without recording would not obey, and would be reloaded for that.
    if (isClipIncomplete && this.#session.grant?.purpose === "clip") this.#stopClip();
  }

  #hideClipCameraOverlay(): void {
    const bubble = this.#bubble;
    // Cleared before the window is destroyed, so that a call arriving during that finds nothing
    // left to hide.
    this.#bubble = undefined;
    // The timers of the placement read and move the window, so they must be stopped before it is
    // destroyed.
    bubble?.placement.stop();
    bubble?.floating.destroy();
    bubble?.result.resolve(false);
  }

  cleanupClipCameraOverlay(): void {
    this.#hideClipCameraOverlay();
  }
}

function sendPosition({ frame }: CaptureGrant, position: Point): void {
  // Sending throws if the frame is already gone. Reports also run from a timer, where nothing else
  // would catch that.
  try {
    frame.send(POSITION_CHANNEL, position);
  } catch (error) {
    logger.warn("Failed to report native clip camera position", error);
  }
}

function describeFailure(failure: FloatingWindowFailure): string {
  switch (failure.kind) {
    case "crashed":
      return `Native clip camera preview renderer exited (${failure.reason})`;
    case "not-ready":
      return "Native clip camera preview did not become ready";
    case "closed":
      return "Native clip camera preview was closed";
    // Covers failures to load. "unresponsive" does not get here, because `#handleFailure` returns
    // early for it.
    default:
      return "Failed to load native clip camera preview";
  }
}
