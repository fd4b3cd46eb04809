import { hasLiveOrUnverifiedMediaOwnership } from "../../workspaceContents/mediaOwnership.ts";
import { warnOnFailure } from "./log.ts";
import { findLiveEntryByContentsId, type WorkspaceViewEntry } from "./registry.ts";
import { setPolicyBackgroundThrottling } from "./throttling.ts";

/** A hidden page may be slowed down, unless a call or a recording lives in it. */
export function applyViewPaintPolicy(entry: WorkspaceViewEntry, hasBecomeActive: boolean): void {
  const { webContents, webContentsId } = entry;
  warnOnFailure("[wcv] failed to apply paint policy", () => {
    setPolicyBackgroundThrottling(webContents, !hasLiveOrUnverifiedMediaOwnership(webContentsId));
    // What was painted while nobody saw it may be missing.
    if (hasBecomeActive) webContents.invalidate();
  });
}

export function syncWorkspaceViewPaintPolicyFor(webContentsId: number): void {
  const entry = findLiveEntryByContentsId(webContentsId);
  if (entry) applyViewPaintPolicy(entry, false);
}
