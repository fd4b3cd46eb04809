/*
 * Derives the tray's icon, title, tooltip and clip label from the capture, meeting and badge
 * state. Nothing is cached: each call reads the state afresh, so a caller has to ask again after a
 * change, and repeatedly while the title is a running clock. In both title and tooltip, a shared
 * screen goes before computer control, and that before the unread badge.
 */
import { app, nativeTheme } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { formatClockDuration } from "../../lang/clockDuration.shared.ts";
import { MS_PER_SECOND } from "../../lang/time.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { getTrayIconPath } from "../../rootWindow/attention/iconImages.ts";
import { getNativeScreenSharingState, getRecordingClipTake } from "../../state/live/captureState.ts";
import { externalMeetingAtom, isExternalTranscriptionLive } from "../../state/live/meetingState.shared.ts";
import { selectGlobalBadge, selectGlobalBadgeText } from "../../store/servers/globalBadge.shared.ts";
import { desktopStore, select } from "../../store/store.shared.ts";

/** The part of computer control that the tray shows and switches. */
export interface TrayComputerControl {
  isActive(): boolean;
  subscribeStatus(listener: () => void): Undo;
  /** Resolves to false if the OS permissions were not granted. */
  enableComputerControl(): Promise<boolean>;
  /** Returns false if an administrator has locked the setting on. */
  turnOff(): boolean;
  stop(): void;
}

/**
 * The keys also define the statuses that getClipStatus may return, so a status without a label
 * here fails the type check.
 */
const CLIP_LABEL_KEYS = {
  saving: "tray.menu.clipSaving",
  paused: "tray.menu.clipPaused",
  countdown: "tray.menu.clipStarting",
  recording: "tray.menu.clipRecording",
} as const;

/** Returns the status of the clip that is being recorded or saved, or undefined if there is none. */
export function getClipStatus(): keyof typeof CLIP_LABEL_KEYS | undefined {
  const state = getNativeScreenSharingState();
  // A clip is either the purpose of the capture itself or a separate take beside another purpose.
  // The take is looked up only in the second case.
  const isOwnPurpose = state.purpose === "clip";
  const take = isOwnPurpose ? null : getRecordingClipTake();
  const isRunning = state.isSharing || state.isClipSaving || state.isClipRecordingWithoutGrant;
  // The purpose alone proves nothing: if it is "clip" but nothing is shared, saved or recorded,
  // there is no clip.
  if (!take && !(isOwnPurpose && isRunning)) return undefined;
  // Goes before the status of the clip, which may still say "recording" while a stop is pending.
  if (state.isClipSaving || state.isClipStopPending) return "saving";
  // With purpose "clip", a running share and a clip status of "countdown", take is null and the
  // result is "countdown". "recording" is the answer when neither source has a status.
  return take?.status ?? state.clip?.status ?? "recording";
}

export function getClipLabel(): string {
  const status = getClipStatus();
  return t(status ? CLIP_LABEL_KEYS[status] : "tray.menu.recordClip");
}

function isCaptureActive(): boolean {
  const { isSharing, isClipRecordingWithoutGrant = false } = getNativeScreenSharingState();
  const { status } = desktopStore.get(externalMeetingAtom);
  // Accepts whatever isExternalTranscriptionLive counts as live, whereas the clock in the title
  // needs the status "streaming".
  return isSharing || isClipRecordingWithoutGrant || isExternalTranscriptionLive(status);
}

/** Returns undefined if no share timer is shown. A clip has its own timer, in the capture pill. */
function getShareTimerStart(): number | undefined {
  const { isSharing, purpose, sharingSinceMs } = getNativeScreenSharingState();
  return process.platform === "darwin" && isSharing && purpose !== "clip" ? sharingSinceMs : undefined;
}

/** True while the title is a running clock. Only macOS shows a title. */
export function isTrayTitleTicking(): boolean {
  const isStreaming = desktopStore.get(externalMeetingAtom).status === "streaming";
  return process.platform === "darwin" && (isStreaming || getShareTimerStart() !== undefined);
}

export function getTrayImagePath(): string {
  return getTrayIconPath({
    platform: process.platform,
    badge: select(selectGlobalBadge),
    isCapturing: isCaptureActive(),
    isDarkMenuBar: nativeTheme.shouldUseDarkColors,
  });
}

export function getTrayTitle(isControlled: boolean): string {
  // An empty capture title is returned as it is, so the badge text does not appear during a
  // capture.
  if (isCaptureActive()) return getCaptureTitle();
  return isControlled ? "●" : select(selectGlobalBadgeText);
}

function getCaptureTitle(): string {
  const shareStart = getShareTimerStart();
  if (shareStart !== undefined) {
    // May be a fraction: a share that began 90,500 ms ago gives 90.5.
    const seconds = (Date.now() - shareStart) / MS_PER_SECOND;
    const time = formatClockDuration(seconds, { padMinutes: true, rollHours: false });
    return t("tray.title.sharing", { time });
  }
  const { status, startedAt, pausedAt } = desktopStore.get(externalMeetingAtom);
  // A share that has no timer, such as a clip, leaves the title empty even while a meeting is
  // being transcribed.
  if (getNativeScreenSharingState().isSharing || status !== "streaming" || startedAt === null) return "";
  // A pause freezes the clock: started at 10,000 ms and paused at 70,000 ms, it stays at 60
  // seconds whatever the time is now.
  return formatClockDuration(((pausedAt ?? Date.now()) - startedAt) / MS_PER_SECOND, { rollHours: false });
}

export function getTrayTooltip(isControlled: boolean): string {
  const appName = app.getName();
  const { isSharing, purpose, sourceName } = getNativeScreenSharingState();
  if (isSharing && purpose !== "clip") {
    // The || also replaces an empty source name, which ?? would let through.
    return t("tray.tooltip.sharing", { appName, source: sourceName || t("tray.tooltip.yourScreen") });
  }
  // The status is tested first because getClipLabel returns the label for starting a clip when
  // there is none.
  if (getClipStatus()) return `${appName} — ${getClipLabel()}`;
  const { status, platform } = desktopStore.get(externalMeetingAtom);
  if (status === "streaming") {
    return t("tray.tooltip.transcribing", { appName, label: platform || t("toolbar.thisMeeting") });
  }
  if (isControlled) return t("tray.tooltip.remoteControlActive", { appName });
  const badge = select(selectGlobalBadge);
  // A number is a count of mentions. Any other truthy badge stands for unread messages without a
  // count.
  if (typeof badge === "number") return t("tray.tooltip.unreadMention", { appName, count: badge });
  return t(badge ? "tray.tooltip.unreadMessage" : "tray.tooltip.noUnreadMessage", { appName });
}
