import { contextBridge } from "electron";
import { sendReport, subscribeToMain } from "../../ipc/mainMessages.bridge.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { type CaptureReporter, trackCapturesInMainWorld } from "./captureTracking.bridge.ts";

/*
 * Only the page's own media objects know when a capture starts and when its last track ends. The main process
 * needs both to decide permissions, throttling and discarding, so code in the main world reports them here.
 */

const logger = createLogger("serverView/captureObserver");

const OBSERVER_NAME = "__zorbelScreenSharingObserver";

function createRandomToken(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(32));
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");
}

/** The page's scripts can call the reporter too, but they do not know the token. */
function createReporter(reportToken: string): CaptureReporter {
  return {
    reportState(token, state) {
      if (token !== reportToken || !["active", "tracked-stop", "capture-failed"].includes(state)) return;
      sendReport("screen-sharing/state-changed", { state });
    },
    reportUserMediaState(token, state, mediaType) {
      if (token !== reportToken || !["audio", "video"].includes(mediaType)) return;
      if (!["active", "inactive", "inactive-source-ended"].includes(state)) return;
      sendReport("workspace-media/state-changed", { mediaType, state });
    },
  };
}

export function installCaptureObserver(): void {
  const reportToken = createRandomToken();
  const controlName = `__zorbelScreenSharingControl_${createRandomToken()}`;
  contextBridge.exposeInMainWorld(OBSERVER_NAME, createReporter(reportToken));

  const outcome: ReturnType<typeof trackCapturesInMainWorld> = contextBridge.executeInMainWorld({
    func: trackCapturesInMainWorld,
    args: [OBSERVER_NAME, controlName, reportToken],
  });
  if (outcome === false) logger.error("Could not install the screen-sharing observer");
  if (outcome === true) sendReport("workspace-media/state-changed", { state: "observer-ready" });

  subscribeToMain("screen-sharing/stop", () => {
    contextBridge.executeInMainWorld({
      func: (name: string, token: string) =>
        (window as unknown as Partial<Record<string, (token: string) => boolean>>)[name]?.(token),
      args: [controlName, reportToken],
    });
  });
}
