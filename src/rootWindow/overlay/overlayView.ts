import type { BrowserWindow, WebContents, WebContentsView } from "electron";
import { sleep } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { desktopStore, dispatch } from "../../store/store.shared.ts";
import { rememberFocusBeforeOverlay, restoreFocusAfterOverlay } from "../../workspaceContents/focusReturn.ts";
import { getHostWindow } from "../hostWindow.ts";
import { OVERLAY_DIALOGS, openDialogAtom } from "./openDialog.shared.ts";
import { isNativeWindowShortcut } from "./overlayKeys.ts";
import { createOverlayPage, loadOverlayPage } from "./overlayPage.ts";

/**
 * The overlay is a view that covers the root window and renders modal dialogs. It is created when a dialog
 * opens, kept hidden for a while for reuse, and recreated if its renderer crashes or hangs.
 */

const logger = createLogger("serverView/overlay");

const OVERLAY_LOADING_SCRIM_COLOR = "#33000000";
const OVERLAY_READY_COLOR = "#00000000";
const OVERLAY_UNRESPONSIVE_GRACE_MS = 5000;
const OVERLAY_REPLACEMENT_PAUSE_MS = 100;
const OVERLAY_RECOVERY_RETRY_DELAY_MS = 250;
const OVERLAY_RECOVERY_WINDOW_MS = 60_000;
const OVERLAY_MAX_RECOVERIES_PER_WINDOW = 3;
const OVERLAY_IDLE_DESTROY_DELAY_MS = 60_000;

interface Overlay {
  readonly view: WebContentsView;
  /** Kept separately because `view.webContents` is unavailable once the contents are closed. */
  readonly contents: WebContents;
  stopFollowingHost(): void;
}

let overlay: Overlay | undefined;
let desiredOverlayVisibility = false;
let isOverlayShutdownRequested = false;
let releaseFullScreen = () => {};
let idleDestroyTimer: ReturnType<typeof setTimeout> | undefined;
let overlayRecoveryRetryTimer: ReturnType<typeof setTimeout> | undefined;
let overlayRecoveryPromise: Promise<void> | undefined;
let overlayRecoveryAttempts: number[] = [];

/** True as soon as a dialog is requested, even before it is visible. The pages below then get no input. */
export function isModalOverlayBlockingInput(): boolean {
  return desiredOverlayVisibility;
}

export function isScreenSharingPickerOpen(): boolean {
  return desktopStore.get<string | null>(openDialogAtom) === "screen-sharing";
}

export function isScreenSharingPickerOverlayBlockingInput(): boolean {
  return isModalOverlayBlockingInput() && isScreenSharingPickerOpen();
}

export function setOverlayVisible(visible: boolean): void {
  if (isOverlayShutdownRequested) return;
  clearTimeout(idleDestroyTimer);
  const host = getHostWindow();
  const wasVisible = desiredOverlayVisibility;
  desiredOverlayVisibility = visible;
  if (visible) {
    if (host && !wasVisible) {
      rememberFocusBeforeOverlay(host);
      releaseFullScreen = lockFullScreen(host);
    }
    if (overlay) showOverlay(overlay);
    else recoverOverlay("visibility requested");
    return;
  }
  if (overlay) hideOverlay(overlay);
  if (!wasVisible) return;
  releaseFullScreen();
  if (host) restoreFocusAfterOverlay(host);
}

/** Disables full screen while a dialog is open on macOS, where the overlay cannot cover the native button. */
function lockFullScreen(host: BrowserWindow): () => void {
  if (process.platform !== "darwin") return () => {};
  const wasFullScreenable = host.isFullScreenable();
  host.setFullScreenable(false);
  return () => {
    if (!host.isDestroyed()) host.setFullScreenable(wasFullScreenable);
  };
}

function showOverlay({ view, contents }: Overlay): void {
  contents.setBackgroundThrottling(false);
  view.setVisible(true);
  ensureOverlayOnTop();
  focusOverlay();
}

function hideOverlay({ view, contents }: Overlay): void {
  view.setVisible(false);
  contents.setBackgroundThrottling(true);
  getHostWindow()?.contentView.removeChildView(view);
  idleDestroyTimer = setTimeout(destroyOverlay, OVERLAY_IDLE_DESTROY_DELAY_MS);
}

/** Moves the overlay back to the top. Call after adding another view to the window. */
export function ensureOverlayOnTop(): void {
  const host = getHostWindow();
  if (!desiredOverlayVisibility || !host || !overlay) return;
  if (host.contentView.children.at(-1) === overlay.view) return;
  host.contentView.addChildView(overlay.view);
  // Re-adding a view can make it lose focus.
  focusOverlay();
}

export function focusOverlay(): void {
  if (desiredOverlayVisibility && overlay && getHostWindow()?.isFocused()) overlay.contents.focus();
}

/**
 * Blocks keyboard and mouse input to `contents` while a dialog is open, and redirects focus to the overlay.
 */
