/*
 * Turns system events into stop requests for the running capture. Suspend and lock ask for a stop
 * at once, resume and unlock ask for a retry, and a lost display leads to a stop only after a
 * delay. The lock watch is switched on and off as the grant and the picker change, while the power
 * and display listeners stay until the returned undo runs.
 */
import { powerMonitor, screen } from "electron";
import { listenTo } from "../lang/listenTo.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { SessionLockWatch } from "../platform/sessionLock.ts";
import type { CaptureSession } from "./captureSession.ts";
import type { SourcePicker } from "./requests/sourcePicker.ts";
import type { ShareStopper } from "./shareStopper.ts";

/** A dock or a loose cable can make a display vanish for a moment. */
const DISPLAY_REMOVED_STOP_DELAY_MS = 2000;

/** Stops a capture when the user can no longer see it: asleep, locked, or without its display. */
export function watchInterruptions(
  session: CaptureSession,
  stopper: ShareStopper,
  picker: SourcePicker,
): Undo {
  // The picker is cancelled as well, because it can be open while there is no grant yet. Suspend
  // passes true and a lock passes false.
  function stopScreenSharingAtSystemBoundary(forceOnFailure: boolean): void {
    picker.cancel();
    stopper.requestStopActiveScreenShare({ forceOnFailure });
  }
  const power = listenTo(powerMonitor);
  power.on("suspend", () => stopScreenSharingAtSystemBoundary(true));
  power.on("resume", () => stopper.retryScreenSharingStopAfterResume({ forceOnFailure: true }));

  const lock = new SessionLockWatch({
    onLock: () => stopScreenSharingAtSystemBoundary(false),
    onUnlock: () => stopper.retryScreenSharingStopAfterResume({ forceOnFailure: false }),
  });
  const followCapture = () =>
    lock.setActive(session.grant !== undefined || picker.isScreenSharingSourcePickerActive);
  const captures = combineUndos(
    () => lock.setActive(false),
    session.onGrantChange(followCapture),
    picker.onOpenChange(followCapture),
  );

  let removalTimer: NodeJS.Timeout | undefined;
  // Reads the current grant at each call. A share without a display id never counts as having lost
  // its display.
  const hasLostDisplay = () => {
    const displayId = session.grant?.source.displayId ?? null;
    return displayId !== null && !screen.getAllDisplays().some(({ id }) => id === displayId);
  };
  const displays = listenTo(screen);
  displays.on("display-removed", () => {
    if (!hasLostDisplay()) return;
    // Further removals during the wait do not restart it. If the display goes at 0 ms and is back
    // at 1500 ms, the second check at 2000 ms finds it and the share goes on.
    removalTimer ??= setTimeout(() => {
      removalTimer = undefined;
      if (hasLostDisplay()) stopper.requestStopActiveScreenShare();
    }, DISPLAY_REMOVED_STOP_DELAY_MS).unref();
  });
  // Clearing the timer keeps a pending display check from requesting a stop after the undo.
  return combineUndos(power.stop, captures, displays.stop, () => clearTimeout(removalTimer));
}
