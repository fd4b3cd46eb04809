import { hasLiveOrUnverifiedMediaOwnership } from "../../workspaceContents/mediaOwnership.ts";
import { warnOnFailure } from "./log.ts";
import { findLiveEntryByContentsId, type WorkspaceViewEntry } from "./registry.ts";
import { setPolicyBackgroundThrottling } from "./throttling.ts";

/** Allows background throttling unless the page owns live media, such as a call or a recording. */
export function applyViewPaintPolicy(entry: WorkspaceViewEntry, hasBecomeActive: boolean): void {
  const { webContents, webContentsId } = entry;
  warnOnFailure("[wcv] failed to apply paint policy", () => {
    setPolicyBackgroundThrottling(webContents, !hasLiveOrUnverifiedMediaOwnership(webContentsId));
    // Force a repaint: frames produced while the view was hidden may be missing.
    if (hasBecomeActive) webContents.invalidate();
  });
}

export function syncWorkspaceViewPaintPolicyFor(webContentsId: number): void {
  const entry = findLiveEntryByContentsId(webContentsId);
  if (entry) applyViewPaintPolicy(entry, false);
}
