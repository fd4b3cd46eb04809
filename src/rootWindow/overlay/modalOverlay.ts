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
const OVERLAY_MAX_RECOVERIES_PER_WINDOW = 3;
const OVERLAY_IDLE_DESTROY_DELAY_MS = 60_000;

/** Disables full screen while a dialog is open on macOS, where the overlay cannot cover the native button. */
function lockFullScreen(host: BrowserWindow): Undo | undefined {
  if (process.platform !== "darwin") return undefined;
  const wasFullScreenable = host.isFullScreenable();
  host.setFullScreenable(false);
  return () => {
    if (!host.isDestroyed()) host.setFullScreenable(wasFullScreenable);
  };
}

/**
 * The view that covers the root window and renders modal dialogs. It is created when a dialog opens, kept
 * hidden for a while for reuse, and recreated if its renderer crashes or hangs.
 */
export class ModalOverlay {
  readonly #getHost: () => BrowserWindow | undefined;
  readonly #blockingListeners = createListeners<[isBlocking: boolean]>((error) =>
    logger.error("A listener for modal blocking failed", error),
  );
  #instance: OverlayInstance | undefined;
  #isWanted = false;
  #isShutDown = false;
  #isRecovering = false;
  #recoveryTimes: number[] = [];
  #releaseFullScreen: Undo | undefined;
  #idleDestroyTimer: ReturnType<typeof setTimeout> | undefined;
  #retryTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(getHost: () => BrowserWindow | undefined) {
    this.#getHost = getHost;
  }

  get isBlocking(): boolean {
    return this.#isWanted;
  }

  subscribeBlocking(listener: (isBlocking: boolean) => void): Undo {
    listener(this.#isWanted);
    return this.#blockingListeners.add(listener);
  }

  owns(contents: WebContents): boolean {
    return this.#instance?.contents === contents && !contents.isDestroyed();
  }

  raise(): void {
    this.#instance?.raise();
  }

  focus(): void {
    this.#instance?.focus();
  }

  setVisible(visible: boolean): void {
    if (this.#isShutDown) return;
    if (visible) this.#show();
    else if (this.#isWanted) this.#hide();
  }

  shutDown(): void {
    this.#isShutDown = true;
    this.#setWanted(false);
    holdFocusForDialog();
    this.#destroy();
  }

  #show(): void {
    clearTimeout(this.#idleDestroyTimer);
    holdFocusForDialog();
    this.#setWanted(true);
    if (this.#instance) this.#instance.show();
    else void this.#recover("visibility requested");
  }

  #hide(): void {
    this.#setWanted(false);
    clearTimeout(this.#retryTimer);
    if (this.#instance?.hide()) {
      this.#idleDestroyTimer = setTimeout(() => this.#destroy(), OVERLAY_IDLE_DESTROY_DELAY_MS).unref();
    } else {
      this.#destroy();
    }
    returnFocusAfterDialog();
  }

  #setWanted(isWanted: boolean): void {
    if (isWanted === this.#isWanted) return;
    this.#isWanted = isWanted;
    this.#releaseFullScreen?.();
    const host = this.#getHost();
    this.#releaseFullScreen = isWanted && host ? lockFullScreen(host) : undefined;
    this.#blockingListeners.notify(isWanted);
  }

  /** Creates or recreates the view, one attempt at a time. Retries while an open dialog has no view. */
  async #recover(reason: string): Promise<void> {
    if (this.#isRecovering) return;
    this.#isRecovering = true;
    try {
      await this.#recreate(reason);
    } catch (error) {
      if (!this.#isShutDown) logger.error("[wcv] overlay creation failed", error);
      this.#destroy();
    }
    this.#isRecovering = false;
    if (!this.#isWanted || this.#instance) return;
    const retry = () => void this.#recover("renderer creation retry");
    this.#retryTimer = setTimeout(retry, OVERLAY_RECOVERY_RETRY_DELAY_MS);
  }

  async #recreate(reason: string): Promise<void> {
    const isReplacement = this.#instance !== undefined;
    this.#destroy();
    if (!this.#isWanted) return;
    if (!this.#admitRecovery()) {
      logger.error("[wcv] overlay crash-loop guard stopped automatic recovery", reason);
      this.#dismissUnavailableDialog();
      return;
    }
    if (isReplacement) {
      logger.warn("Recreating overlay renderer", reason);
      await sleep(OVERLAY_REPLACEMENT_PAUSE_MS);
      if (!this.#isWanted) return;
    } else {
      logger.debug("Creating overlay renderer", reason);
    }
    const host = this.#getHost();
    if (!host) throw new Error("createOverlayView: host window must be set first");
    this.#instance = new OverlayInstance(host, (loss) => void this.#recover(loss));
    await this.#instance.start();
    logger.info("[wcv] overlay ready", { openDialog: desktopStore.get(openDialogAtom) });
  }

  #admitRecovery(): boolean {
    const now = performance.now();
    this.#recoveryTimes = this.#recoveryTimes.filter((time) => now - time <= OVERLAY_RECOVERY_WINDOW_MS);
    if (this.#recoveryTimes.length >= OVERLAY_MAX_RECOVERIES_PER_WINDOW) return false;
    this.#recoveryTimes.push(now);
    return true;
  }

  /** Closes a dialog that cannot be rendered, since it would only block input to the window. */
  #dismissUnavailableDialog(): void {
    const dialog = desktopStore.get(openDialogAtom);
    this.#hide();
    dispatch({ type: dialog ? DIALOG_DISMISSALS[dialog] : OVERLAY_DIALOG_UNAVAILABLE });
  }

  #destroy(): void {
    clearTimeout(this.#retryTimer);
    clearTimeout(this.#idleDestroyTimer);
    const instance = this.#instance;
    this.#instance = undefined;
    instance?.destroy();
  }
}
