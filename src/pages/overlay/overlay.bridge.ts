/*
 * Exposes the overlay's IPC bridge with its channel filter, then tells the main process when the
 * page has rendered. Disconnecting the observer before sending keeps the signal to one.
 */
import { ipcRenderer } from "electron";
import {
  OVERLAY_READY_ATTRIBUTE,
  OVERLAY_READY_CHANNEL,
} from "../../rootWindow/overlay/overlayReadiness.shared.ts";
import { isExposedToOverlay } from "../kit/exposedChannels.shared.ts";
import { exposeSandboxedIpcBridge } from "../kit/sandboxedIpc.bridge.ts";

exposeSandboxedIpcBridge({
  isExposedChannel: isExposedToOverlay,
  refusal: "IPC channel is not exposed to the overlay",
  environment: { ZORBEL_SYSTEM_VERSION: process.getSystemVersion() },
});

const observer = new MutationObserver(signalIfReady);
// Observe `document`, because `documentElement` does not exist yet when a preload script runs.
observer.observe(document, { subtree: true, attributeFilter: [OVERLAY_READY_ATTRIBUTE] });
// Covers an attribute that is already set, for which no mutation would follow.
signalIfReady();

function signalIfReady(): void {
  if (document.documentElement?.getAttribute(OVERLAY_READY_ATTRIBUTE) !== "true") return;
  observer.disconnect();
  ipcRenderer.send(OVERLAY_READY_CHANNEL);
}
