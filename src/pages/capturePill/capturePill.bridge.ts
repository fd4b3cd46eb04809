/*
 * Exposes a narrow API to the capture pill's page: its calls become reports to the main process,
 * and a listener receives the states that the main process sends.
 */
import { contextBridge } from "electron";
import { sendReport, subscribeToMain } from "../../ipc/mainMessages.bridge.ts";
import {
  CAPTURE_PILL_STATE_CHANNEL,
  type CapturePillApi,
  type CapturePillState,
} from "../../screenSharing/pill/capturePillState.shared.ts";

const screenSharingOverlay: CapturePillApi = {
  ready: () => sendReport("screen-sharing-overlay/ready"),
  requestState: () => sendReport("screen-sharing-overlay/request-state"),
  onStateChange: (listener) =>
    subscribeToMain(CAPTURE_PILL_STATE_CHANNEL, (state) => listener(state as CapturePillState)),
  toggleCollapsed: () => sendReport("screen-sharing-overlay/toggle-collapsed"),
  sendClipCommand(command) {
    // The parameter's type is not enforced at run time across the bridge, so a value other than
    // these three is dropped without a report.
    if (["pause", "resume", "stop"].includes(command))
      sendReport("screen-sharing-overlay/clip-command", command);
  },
  stopSharing: () => sendReport("screen-sharing-overlay/stop"),
};

contextBridge.exposeInMainWorld("screenSharingOverlay", screenSharingOverlay);
