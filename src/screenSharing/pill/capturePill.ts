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

const READY_TIMEOUT_MS = 3000;
/** A pill that has worked for this long starts again with a clean record. */
const STABILITY_MS = 10_000;
const RETRY_DELAY_MS = 500;
const MAX_CONSECUTIVE_FAILURES = 4;
const IDLE_DESTROY_MS = 60_000;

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
  #floating: FloatingWindow | undefined;
  #failures = 0;
  #retryTimer: NodeJS.Timeout | undefined;
  #stabilityTimer: NodeJS.Timeout | undefined;
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(session: CaptureSession, stopper: ShareStopper, commands: PillCommands) {
    this.#session = session;
    this.#stopper = stopper;
    this.#commands = commands;
    this.#placement = new PillPlacement(session);
    session.onGrantChange((change) => {
      if (change !== "started") return;
      this.#failures = 0;
      this.#cancelRetry();
    });
  }

  /** Shows, refreshes or hides the pill. Throws if its window cannot be created. */
  update(): void {
    if (this.#session.isPillWanted) this.#show();
    else this.#hideUntilNextCapture();
  }

  #show(): void {
    const { isShutdownPending, hasLostControls, isPillWanted } = this.#session;
    if (isShutdownPending || hasLostControls || !isPillWanted) return;
    clearTimeout(this.#idleTimer);
    this.#idleTimer = undefined;
    if (!this.#floating && !this.#retryTimer) this.#floating = this.#createWindow();
    if (!this.#floating?.isReady) return;
    if (!this.#placement.place(this.#floating)) {
      this.#floating.hide();
      return;
    }
    this.#sendState();
    this.#floating.show();
  }

  /** Called where no caller could handle an exception, such as after a display change. */
  #showOrRetry(): void {
    try {
      this.#show();
    } catch (error) {
      this.recordCreationFailure(error);
    }
  }

  #hideUntilNextCapture(): void {
    this.#placement.forgetDisplays();
    if (!this.#floating) return;
    this.#sendState();
    this.#floating.hide();
    this.#idleTimer ??= setTimeout(() => {
      this.#idleTimer = undefined;
      if (!this.#session.isPillWanted) this.#destroyWindow();
    }, IDLE_DESTROY_MS).unref();
  }

  #sendState(): void {
    this.#floating?.send(CAPTURE_PILL_STATE_CHANNEL, this.#session.getPillState());
  }

  #createWindow(): FloatingWindow {
    const floating = new FloatingWindow({
      page: "capture-pill.html",
      query: process.platform === "linux" ? { opaque: "true" } : {},
      bridge: "capturePill.bridge.js",
      readyChannel: "screen-sharing-overlay/ready",
      readyTimeoutMs: READY_TIMEOUT_MS,
      appearance: { ...this.#placement.getPillSize(), movable: true },
      onReady: () => this.#handleReady(),
      onFailure: (failure) => this.#handleFailure(failure),
      onDisplayChange: () => this.#showOrRetry(),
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
      if (this.#session.isShutdownPending || !this.#session.isPillWanted) return;
      event.preventDefault();
      if (this.#session.stopState === "pending") this.#showOrRetry();
      else this.#setCollapsed(true);
    });
    return floating;
  }

  #handleReady(): void {
    this.#showOrRetry();
    clearTimeout(this.#stabilityTimer);
    this.#stabilityTimer = setTimeout(() => {
      this.#failures = 0;
    }, STABILITY_MS).unref();
  }

  #toggleCollapsed(): void {
    if (this.#session.stopState !== "pending") this.#setCollapsed(!this.#session.isCollapsed);
  }

  #setCollapsed(isCollapsed: boolean): void {
    if (this.#session.isCollapsed === isCollapsed) return;
    this.#session.isCollapsed = isCollapsed;
    this.#session.publish();
  }

  /** Does nothing if nothing is captured. */
  showExpanded(): void {
    if (!this.#session.isPillWanted) return;
    this.#session.isCollapsed = false;
    this.#session.publish();
  }

  #handleFailure(failure: FloatingWindowFailure): void {
    if (failure.kind === "closed") this.#destroyWindow();
    else this.#recordFailure(describeFailure(failure), "error" in failure ? failure.error : undefined);
  }

  recordCreationFailure(error: unknown): void {
    this.#recordFailure("Failed to create native screen sharing controls", error);
  }

  #recordFailure(reason: string, error?: unknown): void {
    this.#failures += 1;
    logger.error(reason, ...(error === undefined ? [] : [error]));
    this.#destroyWindow();
    const session = this.#session;
    if (this.#failures < MAX_CONSECUTIVE_FAILURES) this.#scheduleRetry();
    else if (!session.isPillWanted)
      logger.warn("Capture pill recovery paused until the next capture starts.");
    else {
      session.hasLostControls = true;
      if (!session.grant) return;
      this.#stopper.forceStop(
        session.grant,
        "Screen sharing controls repeatedly failed; stopping capture fail-closed.",
      );
    }
  }

  #scheduleRetry(): void {
    if (this.#session.isShutdownPending || this.#retryTimer) return;
    this.#retryTimer = setTimeout(
      () => {
        this.#retryTimer = undefined;
        this.#showOrRetry();
      },
      RETRY_DELAY_MS * 2 ** this.#failures,
    ).unref();
  }

  #cancelRetry(): void {
    clearTimeout(this.#retryTimer);
    this.#retryTimer = undefined;
  }

  /** Nothing creates the pill again after this. */
  prepareForShutdown(): void {
    this.#cancelRetry();
    this.#placement.savePositions();
  }

  tearDown(): void {
    this.#cancelRetry();
    this.#destroyWindow();
  }

  #destroyWindow(): void {
    clearTimeout(this.#stabilityTimer);
    clearTimeout(this.#idleTimer);
    this.#idleTimer = undefined;
    this.#placement.savePositions();
    const floating = this.#floating;
    this.#floating = undefined;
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
