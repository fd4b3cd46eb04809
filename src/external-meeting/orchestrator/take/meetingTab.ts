import { createRandomId } from "../../../lang/randomId.shared.ts";
import { tryParseUrl } from "../../../lang/urls.shared.ts";
import { HOME_TAB_ID, type ServerTab } from "../../../servers/server.shared.ts";
import { findServerByReference } from "../../../servers/serverIdentity.shared.ts";
import { selectWorkspaceTab } from "../../../serverView/serverReferences.ts";
import { SERVER_TAB_ADDED } from "../../../store/actions.shared.ts";
import { dispatch, select } from "../../../store/store.shared.ts";
import {
  getAllWebContents,
  getServerReferenceByWebContentsId,
  getTabIdByWebContentsId,
} from "../../../workspaceContents/workspaceContents.ts";

interface MeetingLocation {
  readonly serverId: string;
  /** The origin of the workspace's pages. */
  readonly origin: string;
  readonly meetingHash: string;
}

/**
 * Shows the meeting's page, in the tab that has it if there is one. Returns the id of a tab that was added.
 * `isLiveMeeting` opens the page on the meeting that is taking place instead of its record.
 */
export function openMeetingTab(
  { serverId, origin, meetingHash }: MeetingLocation,
  { isLiveMeeting }: { readonly isLiveMeeting: boolean },
): string | undefined {
  const shownIn =
    findExternalMeetingTab(serverId, meetingHash) ??
    (isHomeShowingMeeting(serverId, meetingHash) ? HOME_TAB_ID : undefined);
  selectWorkspaceTab(serverId, shownIn);
  if (shownIn) return undefined;
  const tabId = createRandomId();
  const scope = isLiveMeeting ? "?meetingScope=live_meeting" : "";
  const tabUrl = `${origin}/meetings/${encodeURIComponent(meetingHash)}${scope}#transcription`;
  dispatch({ type: SERVER_TAB_ADDED, payload: { serverUrl: serverId, tabUrl, tabId } });
  return tabId;
}

function findExternalMeetingTab(serverId: string, meetingHash: string): string | undefined {
  const server = select(({ servers }) => findServerByReference(servers, serverId));
  return server?.tabs?.find((tab) => isTabForMeeting(tab, meetingHash))?.id;
}

/** False for a tab that has left the origin that it was opened with. */
function isTabForMeeting(
  { url, originalUrl = url, currentUrl = url }: ServerTab,
  meetingHash: string,
): boolean {
  const current = tryParseUrl(currentUrl);
  return (
    getMeetingHashFromUrl(currentUrl) === meetingHash &&
    /^https?:/.test(current?.protocol ?? "") &&
    tryParseUrl(originalUrl)?.origin === current?.origin
  );
}

function isHomeShowingMeeting(serverId: string, meetingHash: string): boolean {
  const home = getAllWebContents().find(
    (page) =>
      !page.isDestroyed() &&
      getTabIdByWebContentsId(page.id) === HOME_TAB_ID &&
      getServerReferenceByWebContentsId(page.id) === serverId,
  );
  return home !== undefined && getMeetingHashFromUrl(home.getURL()) === meetingHash;
}

/** Returns the hash as it is written in the URL, so undecoded. */
function getMeetingHashFromUrl(url: string): string | undefined {
  return /^\/meetings\/([^/]+)/.exec(tryParseUrl(url)?.pathname ?? "")?.[1];
}
