/*
 * Keeps at most one overlay view in line with whether a dialog is wanted. `setVisible` records the
 * wish, then reuses the existing instance or enters the recovery path, which also handles an
 * instance that reports its loss. Creation is asynchronous and the dialog may close meanwhile, so
 * the wish is read again after waiting. A limit on attempts ends a crash loop by dismissing the
 * dialog, and `shutDown` is final.
 */
import type { BrowserWindow, WebContents } from "electron";
import { createListeners } from "../../lang/listeners.shared.ts";
import { sleep } from "../../lang/time.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { OVERLAY_DIALOG_UNAVAILABLE } from "../../store/actions.shared.ts";
import { desktopStore, dispatch } from "../../store/store.shared.ts";
import { holdFocusForDialog, returnFocusAfterDialog } from "../pageFocus.ts";
import { DIALOG_DISMISSALS, openDialogAtom } from "./openDialog.shared.ts";
import { OverlayInstance } from "./overlayInstance.ts";
import { logger } from "./overlayPage.ts";

const OVERLAY_REPLACEMENT_PAUSE_MS = 100;
const OVERLAY_RECOVERY_RETRY_DELAY_MS = 250;
const OVERLAY_RECOVERY_WINDOW_MS = 60_000;
/**
 * First creations count too, not just replacements.
 */
const OVERLAY_MAX_RECOVERIES_PER_WINDOW = 3;
const OVERLAY_IDLE_DESTROY_DELAY_MS = 60_000;

/** Disables full screen while a dialog is open on macOS, where the overlay cannot cover the native button. */
function lockFullScreen(host: BrowserWindow): Undo | undefined {
  if (process.platform !== "darwin") return undefined;
  const wasFullScreenable = host.isFullScreenable();
  host.setFullScreenable(false);
  return () => {
    // The window may be gone by the time the dialog closes, and Electron throws when a destroyed
    // window is used.
    if (!host.isDestroyed()) host.setFullScreenable(wasFullScreenable);
  };
}

/**
 * The view that covers the root window and renders modal dialogs. It is created when a dialog opens, kept
 * hidden for a while for reuse, and recreated if its renderer crashes or hangs.
 */
