/*
 * Builds the screen sharing services around one shared `CaptureSession` and returns the functions
 * that the app's startup and quit call. Captures begin in `displayMedia`, which is given the
 * picker, the grants and the sources; `stopper`, `clips` and `pill` then work on the same session.
 * Store listeners exist only between `setupScreenSharing` and `cleanupScreenSharing`. Quitting has
 * its own step, `prepareScreenSharingForShutdown`, which can be awaited.
 */
import type { WebContents } from "electron";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { TRAY_SHOW_SHARING_CONTROLS_CLICKED, TRAY_STOP_SHARING_CLICKED } from "../store/actions.shared.ts";
import { listen } from "../store/store.shared.ts";
import { CaptureGrants } from "./captureGrants.ts";
import { CaptureSession } from "./captureSession.ts";
import { CameraBubble } from "./clips/camera/cameraBubble.ts";
import { ClipRecordings } from "./clips/clipRecordings.ts";
import { createClipSpool } from "./clips/spool/clipSpool.ts";
import { watchInterruptions } from "./interruptions.ts";
import { CapturePill } from "./pill/capturePill.ts";
import { releaseCapturesAtQuit } from "./releaseAtQuit.ts";
import { CaptureOutcomes } from "./requests/captureOutcomes.ts";
import { CaptureSources } from "./requests/captureSources.ts";
import { installDisplayMediaSessionPolicy } from "./requests/displayMediaPolicy.ts";
import { DisplayMediaRequests } from "./requests/displayMediaRequests.ts";
import { SourcePicker } from "./requests/sourcePicker.ts";
import { registerScreenShareIpc } from "./screenShareChannels.ts";
import { ShareStopper } from "./shareStopper.ts";
import { createStopActions } from "./stopActions.ts";

export type ScreenSharing = ReturnType<typeof createScreenSharing>;

/** Lets hosted pages capture a screen or window that the user picks, and record clips of it. */
export function createScreenSharing() {
  // These callbacks use `pill`, which is declared further down. They may run only after this
  // function has got that far; a call from within the constructor would throw a ReferenceError.
  const session: CaptureSession = new CaptureSession({
    update: () => pill.update(),
    recordCreationFailure: (error) => pill.recordCreationFailure(error),
  });
  const stopper = new ShareStopper(session);
  // `clips` and `camera` need each other: pausing a clip pauses the camera overlay, and the camera
  // can stop the clip. Reaching `camera` through a callback lets `clips` be built first.
  const clips: ClipRecordings = new ClipRecordings(session, stopper, {
    onPausedChange: (isPaused) => camera.setClipCameraOverlayPaused(isPaused),
  });
  const camera = new CameraBubble(session, { stopClip: () => clips.sendClipRecordingCommand("stop") });
  const clipSpool = createClipSpool();
  const { stopScreenSharingFromNativeControls, captureScreenSharingStopAction } = createStopActions(
    session,
    stopper,
    clips,
  );
  const pill = new CapturePill(session, stopper, {
    stop: stopScreenSharingFromNativeControls,
    sendClipCommand: (command) => clips.sendClipRecordingCommand(command),
  });
  const grants = new CaptureGrants(session, stopper);
  const sources = new CaptureSources();
  const picker = new SourcePicker(sources);
  const outcomes = new CaptureOutcomes();
  const displayMedia = new DisplayMediaRequests({
    grants,
    sources,
    picker,
    outcomes,
    captureScreenSharingStopAction,
  });
  let undo: Undo | undefined;
  // Set by the first shutdown call and never cleared.
  let release: Promise<void> | undefined;

  return {
    clipSpool,

    installSessionPolicy: () => installDisplayMediaSessionPolicy(displayMedia.handleDisplayMediaRequest),

    // Call this once: a second call would replace `undo`, and the first set of listeners could no
    // longer be removed.
    setupScreenSharing(): void {
      undo = combineUndos(
        picker.start(),
        watchInterruptions(session, stopper, picker),
        listen(TRAY_STOP_SHARING_CLICKED, stopScreenSharingFromNativeControls),
        listen(TRAY_SHOW_SHARING_CONTROLS_CLICKED, () => pill.showNativeScreenSharingControls()),
      );
    },

    registerChannels: () =>
      registerScreenShareIpc({ grants, clips, camera, sources, picker, displayMedia, outcomes }),

    /** Resolves when every capture has been released, or its time is up. Later calls share the first run. */
    prepareScreenSharingForShutdown(): Promise<void> {
      if (release) return release;
      // Comes first, so that no new source can be picked while captures are being released.
      picker.shutDown();
      // Must be set before the release starts, because `ShareStopper` reads it when a page does
      // not reload: during shutdown it crashes the renderer instead of restarting it.
      session.isScreenSharingShutdownPending = true;
      pill.prepareForShutdown();
      // Stored without an await in between, so a second call cannot start another release.
      release = releaseCapturesAtQuit(session, stopper, clips, clipSpool);
      return release;
    },

    /** True if `prepareScreenSharingForShutdown` waits for this page to finish, save or release a clip. */
    isPageAwaitedAtShutdown: (page: WebContents) => clips.hasClip(page) || clipSpool.ownsTakes(page),

    cleanupScreenSharing(): void {
      // Must precede `undo`: the picker closes through its own store listener, and with that
      // removed a pending `pick` would stay unsettled. After an earlier shutdown step this finds
      // no open picker and does nothing more.
      picker.shutDown();
      // Still undefined if `setupScreenSharing` has not run, in which case there are no listeners
      // to remove.
      undo?.();
      session.endGrant();
      clips.tearDown();
      camera.cleanupClipCameraOverlay();
      pill.tearDown();
    },
  };
}
