import { handle, mainFrameOnly } from "../ipc/handle.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { prepareForSignOut } from "../palvix/accounts/signOut.ts";
import { consumeWorkspaceUserGesture } from "../workspaceContents/userGestures.ts";
import { isActiveWorkspaceTabContents, isServerTabContents } from "../workspaceContents/workspaceContents.ts";
import type { ExternalMeetings } from "./externalMeetings.ts";

/** Registers the channels on which hosted pages start, stop and follow a transcription. */
export function registerExternalMeetingIpc(meetings: ExternalMeetings): Undo {
  return combineUndos(
    handle(
      "external-meeting/start",
      async (page, meeting) => {
        const isAllowed = isActiveWorkspaceTabContents(page) && consumeWorkspaceUserGesture(page);
        const result = isAllowed
          ? await meetings.runStartRequest(({ requests }) => requests.startForMeeting(page, meeting))
          : undefined;
        return { result: result ?? "unavailable" };
      },
      mainFrameOnly,
    ),
    handle(
      "external-meeting/declare-meeting",
      async (page, meeting) => {
        if (!isServerTabContents(page)) return { accepted: false };
        const accepted = await meetings.runExternalMeetingTask(({ requests }) => {
          requests.declarePageMeeting(page, meeting);
          return true;
        });
        return { accepted: accepted ?? false };
      },
      mainFrameOnly,
    ),
    handle(
      "external-meeting/stop",
      async (page) => {
        const accepted = isServerTabContents(page)
          ? await meetings.runIfLoaded(({ requests }) => requests.stopFromWorkspace(page))
          : false;
        return { accepted: accepted ?? false };
      },
      mainFrameOnly,
    ),
    handle(
      "external-meeting/get-state",
      async (page) => {
        const state = isServerTabContents(page)
          ? await meetings.runIfLoaded(({ requests }) => requests.getBridgeState(page))
          : null;
        return state ?? null;
      },
      mainFrameOnly,
    ),
    prepareForSignOut(async (userHashes) => {
      await meetings.runIfLoaded((orchestrator) => orchestrator.closeMeetingsForAccounts(userHashes));
    }),
  );
}
