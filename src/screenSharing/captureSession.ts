import type { WebContents } from "electron";
import type { ClipRecordingState } from "../ipc/contracts/captureContracts.shared.ts";
import { createListeners } from "../lang/listeners.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { supportsPillCaptureExclusion } from "../platform/captureSupport.shared.ts";
import { publishNativeScreenSharingState } from "../state/live/captureState.ts";
import type { CaptureGrant } from "./captureGrant.ts";
import type { CapturePillState } from "./pill/capturePillState.shared.ts";

const logger = createLogger("screen-sharing/overlay");

/**
 * The clips that are recorded or saved. Written by clips/, which calls `broadcastOverlayState` after each
 * change.
 */
export interface ClipRows {
  /** The last report of the page that holds the grant. */
  activeClipRecording: ClipRecordingState | null;
  /** Set from the first "stop" command until the grant's page has let go of the capture. */
  isClipStopRequested: boolean;
  /** A clip that is still being saved after its grant has ended. */
  savingClipRecording: ClipOfPage | null;
  /** A clip of the camera alone, which needs no grant and gets no capture pill. */
  grantlessClipRecording: ClipOfPage | null;
}

interface ClipOfPage {
  readonly page: WebContents;
  readonly state: ClipRecordingState;
}

/** The pill, as far as the session needs it. */
interface CaptureControls {
  /** Shows, refreshes or hides the pill. Throws if its window cannot be created. */
  update(): void;
  recordCreationFailure(error: unknown): void;
}

type GrantChange = "started" | "source-replaced" | "purpose-changed" | "ended";

/**
 * The running capture and the state of its controls. At most one page captures at a time. Code that sets
 * a field must call `broadcastOverlayState` afterwards, which updates the pill, the tray and the other native
 * surfaces.
 */
export class CaptureSession {
  readonly clips: ClipRows = {
    activeClipRecording: null,
    isClipStopRequested: false,
    savingClipRecording: null,
    grantlessClipRecording: null,
  };
  /** "failed" lasts only as long as the pill says so. */
  stopState: "idle" | "pending" | "failed" = "idle";
  isOverlayCollapsed = false;
  /** Set when the pill was given up after repeated failures. A new grant clears it. */
  isOverlayRecoveryExhausted = false;
  /** Set when a quit begins. From then on nothing new is captured. */
  isScreenSharingShutdownPending = false;
  #grant: CaptureGrant | undefined;
  readonly #controls: CaptureControls;
  readonly #grantListeners = createListeners<[GrantChange, CaptureGrant]>((error) =>
    logger.error("Screen sharing grant listener failed", error),
  );

  constructor(controls: CaptureControls) {
    this.#controls = controls;
  }

  /**
   * Calls the listener before the change is broadcast. For "ended", that is also before `grant.release()`, so the
   * page still counts as capturing.
   */
  readonly onGrantChange = this.#grantListeners.add;

  /** Undefined if the page or its frame is gone, even before `endGrant` was called for it. */
  get grant(): CaptureGrant | undefined {
    return this.#grant?.isAlive ? this.#grant : undefined;
  }

  get hasAnyActiveCaptureRow(): boolean {
    return this.grant !== undefined || this.clips.savingClipRecording !== null;
  }

  get isPillBurnedIntoCapture(): boolean {
    const isScreen = this.grant?.source.isScreen === true;
    return isScreen && !supportsPillCaptureExclusion(process.platform, process.getSystemVersion());
  }

  /** Does not broadcast, so that the caller can handle a pill that cannot be created. */
  startGrant(grant: CaptureGrant): void {
    this.#dropGrant();
    this.#grant = grant;
    this.isOverlayCollapsed = false;
    this.isOverlayRecoveryExhausted = false;
    this.#grantListeners.notify("started", grant);
  }

  /** Call after changing the grant's source or purpose. Does not broadcast. */
  notifyGrantChange(change: "source-replaced" | "purpose-changed"): void {
    if (change === "source-replaced") this.isOverlayCollapsed = false;
    if (this.#grant) this.#grantListeners.notify(change, this.#grant);
  }

  /** Ends this grant, unless another one has taken its place. */
  endGrant(grant = this.#grant): void {
    if (!grant || grant !== this.#grant) return;
    this.#dropGrant();
    this.broadcastOverlayState();
  }

  #dropGrant(): void {
    const grant = this.#grant;
    this.#grant = undefined;
    if (!grant) return;
    this.#grantListeners.notify("ended", grant);
    grant.release();
  }

  /** Updates everything that shows the session. A pill that cannot be created counts as a failed pill. */
  broadcastOverlayState(): void {
    try {
      this.broadcastOverlayStateOrThrow();
    } catch (error) {
      this.#controls.recordCreationFailure(error);
    }
  }

  /** Like `broadcastOverlayState`, but throws if the pill cannot be created. */
  broadcastOverlayStateOrThrow(): void {
    if (!this.hasAnyActiveCaptureRow) this.isOverlayCollapsed = false;
    const { isCollapsed, ...state } = this.getOverlayState();
    publishNativeScreenSharingState(
      { ...state, areControlsHidden: isCollapsed },
      {
        recordingTake: this.clips.activeClipRecording ?? this.clips.grantlessClipRecording?.state ?? null,
        isPillBurnedIntoCapture: this.isPillBurnedIntoCapture,
      },
    );
    this.#controls.update();
  }

  getOverlayState(): CapturePillState {
    const { grant, stopState, isOverlayCollapsed: isCollapsed } = this;
    const { savingClipRecording, activeClipRecording, isClipStopRequested } = this.clips;
    const cameraOnly = grant ? null : this.clips.grantlessClipRecording;
    const clip = savingClipRecording?.state ?? activeClipRecording ?? cameraOnly?.state;
    return {
      isSharing: grant !== undefined,
      isStopPending: stopState === "pending",
      stopFailed: stopState === "failed",
      isCollapsed,
      purpose: savingClipRecording || cameraOnly ? "clip" : (grant?.purpose ?? "screen-share"),
      ...(savingClipRecording && { isClipSaving: true }),
      ...(isClipStopRequested && { isClipStopPending: true }),
      ...(clip && { clip }),
      ...(cameraOnly && { isClipRecordingWithoutGrant: true }),
      ...(grant?.source.name && { sourceName: grant.source.name }),
      ...(grant && { sharingSinceMs: grant.startedAt }),
    };
  }
}
