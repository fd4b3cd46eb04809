/*
 * Keeps one record of media flags per hosted page, in memory and keyed by contents id, and answers
 * whether the page is capturing, in a meeting or otherwise busy. Reports from the page's own
 * document arrive over IPC, while grants, screen shares, picture-in-picture and unsaved clips are
 * set by calls from the main process. Changes to a record go through `update`, which drops records
 * that hold nothing, so a missing record means that nothing is set. Player counts live in a
 * separate map. Listeners receive only the contents id and have to read the new state themselves.
 */
import type { WebContents } from "electron";
import { type DesktopIpcArgs, parseDesktopIpcArgs } from "../ipc/contracts.shared.ts";
import { isMainFrame } from "../ipc/pageSecurity.ts";
import { createListeners } from "../lang/listeners.shared.ts";
import { listenTo } from "../lang/listenTo.ts";
import { getElapsedMs } from "../lang/time.shared.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { onMainFrameDocumentCommitted } from "./pageState.ts";
import { isServerTabContents } from "./workspaceContents.ts";

/* Tracks what would be lost with each hosted page: a meeting, a capture, an unsaved clip. */

const logger = createLogger("serverView/wcv");

const MEDIA_REPORT_CHANNEL = "workspace-media/state-changed";
/**
 * Limits only how long an unused grant gives authority. The grant still counts as live after that.
 */
const USER_MEDIA_PENDING_GRANT_GRACE_MS = 10_000;

export type UserMediaType = "audio" | "video";
export type WorkspaceMediaReport = DesktopIpcArgs<typeof MEDIA_REPORT_CHANNEL>[0];
type MediaSensitivity = "picture-in-picture" | "screen-share";

/**
 * `active` excludes the other two: a report of use clears both, and a grant isn't noted for a
 * device in use. A pending grant and a recovery right can exist side by side.
 */
interface UserMedia {
  active: boolean;
  /** When access was granted, if the device hasn't been reported in use yet. */
  pendingGrantAt: number | null;
  /** The device disappeared while in use, so the page may acquire another without a prompt. */
  sourceRecoveryAuthorized: boolean;
}

interface WorkspaceMediaOwnership {
  meetingActive: boolean;
  pictureInPicture: boolean;
  /**
   * Stays true until the record is deleted with its document. It keeps the record alive but
   * doesn't make the page count as live.
   */
  observerReady: boolean;
  screenShare: boolean;
  unsavedClip: boolean;
  readonly userMedia: Readonly<Record<UserMediaType, UserMedia>>;
}

/**
 * Entries are mutated in place by `update`, so a record read from here should not be kept across
 * changes.
 */
const records = new Map<number, WorkspaceMediaOwnership>();
/** How many players each page is running. Electron emits its playback events per player. */
const playerCounts = new Map<number, number>();

const changeListeners = createListeners<[contentsId: number]>((error) =>
  logger.warn("[wcv] workspace media state listener failed", error),
);

/**
 * Grants and playback changes are not announced, so a listener can't rely on this for
 * `isWorkspaceMediaPlaying`.
 */
export const subscribeWorkspaceMediaStateChange = changeListeners.add;

function createRecord(): WorkspaceMediaOwnership {
  // A function rather than a shared constant, because audio and video each need an object of their
  // own to mutate.
  const unused = (): UserMedia => ({ active: false, pendingGrantAt: null, sourceRecoveryAuthorized: false });
  return {
    meetingActive: false,
    pictureInPicture: false,
    observerReady: false,
    screenShare: false,
    unsavedClip: false,
    userMedia: { audio: unused(), video: unused() },
  };
}

function hasUserMedia(record: WorkspaceMediaOwnership, predicate: (media: UserMedia) => boolean): boolean {
  return Object.values(record.userMedia).some(predicate);
}

/**
 * A pending grant is not a capture, because the device hasn't been reported in use.
 */
function isCapturing(record: WorkspaceMediaOwnership): boolean {
  return record.screenShare || hasUserMedia(record, ({ active }) => active);
}

/**
 * The recovery right is left out: it allows a future capture, but nothing would be lost with it
 * now.
 */
function isLiveOrUnverified(record: WorkspaceMediaOwnership): boolean {
  return (
    record.meetingActive ||
    record.pictureInPicture ||
    record.unsavedClip ||
    isCapturing(record) ||
    hasUserMedia(record, ({ pendingGrantAt }) => pendingGrantAt !== null)
  );
}

