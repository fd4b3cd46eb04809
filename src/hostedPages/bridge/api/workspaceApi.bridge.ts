import { sendReport } from "../../../ipc/mainMessages.bridge.ts";
import { WORKSPACE_COLOR_SCHEME_REPORT_CHANNEL } from "../../../ipc/schemas.shared.ts";
import { type FirstArgument, invokeValidated } from "../../../ipc/workspaceCalls.bridge.ts";
import { callIslandMembers, callMembers } from "./callApi.bridge.ts";
import { captureOutcomeMembers, createClipMembers } from "./captureApi.bridge.ts";
import { createComputerControlMembers } from "./computerControlApi.bridge.ts";
import { createNotificationMembers } from "./notificationApi.bridge.ts";
import { createSideBarMembers } from "./sideBarApi.bridge.ts";
import { integrationMembers, tabMembers } from "./tabApi.bridge.ts";
import { createTranscriptionMembers, type TranscriptionCache } from "./transcriptionApi.bridge.ts";

const DESKTOP_WORKSPACE_CAPABILITIES = ["meeting-transcription-v1", "call-island-v1"];

/**
 * Builds the API that hosted pages find as `window.Zorbel`. The parameter types say what a page should pass.
 * It can pass anything, so every member checks its arguments or has the channel's contract check them.
 */
export function createWorkspaceBridge(transcriptionCache: TranscriptionCache) {
  const isMac = process.platform === "darwin";
  const isMacOrWindows = isMac || process.platform === "win32";
  const { stopTranscription, ...transcriptionMembers } = createTranscriptionMembers(transcriptionCache);
  return {
    capabilities: isMacOrWindows ? DESKTOP_WORKSPACE_CAPABILITIES : [],
    ...captureOutcomeMembers,
    requestAppUpdate: () => invokeValidated("workspace/request-app-update"),
    openCapturePermissionSettings: (source: FirstArgument<"workspace/open-capture-permission-settings">) =>
      invokeValidated("workspace/open-capture-permission-settings", source),
    // The web app shows its controls for these two only if the members exist.
    ...(isMac && { getMediaAccessNeverAsked: () => invokeValidated("workspace/media-access-never-asked") }),
    ...(isMacOrWindows && {
      openNotificationSettings: () => invokeValidated("workspace/open-notification-settings"),
    }),
    ...createSideBarMembers(),
    setMeetingActive(isActive: unknown): void {
      sendReport("workspace-media/state-changed", {
        state: isActive ? "meeting-active" : "meeting-inactive",
      });
    },
    setColorScheme(scheme: unknown): void {
      if (scheme === "light" || scheme === "dark") sendReport(WORKSPACE_COLOR_SCHEME_REPORT_CHANNEL, scheme);
    },
    ...createNotificationMembers(),
    ...tabMembers,
    ...integrationMembers,
    ...createClipMembers(),
    ...callMembers,
    ...transcriptionMembers,
    ...callIslandMembers,
    stopTranscription,
    ...createComputerControlMembers(),
  };
}
