import type { ClipRecordingState } from "../../ipc/contracts/captureContracts.shared.ts";
import { createListeners } from "../../lang/listeners.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import type { CapturePillState } from "../../screenSharing/pill/capturePillState.shared.ts";

const logger = createLogger("screen-sharing");

/** The running screen share or clip, as the tray and the other native surfaces show it. */
export type NativeScreenSharingState = Omit<CapturePillState, "isCollapsed"> & {
  /** True while the capture pill is collapsed. */
  readonly areControlsHidden: boolean;
};

export const NO_SCREEN_SHARING: NativeScreenSharingState = {
  isSharing: false,
  isStopPending: false,
  stopFailed: false,
  areControlsHidden: false,
  purpose: "screen-share",
};

const nativeStateSubscribers = createListeners<[NativeScreenSharingState]>((error) =>
  logger.warn("Native screen sharing state subscriber failed", error),
);
let state = NO_SCREEN_SHARING;
let details: CaptureDetails = { recordingTake: null, isPillBurnedIntoCapture: false };

interface CaptureDetails {
  /** The clip being recorded, which can run behind a share of another purpose. */
  readonly recordingTake: ClipRecordingState | null;
  readonly isPillBurnedIntoCapture: boolean;
}

export function publishNativeScreenSharingState(
  next: NativeScreenSharingState,
  nextDetails: CaptureDetails = { recordingTake: null, isPillBurnedIntoCapture: false },
): void {
  state = next;
  details = nextDetails;
  nativeStateSubscribers.notify(next);
}

export function getNativeScreenSharingState(): NativeScreenSharingState {
  return state;
}

export function getRecordingClipTake(): ClipRecordingState | null {
  return details.recordingTake;
}

/** True while a whole screen is shared and the OS cannot keep the app's floating windows out of the picture. */
export function isPillBurnedIntoCapture(): boolean {
  return details.isPillBurnedIntoCapture;
}

/** Also calls the subscriber immediately. If that call throws, it is not subscribed. */
export function subscribeNativeScreenSharingState(
  subscriber: (state: NativeScreenSharingState) => void,
): Undo {
  const unsubscribe = nativeStateSubscribers.add(subscriber);
  try {
    subscriber(state);
  } catch (error) {
    unsubscribe();
    throw error;
  }
  return unsubscribe;
}
