import {
  hasLiveOrUnverifiedMediaOwnership,
  isWorkspaceMediaPlaying,
} from "../../workspaceContents/mediaOwnership.ts";
import type { WorkspaceViewEntry } from "./registry.ts";

/** Whether somebody listens to, watches or records something in this live page. */
export function isCarryingLiveMedia({ webContents, webContentsId }: WorkspaceViewEntry): boolean {
  return (
    webContents.isCurrentlyAudible() ||
    isWorkspaceMediaPlaying(webContentsId) ||
    hasLiveOrUnverifiedMediaOwnership(webContentsId)
  );
}
