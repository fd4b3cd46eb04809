/*
 * Combines several signs that the screen is in use into a single power save blocker. A
 * notification from either source evaluates all the signs again, so their order does not matter
 * and nothing has to be counted. The blocker's id is the only state, and it is undefined while
 * nothing is blocked.
 */
import { powerSaveBlocker } from "electron";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import {
  getNativeScreenSharingState,
  subscribeNativeScreenSharingState,
} from "../../state/live/captureState.ts";
import {
  hasAnyServerWebContentsActiveCapture,
  hasAnyServerWebContentsInMeeting,
  subscribeWorkspaceMediaStateChange,
} from "../../workspaceContents/mediaOwnership.ts";

const logger = createLogger("meeting-power-save");

const type = "prevent-display-sleep";

function isDisplayInUse(): boolean {
  const { isSharing, isClipRecordingWithoutGrant = false } = getNativeScreenSharingState();
  return (
    hasAnyServerWebContentsInMeeting() ||
    hasAnyServerWebContentsActiveCapture() ||
    isSharing ||
    isClipRecordingWithoutGrant
  );
}

/** Keeps the display awake during a meeting, a capture, a screen share or a clip recording. */
export function setupMeetingPowerSaveBlocker(): Undo {
  let blockerId: number | undefined;

  function setBlocking(isWanted: boolean): void {
    try {
      // Acts only on a change. If a share starts during a meeting, a second blocker would
      // overwrite the first id, and the first could no longer be stopped.
      if (isWanted && blockerId === undefined) {
        blockerId = powerSaveBlocker.start(type);
        logger.info("sleep blocker started", { type });
      } else if (!isWanted && blockerId !== undefined) {
        if (powerSaveBlocker.isStarted(blockerId)) powerSaveBlocker.stop(blockerId);
        blockerId = undefined;
        logger.info("sleep blocker stopped", { type });
      }
    } catch (error) {
      logger.warn("Failed to update the sleep blocker", error);
    }
  }

  const synchronize = () => setBlocking(isDisplayInUse());
  return combineUndos(
    () => setBlocking(false),
    subscribeWorkspaceMediaStateChange(synchronize),
    subscribeNativeScreenSharingState(synchronize),
  );
}
