/*
 * Covers a window with a splash page while the workspace behind it loads, then fades the page out
 * and removes it. One module-level record holds the current splash, and the functions that act on
 * a splash do nothing without it. A workspace that paints, fails to load or crashes ends the
 * splash at once, whereas a missing workspace or the maximum duration ends it only once the shell
 * is ready. These paths meet in one hide step, which fades the page, calls `onHidden` and disposes
 * of the splash. Closing the window disposes of it directly.
 */
import { type BrowserWindow, type WebContents, WebContentsView } from "electron";
import { getLocalAppUrl } from "../../ipc/localPages.ts";
import { createHardenedWebPreferences, restrictWindowNavigation } from "../../ipc/pageSecurity.ts";
import { listenTo } from "../../lang/listenTo.ts";
import { withPromiseTimeout } from "../../lang/time.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { runInDocument } from "../../workspaceContents/documentLifetimes.ts";
import { CHROME_BAR_HEIGHT } from "../chromeBar.shared.ts";
import { removePageView } from "../pageFocus.ts";
import { type WorkspaceOutcome, watchActiveWorkspace } from "./launchSplashProbe.ts";
import {
  LAUNCH_SPLASH_MAX_MS,
  ZORBEL_SPLASH_FADE_MS,
  ZORBEL_SPLASH_SETTLE_BUDGET_MS,
} from "./launchSplashTimes.shared.ts";

const logger = createLogger("ui/launchSplash");

export const ZORBEL_NATIVE_SPLASH_COLOR = "#FF006B";

const LAUNCH_SPLASH_URL = getLocalAppUrl("launch-splash.html");
/**
 * Adds up to 1700 + 200 + 350 = 2250 ms: the time to settle, the fade itself and some slack.
 */
const LAUNCH_SPLASH_HIDE_BUDGET_MS = ZORBEL_SPLASH_SETTLE_BUDGET_MS + ZORBEL_SPLASH_FADE_MS + 350;

type LaunchSplashHideReason =
  WorkspaceOutcome | "no-workspace-view" | "max-duration" | "page-failed" | "shell-load-failed";

interface LaunchSplash {
  readonly window: BrowserWindow;
  readonly view: WebContentsView;
  /** Kept separately because `view.webContents` is unavailable once the contents are destroyed. */
  readonly contents: WebContents;
  readonly shownAt: number;
  readonly maxTimer: ReturnType<typeof setTimeout>;
  readonly stopFollowingWindow: Undo;
  readonly onHidden: () => void;
  stopProbe?: Undo;
  /**
   * Set when the fade starts. The view is still in the window then, but the splash no longer
   * counts as visible and ignores further reasons to hide.
   */
  isHiding?: boolean;
  isShellReady?: boolean;
  /**
   * Remembered because the timer can fire before the shell is ready, and the hide then has to wait
   * for the shell.
   */
  hasMaximumPassed?: boolean;
  hasNoWorkspace?: boolean;
}

let splash: LaunchSplash | undefined;

/** Covers the window until the active workspace has painted or failed, or the wait times out. */
export function showLaunchSplash(
  window: BrowserWindow,
  { version, onHidden }: { readonly version: string; readonly onHidden: () => void },
): void {
  const view = createSplashView();
  const fitToWindow = () => {
    const { width, height } = window.getContentBounds();
    view.setBounds({ x: 0, y: 0, width, height });
  };
  fitToWindow();
  window.contentView.addChildView(view);
  const events = listenTo(window);
  events.on("resize", fitToWindow);
  events.on("closed", disposeLaunchSplash);

  const contents = view.webContents;
  splash = {
    window,
    view,
    contents,
    shownAt: performance.now(),
    maxTimer: setTimeout(handleMaxDuration, LAUNCH_SPLASH_MAX_MS).unref(),
    stopFollowingWindow: events.stop,
    onHidden,
  };
  const fragment = `v=${encodeURIComponent(version)}&bar=${CHROME_BAR_HEIGHT}`;
  contents.loadURL(`${LAUNCH_SPLASH_URL}#${fragment}`).catch((error) => {
    // `loadURL` also rejects if the splash was disposed while loading, which is not a failure.
    if (!splash) return;
    logger.warn("The launch splash page failed to load", error);
    hideLaunchSplash("page-failed");
  });
}

