/*
 * Keeps the capture pill's window in step with the capture session. `update()` and the window's
 * own events lead to `#showOverlayWindow()`, which creates the window when needed, waits for its
 * page to be ready, then places it, sends the state and shows it. Page messages go back to the
 * session or to the commands given to the constructor. Failures share one counter: each destroys
 * the window and starts a delayed retry, until the limit ends the recovery. Between captures the
 * window is only hidden, and is destroyed after a minute.
 */
import type { DesktopIpcArgs } from "../../ipc/contracts.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import {
  FloatingWindow,
  type FloatingWindowFailure,
} from "../../rootWindow/floatingWindow/floatingWindow.ts";
import type { CaptureSession } from "../captureSession.ts";
import type { ShareStopper } from "../shareStopper.ts";
import { CAPTURE_PILL_STATE_CHANNEL } from "./capturePillState.shared.ts";
import { PillPlacement } from "./pillPlacement.ts";

const logger = createLogger("screen-sharing/overlay");

const SCREEN_SHARING_OVERLAY_READY_TIMEOUT_MS = 3000;
/** A pill that has worked for this long starts again with a clean record. */
const SCREEN_SHARING_OVERLAY_STABILITY_MS = 10_000;
const SCREEN_SHARING_OVERLAY_LOAD_RETRY_DELAY = 500;
/**
 * The fourth failure in a row is not retried, so at most three retries follow each other.
 */
const SCREEN_SHARING_OVERLAY_MAX_CONSECUTIVE_FAILURES = 4;
const OVERLAY_IDLE_DESTROY_MS = 60_000;

interface PillCommands {
  stop(): void;
  sendClipCommand(command: DesktopIpcArgs<"screen-sharing-overlay/clip-command">[0]): void;
}

/**
 * The small floating window that says what is being captured and offers to stop it. A capture must not go on
 * without it, so after repeated failures the capture is stopped.
 */
export class CapturePill {
  readonly #session: CaptureSession;
  readonly #stopper: ShareStopper;
  readonly #commands: PillCommands;
  readonly #placement: PillPlacement;
  #overlayWindow: FloatingWindow | undefined;
  #overlayRecoveryFailures = 0;
  #overlayLoadRetryTimer: NodeJS.Timeout | undefined;
  #overlayStabilityTimer: NodeJS.Timeout | undefined;
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(session: CaptureSession, stopper: ShareStopper, commands: PillCommands) {
    this.#session = session;
    this.#stopper = stopper;
    this.#commands = commands;
    this.#placement = new PillPlacement(session);
    session.onGrantChange((change) => {
      if (change !== "started") return;
      // A new grant must not inherit old failures. Cancelling the retry also matters because a
      // pending one keeps `#showOverlayWindow()` from creating a window at once.
      this.#overlayRecoveryFailures = 0;
      this.#cancelRetry();
    });
  }

  /** Shows, refreshes or hides the pill. Throws if its window cannot be created. */
  update(): void {
    if (this.#session.hasAnyActiveCaptureRow) this.#showOverlayWindow();
    else this.#hideUntilNextCapture();
  }

  #showOverlayWindow(): void {
    const { isScreenSharingShutdownPending, isOverlayRecoveryExhausted, hasAnyActiveCaptureRow } =
      this.#session;
    // Checked here as well as in `update()`, because timers and window events also come this way.
    if (isScreenSharingShutdownPending || isOverlayRecoveryExhausted || !hasAnyActiveCaptureRow) return;
    clearTimeout(this.#idleTimer);
    this.#idleTimer = undefined;
    // While a retry is waiting, an update must not create the window early and so defeat the
    // growing delay.
    if (!this.#overlayWindow && !this.#overlayLoadRetryTimer)
      this.#overlayWindow = this.#createOverlayWindow();
    // A new window stops here; `#handleOverlayReady()` comes back once its page has reported.
    if (!this.#overlayWindow?.isReady) return;
    if (!this.#placement.positionOverlayWindow(this.#overlayWindow)) {
      this.#overlayWindow.hide();
      return;
    }
    // Sent before showing, so that a reused window is told of the new capture first.
    this.#sendState();
    this.#overlayWindow.show();
  }

  /** Called where no caller could handle an exception, such as after a display change. */
  #showOrRetry(): void {
    try {
      this.#showOverlayWindow();
    } catch (error) {
      this.recordCreationFailure(error);
    }
  }

  #hideUntilNextCapture(): void {
    this.#placement.forgetDisplays();
    if (!this.#overlayWindow) return;
    this.#sendState();
    this.#overlayWindow.hide();
    // `??=` keeps the first deadline, so repeated updates without a capture do not put off the
    // destruction.
    this.#idleTimer ??= setTimeout(() => {
      this.#idleTimer = undefined;
      // `#showOverlayWindow()` can return before it clears this timer, so a capture may be active
      // by now.
      if (!this.#session.hasAnyActiveCaptureRow) this.#destroyOverlayWindow();
    }, OVERLAY_IDLE_DESTROY_MS).unref();
  }

  #sendState(): void {
    this.#overlayWindow?.send(CAPTURE_PILL_STATE_CHANNEL, this.#session.getOverlayState());
  }