/** Applies `change`, and deletes the record if nothing is set in it afterwards. */
function update(id: number, change: (record: WorkspaceMediaOwnership) => void): void {
  const record = records.get(id) ?? createRecord();
  change(record);
  // Readiness and the recovery right must outlive the live flags. Without readiness a later
  // "inactive" could not clear a grant, and a page whose microphone vanished would have lost its
  // right to another at that very moment.
  const isWorthKeeping =
    record.observerReady ||
    isLiveOrUnverified(record) ||
    hasUserMedia(record, ({ sourceRecoveryAuthorized }) => sourceRecoveryAuthorized);
  if (isWorthKeeping) records.set(id, record);
  else records.delete(id);
}

function matchesRecord(
  contents: WebContents,
  predicate: (record: WorkspaceMediaOwnership) => boolean,
): boolean {
  // Anything but a hosted page reads as having no record, so the predicates built on this return
  // false for it.
  const record = isServerTabContents(contents) ? records.get(contents.id) : undefined;
  return record !== undefined && predicate(record);
}

/** Tracks the page's playback events and media reports. The state is cleared when its document goes away. */
export function attachWorkspaceMediaTracking(contents: WebContents): Undo {
  // `forget` captures only the id, so it can run without touching `contents`.
  const { id } = contents;
  const forget = () => forgetWorkspaceMediaOwnership(id);
  const page = listenTo(contents);
  page.on("media-started-playing", () => countPlayers(id, 1));
  page.on("media-paused", () => countPlayers(id, -1));
  // A crash commits no document, so the listener for new documents would miss it.
  page.on("render-process-gone", forget);
  const messages = listenTo(contents.ipc);
  messages.on(MEDIA_REPORT_CHANNEL, ({ senderFrame }, ...args) => {
    // Frames embedded in the page could otherwise set or clear the state of the whole page.
    if (!isMainFrame(senderFrame, contents)) return;
    const report = parseDesktopIpcArgs(MEDIA_REPORT_CHANNEL, args);
    if (report.success) recordObservedWorkspaceMediaState(contents, ...report.data);
  });
  // `forget` is part of the undo, so detaching also clears the state and tells listeners if there
  // was a record.
  return combineUndos(forget, onMainFrameDocumentCommitted(contents, forget), page.stop, messages.stop);
}

function countPlayers(id: number, change: 1 | -1): void {
  // A pause without a matching start gives -1, which is deleted rather than stored, so the next
  // start counts as 1.
  const count = (playerCounts.get(id) ?? 0) + change;
  if (count > 0) playerCounts.set(id, count);
  else playerCounts.delete(id);
}

export function recordObservedWorkspaceMediaState({ id }: WebContents, report: WorkspaceMediaReport): void {
  update(id, (record) => {
    // Only device reports carry `mediaType`. Of the others, any state except "observer-ready" and
    // "meeting-active" ends the meeting.
    if ("mediaType" in report) recordUserMedia(record, report.mediaType, report.state);
    else if (report.state === "observer-ready") record.observerReady = true;
    else record.meetingActive = report.state === "meeting-active";
  });
  // Readiness alone changes no answer that the exported functions give, so it isn't announced.
  if (report.state !== "observer-ready") changeListeners.notify(id);
}

function recordUserMedia(
  { userMedia, observerReady }: WorkspaceMediaOwnership,
  type: UserMediaType,
  state: "active" | "inactive" | "inactive-source-ended",
): void {
  const media = userMedia[type];
  // Must run before `active` is overwritten, since it needs the previous value. After "active" and
  // "inactive-source-ended" the right is set, and a further "inactive" skips this line and keeps
  // it.
  if (media.active || state === "active") media.sourceRecoveryAuthorized = state === "inactive-source-ended";
  media.active = state === "active";
  // Until the page's media observer is ready, "inactive" doesn't prove that a grant went unused.
  if (media.active || observerReady) media.pendingGrantAt = null;
}

/**
 * Notifies only if there was a record. A page that merely played media is forgotten silently.
 */
function forgetWorkspaceMediaOwnership(id: number): void {
  playerCounts.delete(id);
  if (records.delete(id)) changeListeners.notify(id);
}

