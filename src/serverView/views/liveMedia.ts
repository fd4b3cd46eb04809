import {
  hasLiveOrUnverifiedMediaOwnership,
  isWorkspaceMediaPlaying,
} from "../../workspaceContents/mediaOwnership.ts";
import type { WorkspaceViewEntry } from "./registry.ts";

/** True if the page is playing media or owns any (a call, a capture, a clip). The entry must be live. */
export function isCarryingLiveMedia({ webContents, webContentsId }: WorkspaceViewEntry): boolean {
  return (
    webContents.isCurrentlyAudible() ||
    isWorkspaceMediaPlaying(webContentsId) ||
    hasLiveOrUnverifiedMediaOwnership(webContentsId)
  );
}
