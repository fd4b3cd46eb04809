/*
 * Connects the IPC channels of screen sharing to the services that do the work. The picker's
 * channels accept only the overlay view, and only while the picker is open; the others serve
 * server tabs and act on the page that sent the message. Page channels that set something report a
 * refusal as `accepted: false`, while those that read an outcome leave the sender check to
 * `handle`.
 */
import { shell, type WebContents } from "electron";
import { MAC_PRIVACY_SETTINGS_URL } from "../calls/capturePermissions.ts";
import { handle, mainFrameOnly } from "../ipc/handle.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { requestMacScreenCaptureAccess } from "../platform/nativeHelpers/asWebAuthSession.ts";
import { isOverlayViewContents } from "../rootWindow/overlay/overlayView.ts";
import { isServerTabContents } from "../workspaceContents/workspaceContents.ts";
import type { CaptureGrants } from "./captureGrants.ts";
import type { CameraBubble } from "./clips/camera/cameraBubble.ts";
import type { ClipRecordings } from "./clips/clipRecordings.ts";
import type { CaptureOutcomes } from "./requests/captureOutcomes.ts";
import type { CaptureSources } from "./requests/captureSources.ts";
import type { DisplayMediaRequests } from "./requests/displayMediaRequests.ts";
import type { SourcePicker } from "./requests/sourcePicker.ts";

const logger = createLogger("screen-sharing/captureSources");

interface Services {
  readonly grants: CaptureGrants;
  readonly clips: ClipRecordings;
  readonly camera: CameraBubble;
  readonly sources: CaptureSources;
  readonly picker: SourcePicker;
  readonly displayMedia: DisplayMediaRequests;
  readonly outcomes: CaptureOutcomes;
}

/** Registers the channels of the source picker and those with which hosted pages describe their captures. */
export function registerScreenShareIpc(services: Services): void {
  registerPickerChannels(services);
  registerPageChannels(services);
}

function registerPickerChannels({ sources, picker }: Services): void {
  // Evaluated anew for each message, so access ends when the picker closes.
  const isPicker = (sender: WebContents) =>
    picker.isScreenSharingSourcePickerActive && isOverlayViewContents(sender);
  // Outlives a single picker. It starts undefined, so the first listing also resets the cadence.
  let lastPickerId: number | undefined;
  handle(
    "screen-share/list-sources",
    async (sender, kind) => {
      // An overlay page that replaces a crashed one has not received any previews.
      if (sender.id !== lastPickerId) sources.resetScreenShareThumbnailCadence();
      lastPickerId = sender.id;
      const list = await sources.listSourcesWithPreviews(kind);
      // Checked again because the picker can close while the previews are being made; the list
      // must not be delivered after that.
      if (!isPicker(sender)) throw new Error("Screen source picker is no longer active");
      return list;
    },
    { isAllowedSender: isPicker },
  );
  handle("screen-share/open-permission-settings", openPermissionSettings, {
    mainFrameOnly: true,
    isAllowedSender: isPicker,
  });
}

async function openPermissionSettings(): Promise<void> {
  // Does nothing on other platforms, where this settings page does not exist.
  if (process.platform !== "darwin") return;
  try {
    // Adds the app to the list that the settings show.
    requestMacScreenCaptureAccess();
  } catch (error) {
    // Only logged, so that the settings still open when the access request fails.
    logger.warn("Screen Recording permission request failed:", error);
  }
  await shell.openExternal(`${MAC_PRIVACY_SETTINGS_URL}Privacy_ScreenCapture`);
}

function registerPageChannels({ grants, clips, camera, displayMedia, outcomes }: Services): void {
  handle(
    "screen-share/set-preferred-source-kind",
    (page, kind, includeSystemAudio = false) => {
      // Checked here and not through `isAllowedSender`, so that another sender gets an answer
      // instead of an error. An omitted `includeSystemAudio` counts as false.
      const accepted = isServerTabContents(page);
      if (accepted) displayMedia.setPickerDefaults(page, { kind, includeSystemAudio });
      return { accepted };
    },
    mainFrameOnly,
  );
  // For channels whose result has no `accepted` field with which to report a refusal.
  const pageOnly = { mainFrameOnly: true, isAllowedSender: isServerTabContents };
  handle(
    "screen-share/consume-system-audio-declined",
    (page) => outcomes.consumeSystemAudioDeclined(page),
    pageOnly,
  );
  handle(
    "screen-share/consume-failure-reason",
    (page) => outcomes.consumeScreenCaptureFailureReason(page),
    pageOnly,
  );
  // The sender is checked first, so `grants` is not called for a page that is no server tab. The
  // purpose applies to the page's main frame.
  handle(
    "screen-share/set-capture-purpose",
    (page, purpose) => ({
      accepted: isServerTabContents(page) && grants.setScreenCapturePurposeForFrame(page.mainFrame, purpose),
    }),
    mainFrameOnly,
  );
  handle(
    "screen-share/set-clip-recording-state",
    (page, state) => ({
      accepted: isServerTabContents(page) && clips.setClipRecordingStateForFrame(page.mainFrame, state),
    }),
    mainFrameOnly,
  );
  // The camera's answer is awaited inside the expression; otherwise `accepted` would hold a
  // promise and not a boolean.
  handle(
    "screen-share/set-clip-camera-overlay",
    async (page, state) => ({
      accepted:
        isServerTabContents(page) && (await camera.setClipCameraOverlayForFrame(page.mainFrame, state)),
    }),
    mainFrameOnly,
  );
}
