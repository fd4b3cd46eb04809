import type { BrowserWindow, WebContents } from "electron";
import { listenTo } from "../lang/listenTo.ts";
import { setWithLimit } from "../lang/setWithLimit.shared.ts";
import { getElapsedMs } from "../lang/time.shared.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { isRecord } from "../lang/values.shared.ts";
import { isWindowOnScreen } from "../platform/windowPresence.ts";
import { forgetIncomingCallIntent } from "./callIntents.ts";
import {
  invalidateAllWorkspacePermissions,
  invalidateWorkspaceDocumentPermissions,
} from "./documentLifetimes.ts";
import { forgetAllPipMediaInput } from "./mediaControlInput.ts";
import { subscribeActiveWorkspaceChange } from "./workspaceContents.ts";

/* Tracks real user input per hosted page. Privileged actions require it, since a page can claim anything. */

const USER_GESTURE_MAX_AGE_MS = 5000;
const MAX_TRACKED_USER_GESTURES = 128;

/** Maps a `WebContents` id to the time of its last mark, oldest first. */
type Marks = Map<number, number>;

const lastUserGestureAtByWebContentsId: Marks = new Map();
const nativeMediaContinuationAtByWebContentsId: Marks = new Map();
const gestureCounts = new WeakMap<WebContents, number>();

function mark(marks: Marks, id: number): void {
  setWithLimit(marks, id, Date.now(), MAX_TRACKED_USER_GESTURES);
}

function hasRecentMark(marks: Marks, id: number): boolean {
  const markedAt = marks.get(id);
  if (markedAt === undefined) return false;
  if (getElapsedMs(markedAt) <= USER_GESTURE_MAX_AGE_MS) return true;
  marks.delete(id);
  return false;
}

export function markWorkspaceUserGesture(contents: WebContents): void {
  mark(lastUserGestureAtByWebContentsId, contents.id);
  gestureCounts.set(contents, getGestureCount(contents) + 1);
}

/** Returns how often the user has clicked or typed in the page, in all its documents. */
export function getGestureCount(contents: WebContents): number {
  return gestureCounts.get(contents) ?? 0;
}

/** A `userGesture` flag in Electron's `details` decides. Without one, the page's last input does. */
export function hasRecentWorkspaceUserGesture({ id }: WebContents, details?: unknown): boolean {
  if (isRecord(details) && typeof details.userGesture === "boolean") return details.userGesture;
  return hasRecentMark(lastUserGestureAtByWebContentsId, id);
}

/** Like `hasRecentWorkspaceUserGesture`, but uses the gesture up, so that it authorises only one action. */
export function consumeWorkspaceUserGesture(contents: WebContents, details?: unknown): boolean {
  if (!hasRecentWorkspaceUserGesture(contents, details)) return false;
  lastUserGestureAtByWebContentsId.delete(contents.id);
  return true;
}

/** Call when the user picks a capture source in native UI, which the page never receives as input. */
export function markWorkspaceNativeMediaContinuation({ id }: WebContents): void {
  mark(nativeMediaContinuationAtByWebContentsId, id);
}

export function hasRecentWorkspaceNativeMediaContinuation({ id }: WebContents): boolean {
  return hasRecentMark(nativeMediaContinuationAtByWebContentsId, id);
}

/** Call when the page commits a new document, loses its process or is destroyed. */
export function forgetWorkspaceUserGesture(contents: WebContents): void {
  invalidateWorkspaceDocumentPermissions(contents);
  forgetIncomingCallIntent(contents);
  // The id of destroyed contents is unreadable. It is never reused, so its marks can only age out.
  if (contents.isDestroyed()) return;
  lastUserGestureAtByWebContentsId.delete(contents.id);
  nativeMediaContinuationAtByWebContentsId.delete(contents.id);
}

/** Call when the user's attention leaves the page. By default also cancels pending permission requests. */
export function forgetAllWorkspaceUserGestures({ invalidatePending = true } = {}): void {
  if (invalidatePending) invalidateAllWorkspacePermissions();
  forgetAllPipMediaInput();
  lastUserGestureAtByWebContentsId.clear();
  nativeMediaContinuationAtByWebContentsId.clear();
}

/** Forgets all gestures whenever the user switches tabs or leaves the root window. */
export function forgetGesturesWhenUserLeaves(rootWindow: BrowserWindow): Undo {
  const forget = () => forgetAllWorkspaceUserGestures();
  const window = listenTo(rootWindow);
  window.on("hide", () => {
    if (!isWindowOnScreen(rootWindow)) forget();
  });
  window.on("minimize", forget);
  // Pending requests survive, because their own prompt takes the focus.
  window.on("blur", () => forgetAllWorkspaceUserGestures({ invalidatePending: false }));
  return combineUndos(window.stop, subscribeActiveWorkspaceChange(forget));
}