export class ModalOverlay {
  readonly #getHost: () => BrowserWindow | undefined;
  readonly #modalBlockingListeners = createListeners<[isBlocking: boolean]>((error) =>
    logger.error("A listener for modal blocking failed", error),
  );
  /**
   * Set before the page has finished starting, so its presence doesn't mean that the page is
   * ready.
   */
  #instance: OverlayInstance | undefined;
  /**
   * What the callers want, which can be true while no view exists yet.
   */
  #desiredOverlayVisibility = false;
  #isOverlayShutdownRequested = false;
  #isRecovering = false;
  #overlayRecoveryAttempts: number[] = [];
  #releaseFullScreen: Undo | undefined;
  #overlayIdleDestroyTimer: ReturnType<typeof setTimeout> | undefined;
  #overlayRecoveryRetryTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(getHost: () => BrowserWindow | undefined) {
    this.#getHost = getHost;
  }

  get isBlocking(): boolean {
    return this.#desiredOverlayVisibility;
  }

  subscribeBlocking(listener: (isBlocking: boolean) => void): Undo {
    listener(this.#desiredOverlayVisibility);
    return this.#modalBlockingListeners.add(listener);
  }

  owns(contents: WebContents): boolean {
    return this.#instance?.contents === contents && !contents.isDestroyed();
  }

  raise(): void {
    this.#instance?.raise();
  }

  focusOverlay(): void {
    this.#instance?.focusOverlay();
  }

  /**
   * A repeated show runs again and brings the existing view back, while hiding has an effect only
   * if a dialog was wanted.
   */
  setVisible(visible: boolean): void {
    if (this.#isOverlayShutdownRequested) return;
    if (visible) this.#show();
    else if (this.#desiredOverlayVisibility) this.#hide();
  }

  shutDown(): void {
    // Set first, so that later calls to `setVisible` do nothing and a creation that this
    // interrupts isn't logged as an error.
    this.#isOverlayShutdownRequested = true;
    this.#setWanted(false);
    // Drops a return of the focus that is still pending from an earlier close.
    holdFocusForDialog();
    this.#destroyOverlayView();
  }

  #show(): void {
    // Without this, the timer from the last hide would destroy the view while it is in use again.
    clearTimeout(this.#overlayIdleDestroyTimer);
    holdFocusForDialog();
    this.#setWanted(true);
    if (this.#instance) this.#instance.showExistingOverlayView();
    else void this.#recoverOverlayView("visibility requested");
  }

  #hide(): void {
    this.#setWanted(false);
    clearTimeout(this.#overlayRecoveryRetryTimer);
    // A view that can't be kept hidden for reuse is destroyed at once. The idle timer is
    // unreferenced, so it doesn't keep the process alive.
    if (this.#instance?.hideExistingOverlayView()) {
      this.#overlayIdleDestroyTimer = setTimeout(
        () => this.#destroyOverlayView(),
        OVERLAY_IDLE_DESTROY_DELAY_MS,
      ).unref();
    } else {
      this.#destroyOverlayView();
    }
    returnFocusAfterDialog();
  }

  #setWanted(isWanted: boolean): void {
    if (isWanted === this.#desiredOverlayVisibility) return;
    // Changed before the listeners run, so one that reads `isBlocking` sees the new value.
    this.#desiredOverlayVisibility = isWanted;
    this.#releaseFullScreen?.();
    const host = this.#getHost();
    this.#releaseFullScreen = isWanted && host ? lockFullScreen(host) : undefined;
    this.#modalBlockingListeners.notify(isWanted);
  }

  /** Creates or recreates the view, one attempt at a time. Retries while an open dialog has no view. */
  async #recoverOverlayView(reason: string): Promise<void> {
    // A call during a running attempt is dropped. The check after the attempt schedules a retry if
    // a dialog is still left without a view.
    if (this.#isRecovering) return;
    this.#isRecovering = true;
    try {
      await this.#recreate(reason);
    } catch (error) {
      if (!this.#isOverlayShutdownRequested) logger.error("[wcv] overlay creation failed", error);
      this.#destroyOverlayView();
    }
    this.#isRecovering = false;
    if (!this.#desiredOverlayVisibility || this.#instance) return;
    const retry = () => void this.#recoverOverlayView("renderer creation retry");
    this.#overlayRecoveryRetryTimer = setTimeout(retry, OVERLAY_RECOVERY_RETRY_DELAY_MS);
  }

  async #recreate(reason: string): Promise<void> {
    // Read before the old view is destroyed, which clears `#instance`.
    const isReplacement = this.#instance !== undefined;
    this.#destroyOverlayView();
    if (!this.#desiredOverlayVisibility) return;
    if (!this.#canRecoverOverlay()) {
      logger.error("[wcv] overlay crash-loop guard stopped automatic recovery", reason);
      this.#dismissUnavailableOverlayDialog();
      return;
    }
    if (isReplacement) {
      logger.warn("Recreating overlay renderer", reason);
      await sleep(OVERLAY_REPLACEMENT_PAUSE_MS);
      // The dialog may have closed during the pause, and a view created now would have no use.
      if (!this.#desiredOverlayVisibility) return;
    } else {
      logger.debug("Creating overlay renderer", reason);
    }
    const host = this.#getHost();
    if (!host) throw new Error("createOverlayView: host window must be set first");
    // Stored before `start` is awaited, so that hiding or shutting down can reach a view that is
    // still loading.
    this.#instance = new OverlayInstance(host, (loss) => void this.#recoverOverlayView(loss));
    await this.#instance.start();
    logger.info("[wcv] overlay ready", { openDialog: desktopStore.get(openDialogAtom) });
  }

  /**
   * Counts attempts in a sliding minute. After attempts at 0, 10 and 20 seconds, one at 30 is
   * refused and not recorded; at 61 the first has expired, so an attempt is allowed again.
   */
  #canRecoverOverlay(): boolean {
    const now = performance.now();
    this.#overlayRecoveryAttempts = this.#overlayRecoveryAttempts.filter(
      (time) => now - time <= OVERLAY_RECOVERY_WINDOW_MS,
    );
    if (this.#overlayRecoveryAttempts.length >= OVERLAY_MAX_RECOVERIES_PER_WINDOW) return false;
    this.#overlayRecoveryAttempts.push(now);
    return true;
  }

  /** Closes a dialog that cannot be rendered, since it would only block input to the window. */
  #dismissUnavailableOverlayDialog(): void {
    // Read before hiding, because hiding notifies listeners that could change the open dialog.
    // Hiding also withdraws the wish, which keeps `#recoverOverlayView` from scheduling another
    // retry.
    const dialog = desktopStore.get(openDialogAtom);
    this.#hide();
    dispatch({ type: dialog ? DIALOG_DISMISSALS[dialog] : OVERLAY_DIALOG_UNAVAILABLE });
  }

  #destroyOverlayView(): void {
    clearTimeout(this.#overlayRecoveryRetryTimer);
    clearTimeout(this.#overlayIdleDestroyTimer);
    const instance = this.#instance;
    // Cleared before `destroy`, so that code running during the destruction no longer finds this
    // instance.
    this.#instance = undefined;
    instance?.destroy();
  }
}