export function yieldInputToOverlay(contents: WebContents): void {
  contents.on("focus", focusOverlay);
  contents.on("before-input-event", (event, input) => {
    if (isModalOverlayBlockingInput() && !isNativeWindowShortcut(input)) event.preventDefault();
  });
  contents.on("before-mouse-event", (event) => {
    if (isModalOverlayBlockingInput()) event.preventDefault();
  });
}

/** Creates or recreates the overlay, one attempt at a time. Retries while an open dialog has no overlay. */
function recoverOverlay(reason: string): void {
  if (overlayRecoveryPromise) return;
  clearTimeout(overlayRecoveryRetryTimer);
  overlayRecoveryPromise = recreateOverlay(reason).finally(() => {
    overlayRecoveryPromise = undefined;
    if (!desiredOverlayVisibility || overlay) return;
    overlayRecoveryRetryTimer = setTimeout(
      recoverOverlay,
      OVERLAY_RECOVERY_RETRY_DELAY_MS,
      "renderer creation retry",
    );
  });
}

async function recreateOverlay(reason: string): Promise<void> {
  const isReplacement = overlay !== undefined;
  destroyOverlay();
  if (!desiredOverlayVisibility) return;
  if (!canRecoverOverlay()) {
    logger.error("[wcv] overlay crash-loop guard stopped automatic recovery", reason);
    dismissUnavailableOverlayDialog();
    return;
  }
  if (isReplacement) {
    logger.warn("Recreating overlay renderer", reason);
    await sleep(OVERLAY_REPLACEMENT_PAUSE_MS);
  }
  const host = getHostWindow();
  if (!desiredOverlayVisibility || !host) return;
  try {
    await createOverlay(host);
  } catch (error) {
    if (isOverlayShutdownRequested) return;
    logger.error("[wcv] overlay creation failed", error);
    destroyOverlay();
  }
}

function canRecoverOverlay(): boolean {
  const now = performance.now();
  overlayRecoveryAttempts = overlayRecoveryAttempts.filter(
    (time) => now - time <= OVERLAY_RECOVERY_WINDOW_MS,
  );
  if (overlayRecoveryAttempts.length >= OVERLAY_MAX_RECOVERIES_PER_WINDOW) return false;
  overlayRecoveryAttempts.push(now);
  return true;
}

/** Closes a dialog that cannot be rendered, since it would only block input to the window. */
function dismissUnavailableOverlayDialog(): void {
  const openDialog = desktopStore.get(openDialogAtom);
  setOverlayVisible(false);
  if (openDialog) dispatch({ type: OVERLAY_DIALOGS[openDialog].dismissedBy });
}

async function createOverlay(host: BrowserWindow): Promise<void> {
  const view = createOverlayPage();
  const contents = view.webContents;
  overlay = { view, contents, stopFollowingHost: followHost(host, view) };
  watchOverlayProcess(contents);
  view.setBackgroundColor(OVERLAY_LOADING_SCRIM_COLOR);
  showOverlay(overlay);
  await loadOverlayPage(contents);
  logger.info("[wcv] overlay ready");
  view.setBackgroundColor(OVERLAY_READY_COLOR);
  focusOverlay();
}

function followHost(host: BrowserWindow, view: WebContentsView): () => void {
  const fit = () => {
    const { width, height } = host.getContentBounds();
    view.setBounds({ x: 0, y: 0, width, height });
  };
  const listeners = { resize: fit, maximize: fit, unmaximize: fit, restore: fit, focus: focusOverlay };
  fit();
  for (const [event, listener] of Object.entries(listeners)) host.on(event as "resize", listener);
  return () => {
    for (const [event, listener] of Object.entries(listeners))
      host.removeListener(event as "resize", listener);
  };
}

function watchOverlayProcess(contents: WebContents): void {
  let overlayUnresponsiveTimer: ReturnType<typeof setTimeout> | undefined;
  const replace = (reason: string) => {
    clearTimeout(overlayUnresponsiveTimer);
    if (overlay?.contents === contents) recoverOverlay(reason);
  };
  contents.on("render-process-gone", (_event, { reason }) => replace(`render-process-gone:${reason}`));
  contents.on("destroyed", () => replace("destroyed"));
  contents.on("responsive", () => clearTimeout(overlayUnresponsiveTimer));
  contents.on("unresponsive", () => {
    clearTimeout(overlayUnresponsiveTimer);
    overlayUnresponsiveTimer = setTimeout(() => {
      logger.warn("[wcv] terminating unresponsive overlay");
      contents.forcefullyCrashRenderer();
    }, OVERLAY_UNRESPONSIVE_GRACE_MS);
  });
}

function destroyOverlay(): void {
  clearTimeout(idleDestroyTimer);
  if (!overlay) return;
  const { view, contents, stopFollowingHost } = overlay;
  overlay = undefined;
  stopFollowingHost();
  getHostWindow()?.contentView.removeChildView(view);
  if (!contents.isDestroyed()) contents.close();
}

/** Destroys the overlay permanently. No dialog is shown after this. */
export function prepareOverlayForShutdown(): void {
  setOverlayVisible(false);
  isOverlayShutdownRequested = true;
  destroyOverlay();
}