function createSplashView(): WebContentsView {
  const view = new WebContentsView({
    webPreferences: createHardenedWebPreferences({
      autoplayPolicy: "user-gesture-required",
      spellcheck: false,
      // Otherwise the splash would take focus, which would be lost when it is removed.
      focusOnNavigation: false,
    }),
  });
  view.setBackgroundColor("#00000000");
  // The page is loaded with a fragment that holds the version and the bar height, so only the part
  // before "#" is compared.
  restrictWindowNavigation(view.webContents, (url) => url.split("#")[0] === LAUNCH_SPLASH_URL);
  return view;
}

export function isLaunchSplashVisible(): boolean {
  return splash !== undefined && !splash.isHiding;
}

/** Moves the splash back to the top. Call after adding another view to the window. */
export function raiseLaunchSplash(): void {
  if (!splash || splash.window.isDestroyed()) return;
  const { contentView } = splash.window;
  try {
    // Adding a view that is already a child moves it to the top.
    if (contentView.children.at(-1) !== splash.view) contentView.addChildView(splash.view);
  } catch (error) {
    logger.warn("Could not raise the launch splash", error);
  }
}

/** Sets the workspace page that the splash waits for. Pass null if no workspace view is shown. */
export function noteActiveWorkspaceContents(contents: WebContents | null): void {
  if (!splash || splash.isHiding) return;
  // The previous page's probe may still be running, and its answer must not hide the splash for a
  // page that is no longer active.
  splash.stopProbe?.();
  const workspace = contents?.isDestroyed() ? null : contents;
  // Set on each call, so a workspace that arrives before the shell is ready cancels an earlier
  // null.
  splash.hasNoWorkspace = !workspace;
  if (workspace) splash.stopProbe = watchActiveWorkspace(workspace, hideLaunchSplash);
  else hideIfNothingToAwait();
}

export function markLaunchSplashShellReady(): void {
  if (splash) splash.isShellReady = true;
  hideIfNothingToAwait();
}

/**
 * Hides the splash without waiting for the shell to be marked ready, which may not happen after a
 * failed load.
 */
export function releaseLaunchSplashAfterShellFailure(): void {
  hideLaunchSplash("shell-load-failed");
}

function handleMaxDuration(): void {
  if (splash) splash.hasMaximumPassed = true;
  hideIfNothingToAwait();
}

/** Before the shell is ready, the window would be blank without the splash. */
function hideIfNothingToAwait(): void {
  if (!splash?.isShellReady) return;
  // Checked first, so this is the logged reason if the maximum duration has passed as well.
  if (splash.hasNoWorkspace) hideLaunchSplash("no-workspace-view");
  else if (splash.hasMaximumPassed) hideLaunchSplash("max-duration");
}

/**
 * Only the first reason counts. Later calls return early, so the fade, the log entry and
 * `onHidden` are not repeated.
 */
function hideLaunchSplash(reason: LaunchSplashHideReason): void {
  if (!splash || splash.isHiding) return;
  const { contents, shownAt, maxTimer, stopProbe, onHidden } = splash;
  splash.isHiding = true;
  clearTimeout(maxTimer);
  stopProbe?.();
  logger.info("Launch splash leaving", { reason, elapsedMs: Math.round(performance.now() - shownAt) });
  // `onHidden` runs when the fade is over but before the view is removed, and `finally` removes
  // the view even if `onHidden` throws.
  void fadeOut(contents).then(onHidden).finally(disposeLaunchSplash);
}

async function fadeOut(contents: WebContents): Promise<void> {
  // A destroyed or crashed page cannot run the fade script, so waiting for it would only delay the
  // removal.
  if (contents.isDestroyed() || contents.isCrashed()) return;
  const faded = runInDocument(contents, "globalThis.zorbelLaunchSplash?.hide()");
  // The view is removed even if the fade fails or times out.
  await withPromiseTimeout(faded, LAUNCH_SPLASH_HIDE_BUDGET_MS, "The splash did not fade").catch(() => {});
}

/**
 * Runs after the fade, or directly when the window closes. In the second case `onHidden` is not
 * called unless a fade had already begun.
 */
function disposeLaunchSplash(): void {
  if (!splash) return;
  const { window, view, contents, maxTimer, stopProbe, stopFollowingWindow } = splash;
  // Cleared before the cleanup, so that a repeated call, or the `loadURL` rejection that disposal
  // can cause, finds no splash and returns.
  splash = undefined;
  clearTimeout(maxTimer);
  stopProbe?.();
  stopFollowingWindow();
  try {
    if (!window.isDestroyed()) removePageView(window, view, contents);
  } catch (error) {
    logger.warn("Could not detach the launch splash", error);
  }
  // Detaching a view does not destroy its contents, so they are closed here, even if the window is
  // already gone or the detaching failed.
  if (!contents.isDestroyed()) contents.close();
}