  #createOverlayWindow(): FloatingWindow {
    const floating = new FloatingWindow({
      page: "capture-pill.html",
      query: process.platform === "linux" ? { opaque: "true" } : {},
      bridge: "capturePill.bridge.js",
      readyChannel: "screen-sharing-overlay/ready",
      readyTimeoutMs: SCREEN_SHARING_OVERLAY_READY_TIMEOUT_MS,
      appearance: { ...this.#placement.getPillSize(), movable: true },
      onReady: () => this.#handleOverlayReady(),
      onFailure: (failure) => this.#handleFailure(failure),
      onDisplayChange: () => this.#showOrRetry(),
      // `floating` is still unassigned while the constructor runs, so this callback must not be
      // called before it returns.
      onUserMove: () => this.#placement.handleMove(floating),
    });
    floating.on("screen-sharing-overlay/request-state", () => this.#sendState());
    floating.on("screen-sharing-overlay/toggle-collapsed", () => this.#toggleCollapsed());
    floating.on("screen-sharing-overlay/stop", () => this.#commands.stop());
    floating.on("screen-sharing-overlay/clip-command", (command) => {
      const { stopState, grant } = this.#session;
      if (stopState !== "pending" && grant?.purpose === "clip") this.#commands.sendClipCommand(command);
    });
    floating.window.on("close", (event) => {
      // During a capture, closing only collapses the pill. While a stop is pending it cannot be
      // collapsed, so it is shown again as it is.
      if (this.#session.isScreenSharingShutdownPending || !this.#session.hasAnyActiveCaptureRow) return;
      event.preventDefault();
      if (this.#session.stopState === "pending") this.#showOrRetry();
      else this.#setOverlayCollapsed(true);
    });
    return floating;
  }

  #handleOverlayReady(): void {
    this.#showOrRetry();
    clearTimeout(this.#overlayStabilityTimer);
    // A window that fails sooner has this timer cleared by `#destroyOverlayWindow()`, so quick
    // crash loops keep adding to the count.
    this.#overlayStabilityTimer = setTimeout(() => {
      this.#overlayRecoveryFailures = 0;
    }, SCREEN_SHARING_OVERLAY_STABILITY_MS).unref();
  }

  #toggleCollapsed(): void {
    if (this.#session.stopState !== "pending") this.#setOverlayCollapsed(!this.#session.isOverlayCollapsed);
  }

  #setOverlayCollapsed(isCollapsed: boolean): void {
    if (this.#session.isOverlayCollapsed === isCollapsed) return;
    this.#session.isOverlayCollapsed = isCollapsed;
    this.#session.broadcastOverlayState();
  }

  /** Does nothing if nothing is captured. */
  showNativeScreenSharingControls(): void {
    if (!this.#session.hasAnyActiveCaptureRow) return;
    // Not done through `#setOverlayCollapsed()`, which would skip the broadcast for a pill that is
    // already expanded.
    this.#session.isOverlayCollapsed = false;
    this.#session.broadcastOverlayState();
  }

  #handleFailure(failure: FloatingWindowFailure): void {
    // A plain close does not count as a failure and starts no retry; the next `update()` during a
    // capture creates a new window.
    if (failure.kind === "closed") this.#destroyOverlayWindow();
    else this.#recordOverlayFailure(describeFailure(failure), "error" in failure ? failure.error : undefined);
  }

  recordCreationFailure(error: unknown): void {
    this.#recordOverlayFailure("Failed to create native screen sharing controls", error);
  }

  #recordOverlayFailure(reason: string, error?: unknown): void {
    this.#overlayRecoveryFailures += 1;
    logger.error(reason, ...(error === undefined ? [] : [error]));
    // Must come before the retry, which creates a window only if none is held.
    this.#destroyOverlayWindow();
    const session = this.#session;
    if (this.#overlayRecoveryFailures < SCREEN_SHARING_OVERLAY_MAX_CONSECUTIVE_FAILURES)
      this.#scheduleRetry();
    else if (!session.hasAnyActiveCaptureRow)
      logger.warn("Capture pill recovery paused until the next capture starts.");
    else {
      // Set before the stop, so that nothing on the way tries to create the pill once more.
      session.isOverlayRecoveryExhausted = true;
      if (!session.grant) return;
      this.#stopper.forceStopSharingWorkspace(
        session.grant,
        "Screen sharing controls repeatedly failed; stopping capture fail-closed.",
      );
    }
  }

  #scheduleRetry(): void {
    if (this.#session.isScreenSharingShutdownPending || this.#overlayLoadRetryTimer) return;
    // The count is already raised, so the waits are 500 * 2 = 1000 ms, then 2000 and 4000 ms.
    this.#overlayLoadRetryTimer = setTimeout(
      () => {
        // Must be cleared first, or `#showOverlayWindow()` would take the retry as still waiting
        // and create nothing.
        this.#overlayLoadRetryTimer = undefined;
        this.#showOrRetry();
      },
      SCREEN_SHARING_OVERLAY_LOAD_RETRY_DELAY * 2 ** this.#overlayRecoveryFailures,
    ).unref();
  }

  #cancelRetry(): void {
    clearTimeout(this.#overlayLoadRetryTimer);
    this.#overlayLoadRetryTimer = undefined;
  }

  /** Nothing creates the pill again after this. */
  prepareForShutdown(): void {
    this.#cancelRetry();
    this.#placement.savePositions();
  }

  tearDown(): void {
    this.#cancelRetry();
    this.#destroyOverlayWindow();
  }

  #destroyOverlayWindow(): void {
    clearTimeout(this.#overlayStabilityTimer);
    clearTimeout(this.#idleTimer);
    this.#idleTimer = undefined;
    this.#placement.savePositions();
    const floating = this.#overlayWindow;
    // Forgotten before `destroy()`, so that a close reported during that call finds no window to
    // destroy again.
    this.#overlayWindow = undefined;
    floating?.destroy();
  }
}

function describeFailure(failure: FloatingWindowFailure): string {
  switch (failure.kind) {
    case "crashed":
      return `Screen sharing controls renderer exited (${failure.reason}); recreating it.`;
    case "unresponsive":
      return "Screen sharing controls became unresponsive; recreating them.";
    case "not-ready":
      return "Screen sharing controls did not report renderer readiness.";
    default:
      return "Failed to load screen sharing overlay window.";
  }
}