export function markServerWebContentsUserMediaGrant(
  contents: WebContents,
  types: readonly UserMediaType[],
): void {
  if (!isServerTabContents(contents)) return;
  update(contents.id, ({ userMedia }) => {
    for (const type of types) {
      // A device in use needs no pending grant, and its next "inactive" would have to clear it.
      // Granting an unused device again restarts its ten seconds.
      if (!userMedia[type].active) userMedia[type].pendingGrantAt = Date.now();
    }
  });
}

/** Returns false if `contents` is not a hosted page. */
export function setServerWebContentsUnsavedClip(contents: WebContents, isUnsaved: boolean): boolean {
  if (!isServerTabContents(contents)) return false;
  // Setting the same value again is skipped, so listeners aren't notified for nothing. The result
  // is true even then.
  if (hasServerWebContentsUnsavedClip(contents) !== isUnsaved) setFlag(contents.id, "unsavedClip", isUnsaved);
  return true;
}

const SENSITIVITY_FLAGS = {
  "picture-in-picture": "pictureInPicture",
  "screen-share": "screenShare",
} as const;

export function markServerWebContentsMediaSensitive(contents: WebContents, reason: MediaSensitivity): void {
  if (isServerTabContents(contents)) setFlag(contents.id, SENSITIVITY_FLAGS[reason], true);
}

export function clearServerWebContentsMediaSensitive(contents: WebContents, reason: MediaSensitivity): void {
  // Without a record the flag is already clear, so there is nothing to change or announce.
  if (!contents.isDestroyed() && records.has(contents.id))
    setFlag(contents.id, SENSITIVITY_FLAGS[reason], false);
}

function setFlag(id: number, flag: "pictureInPicture" | "screenShare" | "unsavedClip", isSet: boolean): void {
  update(id, (record) => {
    record[flag] = isSet;
  });
  // Comes after the update, so that listeners read the new value.
  changeListeners.notify(id);
}

export function isWorkspaceMediaPlaying(id: number): boolean {
  // Counts are stored only while above zero, so an entry's presence is the answer.
  return playerCounts.has(id);
}

/** Conservative: a pending grant counts, however old, until the page reports its outcome. */
export function hasLiveOrUnverifiedMediaOwnership(id: number): boolean {
  const record = records.get(id);
  return record !== undefined && isLiveOrUnverified(record);
}

/** True if the page may use all of these media types without a new grant. */
export function hasServerWebContentsUserMediaAuthority(
  contents: WebContents,
  types: readonly UserMediaType[],
): boolean {
  const isHeld = ({ active, pendingGrantAt, sourceRecoveryAuthorized }: UserMedia) =>
    active ||
    sourceRecoveryAuthorized ||
    (pendingGrantAt !== null && getElapsedMs(pendingGrantAt) <= USER_MEDIA_PENDING_GRANT_GRACE_MS);
  // The length check is needed because `every` is true for an empty list.
  return (
    types.length > 0 &&
    matchesRecord(contents, ({ userMedia }) => types.every((type) => isHeld(userMedia[type])))
  );
}

export function hasServerWebContentsActiveCapture(contents: WebContents): boolean {
  return matchesRecord(contents, isCapturing);
}

export function isServerWebContentsInMeeting(contents: WebContents): boolean {
  return matchesRecord(contents, ({ meetingActive }) => meetingActive);
}

export function hasServerWebContentsUnsavedClip(contents: WebContents): boolean {
  return matchesRecord(contents, ({ unsavedClip }) => unsavedClip);
}

/**
 * Narrower than `hasLiveOrUnverifiedMediaOwnership`: picture-in-picture and pending grants don't
 * make a page occupied.
 */
export function isServerWebContentsOccupied(contents: WebContents): boolean {
  return matchesRecord(
    contents,
    (record) => record.meetingActive || record.unsavedClip || isCapturing(record),
  );
}

export function hasAnyServerWebContentsActiveCapture(): boolean {
  return [...records.values()].some(isCapturing);
}

export function hasAnyServerWebContentsInMeeting(): boolean {
  return [...records.values()].some(({ meetingActive }) => meetingActive);
}

export function hasAnyServerWebContentsUnsavedClip(): boolean {
  return [...records.values()].some(({ unsavedClip }) => unsavedClip);
}
