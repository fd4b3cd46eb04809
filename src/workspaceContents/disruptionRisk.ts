/*
 * Reduces the state of clips, calls, captures and screen sharing to the one risk that a warning
 * should name. Given a live page, it consults that page's state; otherwise it looks at all server
 * pages and at app-wide state. Downloads are tracked apart from this, through a registered probe,
 * and are never part of the returned risk.
 */
import type { WebContents } from "electron";
import { getNativeScreenSharingState } from "../state/live/captureState.ts";
import { externalMeetingStatusAtom, isExternalTranscriptionLive } from "../state/live/meetingState.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import {
  hasAnyServerWebContentsActiveCapture,
  hasAnyServerWebContentsInMeeting,
  hasAnyServerWebContentsUnsavedClip,
  hasServerWebContentsActiveCapture,
  hasServerWebContentsUnsavedClip,
  isServerWebContentsInMeeting,
} from "./mediaOwnership.ts";

export type MeetingDisruptionRisk = "unsaved-clip" | "meeting" | "transcription" | "capture" | "screen-share";

/**
 * Reports no download until a probe is set. A later probe replaces the earlier one.
 */
let isDownloading = () => false;

/** `probe` returns true while a hosted page's download would be lost if the process ended. */
export function setDownloadDisruptionProbe(probe: () => boolean): void {
  isDownloading = probe;
}

export function isDownloadRunning(): boolean {
  return isDownloading();
}

/** Returns the most severe risk for this page, or for the whole app if no live page is given. */
export function getMeetingDisruptionRisk(contents?: WebContents): MeetingDisruptionRisk | undefined {
  // A destroyed page falls through to the app-wide checks, so callers that mean one page must rule
  // that out themselves.
  if (contents && !contents.isDestroyed()) {
    if (hasServerWebContentsUnsavedClip(contents)) return "unsaved-clip";
    if (isServerWebContentsInMeeting(contents)) return "meeting";
    return hasServerWebContentsActiveCapture(contents) ? "capture" : undefined;
  }
  // The first match wins, so this order is the ranking: a meeting with screen sharing yields
  // "meeting".
  if (hasAnyServerWebContentsUnsavedClip()) return "unsaved-clip";
  if (hasAnyServerWebContentsInMeeting()) return "meeting";
  if (isExternalTranscriptionLive(desktopStore.get(externalMeetingStatusAtom))) return "transcription";
  if (hasAnyServerWebContentsActiveCapture()) return "capture";
  return getNativeScreenSharingState().isSharing ? "screen-share" : undefined;
}

export function isMeetingDisruptionRisk(contents?: WebContents): boolean {
  return getMeetingDisruptionRisk(contents) !== undefined;
}
