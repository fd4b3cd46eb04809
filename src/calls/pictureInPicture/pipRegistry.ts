import type { BrowserWindow, WebContents } from "electron";
import { isRecent } from "../../lang/time.shared.ts";
import {
  clearServerWebContentsMediaSensitive,
  markServerWebContentsMediaSensitive,
} from "../../workspaceContents/mediaOwnership.ts";

/*
 * Which hosted page owns which picture-in-picture window. A page has at most one, or one that it may open but
 * that does not exist yet. While it has either, its media ownership says so.
 */

/** How long a window that has not been shown yet keeps its opener from opening another. */
const PIP_SHOW_GRACE_MS = 2000;
const PIP_REOPEN_COOLDOWN_MS = 400;
const PIP_PENDING_CREATION_TIMEOUT_MS = 30_000;
const MAX_TRACKED_PIP_OPENERS = 128;

/** The page's permission to open its window. Checked again at each step until the window is shown. */
export interface PipOpenAuthorization {
  /** The opener's URL without its fragment. */
  readonly documentUrl: string;
  /** Opened without a user gesture, by a page that the user left during a call. */
  readonly allowBackground: boolean;
  readonly authorizedAt: number;
}

interface PipWindow {
  readonly window: BrowserWindow;
  readonly isAutomatic: boolean;
  hasBeenShown: boolean;
}

interface PendingPipOpener extends PipOpenAuthorization {
  readonly timeout: NodeJS.Timeout;
}

const pendingPipOpeners = new Map<WebContents, PendingPipOpener>();
const ownWindows = new Map<WebContents, PipWindow>();
/** Also contains the windows that have made way for another and are about to close. */
const pipWindows = new WeakMap<BrowserWindow, PipWindow>();
const lastOpenAt = new WeakMap<WebContents, number>();

/** True while the page has a window that is shown or about to be. */
export function isPipSlotTaken(opener: WebContents): boolean {
  if (pendingPipOpeners.has(opener)) return true;
  const own = ownWindows.get(opener);
  if (!own || own.window.isDestroyed()) return false;
  return own.hasBeenShown || isRecent(lastOpenAt.get(opener) ?? 0, PIP_SHOW_GRACE_MS);
}

export function mayOpenPipWindow(opener: WebContents): boolean {
  const isTracked = ownWindows.has(opener) || ownWindows.size < MAX_TRACKED_PIP_OPENERS;
  return (
    isTracked &&
    pendingPipOpeners.size < MAX_TRACKED_PIP_OPENERS &&
    !isPipSlotTaken(opener) &&
    !isRecent(lastOpenAt.get(opener) ?? 0, PIP_REOPEN_COOLDOWN_MS)
  );
}

export function beginPendingPipOpener(opener: WebContents, authorization: PipOpenAuthorization): void {
  const timeout = setTimeout(() => endPendingPipOpen(opener), PIP_PENDING_CREATION_TIMEOUT_MS).unref();
  pendingPipOpeners.set(opener, { ...authorization, timeout });
  lastOpenAt.set(opener, Date.now());
  markServerWebContentsMediaSensitive(opener, "picture-in-picture");
}

export function getPendingPipOpen(opener: WebContents): PipOpenAuthorization | undefined {
  return pendingPipOpeners.get(opener);
}

export function endPendingPipOpen(opener: WebContents): void {
  clearTimeout(pendingPipOpeners.get(opener)?.timeout);
  pendingPipOpeners.delete(opener);
  clearMediaOwnershipIfDone(opener);
}

/** Turns the pending open into the opener's window. */
export function registerPipWindow(opener: WebContents, window: BrowserWindow, isAutomatic: boolean): void {
  const own = { window, isAutomatic, hasBeenShown: false };
  pipWindows.set(window, own);
  ownWindows.set(opener, own);
  endPendingPipOpen(opener);
  window.once("closed", () => {
    if (ownWindows.get(opener) === own) releasePipWindow(opener);
  });
}

/** Forgets which window the page has, and returns it. */
export function releasePipWindow(opener: WebContents): BrowserWindow | undefined {
  const own = ownWindows.get(opener);
  ownWindows.delete(opener);
  clearMediaOwnershipIfDone(opener);
  return own?.window;
}

function clearMediaOwnershipIfDone(opener: WebContents): void {
  if (pendingPipOpeners.has(opener) || ownWindows.has(opener)) return;
  clearServerWebContentsMediaSensitive(opener, "picture-in-picture");
}

export function markPipWindowShown(window: BrowserWindow): void {
  const known = pipWindows.get(window);
  if (known) known.hasBeenShown = true;
}

export function isPipWindow(window: BrowserWindow): boolean {
  return pipWindows.has(window);
}

/** True if the page's window opened without a user gesture. */
export function hasAutomaticPipWindow(opener: WebContents): boolean {
  return ownWindows.get(opener)?.isAutomatic === true;
}

/** Returns the windows that users have opened. They stay above the main window and its dialogs. */
export function listForegroundPipWindows(): BrowserWindow[] {
  return [...ownWindows.values()]
    .filter(({ window, isAutomatic }) => !isAutomatic && !window.isDestroyed())
    .map(({ window }) => window);
}

export function findPipOpener(window: BrowserWindow): WebContents | undefined {
  return [...ownWindows].find(([, own]) => own.window === window)?.[0];
}

export function isPipWindowFocusedForOpener(opener: WebContents): boolean {
  const window = ownWindows.get(opener)?.window;
  return window !== undefined && !window.isDestroyed() && window.isFocused();
}
