import { ensureMicrophoneCaptureAccess } from "../../calls/permissions/osMediaAccess.ts";
import type { DesktopIpcArgs, DesktopIpcChannel } from "../../ipc/contracts.shared.ts";
import { createValidatedIpcHandler, createValidatedIpcListener } from "../../ipc/gate.ts";
import { isMainFrame } from "../../ipc/pageSecurity.ts";
import { createAbortError, getErrorMessage, toError } from "../../lang/errors.shared.ts";
import { withAwakeTimeout, withPromiseTimeout } from "../../lang/time.shared.ts";
import { isRecord } from "../../lang/values.shared.ts";
import type {
  AudioCapturePrepareConfig,
  AudioCaptureStartConfig,
  PreparedMicrophone,
} from "./audioCapture.shared.ts";
import { captureLog, captureLogError } from "./captureLog.ts";
import { CapturePage, getCaptureSession } from "./capturePage.ts";
import { MAX_MICROPHONE_LABEL_LENGTH } from "./microphoneList.ts";
import { chooseSystemAudioSource } from "./systemAudioSource.ts";

const PAGE_LOAD_TIMEOUT_MS = 30_000;
const PHASE_TIMEOUTS_MS = { prepare: 30_000, start: 45_000 };
const CAPTURE_REAUTHENTICATE_TIMEOUT_MS = 35_000;
const CAPTURE_PAUSE_CHANGE_TIMEOUT_MS = 75_000;
const CAPTURE_DRAIN_TIMEOUT_MS = 35_000;
const CAPTURE_UNRESPONSIVE_GRACE_MS = 15_000;
const MAX_PAGE_ERROR_LENGTH = 4096;

export interface CaptureCallbacks {
  /** The capture can't go on. The window stays until `stop`, which still sends what the page holds. */
  onError(message: string): void;
  /** Levels go from 0 to 1. */
  onAudioLevel?(source: string, level: number): void;
  /** Receives each `CaptureStatus`. */
  onStatus?(source: string, status: string): void;
}

type Phase = keyof typeof PHASE_TIMEOUTS_MS;

/** One call of `prepare` or `start`, until the next one or `stop`. */
interface Boot extends CaptureCallbacks {
  readonly cancellation: PromiseWithResolvers<never>;
  hasBootSettled: boolean;
  /** Reported by the page before the boot has settled. */
  bootStartupError?: string;
  /** Why the main process refused the system audio. More specific than the page's own error. */
  displayMediaFailureReason?: string;
  hasReportedRuntimeFailure: boolean;
}

const createNotRunningError = () => new Error("Audio capture window is not running");
const createCaptureCancelledError = () => createAbortError("Audio capture startup was cancelled");

/**
 * Captures the microphone and the system audio in a hidden window, and streams both to the transcription
 * service. A later `prepare`, `start` or `stop` cancels an earlier one that has not finished.
 */
export class AudioCaptureWindow {
  readonly #onAuthExpired: () => void;
  #page: CapturePage | undefined;
  /** Replaced by each `prepare`, `start` and `stop`, so that a waiting call can tell that it is outdated. */
  #latestCall = {};
  #boot: Boot | undefined;
  #isPrepared = false;
  #activeStopPromise: Promise<void> | undefined;
  #stopError: string | undefined;

  /** `onAuthExpired` is called when the service needs a new token. Answer with `reauthenticate`. */
  constructor({ onAuthExpired }: { readonly onAuthExpired: () => void }) {
    this.#onAuthExpired = onAuthExpired;
  }

  /** Opens the microphone and the system audio, so that `start` can begin at once. Sends nothing yet. */
  async prepare(config: AudioCapturePrepareConfig): Promise<PreparedMicrophone> {
    const prepared = await this.#run("prepare", config, {
      onError: (message) => {
        captureLogError("The prepared capture page failed:", message);
        this.#isPrepared = false;
      },
    });
    return parsePreparedMicrophone(prepared);
  }

  /** True if a prepared page is waiting for `start`. */
  isReadyToStart(): boolean {
    return this.#isPrepared && this.#page?.isAlive === true;
  }

  /** Resolves once the service receives both sources. */
  async start(config: AudioCaptureStartConfig, callbacks: CaptureCallbacks): Promise<void> {
    await this.#run("start", config, callbacks);
  }

  /** Resolves once the service has accepted the token. Can also be called while `stop` sends the last audio. */
  async reauthenticate(accessToken: string): Promise<void> {
    if (!accessToken) throw new Error("Cannot refresh transcription with an empty token");
    await withPromiseTimeout(
      this.#call("reauthenticate", accessToken),
      CAPTURE_REAUTHENTICATE_TIMEOUT_MS,
      "Audio capture did not accept the refreshed transcription token",
    );
  }

  /** A pause closes the microphone. Resolves once the page has paused, or the service receives audio again. */
  async setPaused(isPaused: boolean): Promise<void> {
    if (this.#activeStopPromise) throw createNotRunningError();
    await withPromiseTimeout(
      this.#call("setPaused", isPaused),
      CAPTURE_PAUSE_CHANGE_TIMEOUT_MS,
      "Audio capture did not acknowledge the pause change",
    );
  }

  /**
   * Sends what the page has captured and closes the window. Rejects if some of it could not be sent. Concurrent
   * calls share one stop.
   */
  stop(drainLimitMs = CAPTURE_DRAIN_TIMEOUT_MS): Promise<void> {
    this.#latestCall = {};
    return this.#close(drainLimitMs);
  }

  #close(drainLimitMs = CAPTURE_DRAIN_TIMEOUT_MS): Promise<void> {
    this.#boot?.cancellation.reject(createCaptureCancelledError());
    this.#boot = undefined;
    this.#isPrepared = false;
    this.#activeStopPromise ??= this.#drain(drainLimitMs).finally(() => {
      this.#activeStopPromise = undefined;
    });
    return this.#activeStopPromise;
  }

  async #run(phase: Phase, config: object, callbacks: CaptureCallbacks): Promise<unknown> {
    const isReused = phase === "start" && this.isReadyToStart();
    const call = {};
    this.#latestCall = call;
    if (!isReused && (this.#activeStopPromise || this.#page?.isAlive)) {
      // The failure of an earlier capture has been logged.
      await this.#close().catch(() => {});
      if (this.#latestCall !== call) throw createCaptureCancelledError();
    }
    const boot: Boot = {
      ...callbacks,
      cancellation: Promise.withResolvers(),
      hasBootSettled: false,
      hasReportedRuntimeFailure: false,
    };
    boot.cancellation.promise.catch(() => {});
    this.#boot = boot;
    try {
      if (process.platform === "darwin") {
        const isAllowed = await ensureMicrophoneCaptureAccess(undefined, { showsRecovery: false });
        this.#assertCurrent(boot);
        if (!isAllowed) throw new Error("Microphone permission denied");
      }
      if (!isReused) await this.#openPage(boot);
      return await this.#runCapturePhase(phase, config, boot);
    } catch (error) {
      throw await this.#failBoot(phase, boot, error);
    }
  }

  #assertCurrent(boot: Boot): void {
    if (this.#boot !== boot) throw createCaptureCancelledError();
  }

  /** Returns the page that `boot` is running in. */
  #getPage(boot: Boot): CapturePage {
    this.#assertCurrent(boot);
    if (!this.#page?.isAlive) throw createCaptureCancelledError();
    return this.#page;
  }

  async #openPage(boot: Boot): Promise<void> {
    const page = new CapturePage({
      transparent: true,
      frame: false,
      hasShadow: false,
      focusable: false,
      skipTaskbar: true,
      // Otherwise Command+Tab could stay on this window's Space, away from the root window's.
      hiddenInMissionControl: true,
      webPreferences: { autoplayPolicy: "no-user-gesture-required", backgroundThrottling: false },
    });
    this.#page = page;
    this.#receiveMessages(page);
    this.#watchCaptureWindowLifecycle(page);
    this.#provideSystemAudio(page);
    page.window.setIgnoreMouseEvents(true);
    page.window.excludedFromShownWindowsMenu = true;
    // Chromium slows the timers of a page whose window is hidden.
    page.window.showInactive();
    captureLog("Capture window created");
    await withPromiseTimeout(
      page.runUntilPageGone(page.load(), createCaptureCancelledError),
      PAGE_LOAD_TIMEOUT_MS,
      "Audio capture page timed out while loading",
    );
    this.#getPage(boot);
    captureLog("Capture page loaded");
  }

  async #runCapturePhase(phase: Phase, config: object, boot: Boot): Promise<unknown> {
    const page = this.#getPage(boot);
    if (phase === "start") this.#isPrepared = false;
    captureLog(`Capture ${phase} started`);
    // The outcome is returned as a value, because Electron drops most of what a rejection carries.
    const script = `Promise.resolve()
      .then(() => globalThis.audioCapture.${phase}(${JSON.stringify(config)}))
      .then((value) => ({ ok: true, value }), (error) => ({ ok: false, error: String(error?.message ?? error) }))`;
    const createExitError = (reason: string) =>
      reason === "destroyed"
        ? createCaptureCancelledError()
        : new Error(`Audio capture process exited unexpectedly (${reason}) during startup`);
    const outcome = await withPromiseTimeout(
      Promise.race([boot.cancellation.promise, page.runUntilPageGone(page.execute(script), createExitError)]),
      PHASE_TIMEOUTS_MS[phase],
      `Audio capture ${phase} timed out; check capture permissions and try again`,
    );
    this.#getPage(boot);
    const { ok, value, error } = isRecord(outcome) ? outcome : {};
    if (ok !== true) boot.bootStartupError ??= String(error).slice(0, MAX_PAGE_ERROR_LENGTH);
    boot.hasBootSettled = true;
    if (boot.bootStartupError !== undefined) throw new Error(boot.bootStartupError);
    if (phase === "prepare") this.#isPrepared = true;
    captureLog(`Capture ${phase} completed`);
    return value;
  }

  /** Returns the error to raise, after closing the window. */
  async #failBoot(phase: Phase, boot: Boot, error: unknown): Promise<Error> {
    // The call that replaced this boot has already closed the window.
    if (this.#boot !== boot) return createCaptureCancelledError();
    const reported = boot.displayMediaFailureReason ?? boot.bootStartupError;
    const failure = reported === undefined ? toError(error) : new Error(reported);
    if (failure.name !== "AbortError") captureLogError(`Capture ${phase} failed:`, failure);
    await this.#close().catch(() => {});
    return failure;
  }

  #receiveMessages(page: CapturePage): void {
    const { contents } = page;
    const on = <Channel extends DesktopIpcChannel>(
      channel: Channel,
      listener: (boot: Boot | undefined, ...args: DesktopIpcArgs<Channel>) => void,
    ) =>
      contents.ipc.on(
        channel,
        createValidatedIpcListener<Channel>(
          channel,
          (_event, ...args) => listener(this.#boot, ...args),
          ({ senderFrame }) => this.#page === page && isMainFrame(senderFrame, contents),
        ),
      );
    on("external-meeting/capture-error", (_boot, message) => this.#handleCaptureError(message));
    on("external-meeting/auth-expired", () => {
      captureLog("The transcription token expired");
      this.#onAuthExpired();
    });
    on("external-meeting/capture-status", (boot, source, status) => {
      captureLog("Capture status", source, status);
      boot?.onStatus?.(source, status);
    });
    on("external-meeting/audio-level", (boot, source, level) => boot?.onAudioLevel?.(source, level));

    const channel = "external-meeting/activate-capture-page";
    const activate = async () => {
      await page.execute("undefined");
    };
    contents.ipc.handle(channel, createValidatedIpcHandler(channel, activate, { mainFrameOnly: true }));
    contents.on("console-message", ({ level, message }) =>
      captureLog(`[CaptureRenderer:${level.toUpperCase()}]`, message),
    );
  }

  #handleCaptureError(message: string): void {
    const boot = this.#boot;
    const effective = boot?.displayMediaFailureReason ?? message;
    captureLogError("Capture error:", effective);
    if (!boot) {
      this.#stopError ??= effective;
    } else if (boot.hasBootSettled) {
      boot.displayMediaFailureReason = undefined;
      boot.onError(effective);
    } else {
      boot.bootStartupError = effective;
    }
  }

  /** Reports if the page can no longer capture. Audio that it held may be lost. */
  #watchCaptureWindowLifecycle(page: CapturePage): void {
    const { window, contents } = page;
    const fail = (message: string) => {
      const boot = this.#boot;
      if (!boot || boot.hasReportedRuntimeFailure || this.#page !== page) return;
      boot.hasReportedRuntimeFailure = true;
      captureLogError(message);
      boot.onError(message);
    };
    let hangTimer: NodeJS.Timeout | undefined;
    const stopHangTimer = () => {
      clearTimeout(hangTimer);
      hangTimer = undefined;
    };
    window.on("unresponsive", () => {
      hangTimer ??= setTimeout(
        () => fail("Audio capture became unresponsive; transcription integrity stopped."),
        CAPTURE_UNRESPONSIVE_GRACE_MS,
      ).unref();
    });
    window.on("responsive", stopHangTimer);
    contents.once("render-process-gone", (_event, { reason }) =>
      fail(`Audio capture process exited unexpectedly (${reason}); transcription integrity stopped.`),
    );
    window.once("closed", () => {
      stopHangTimer();
      fail("Audio capture window closed unexpectedly; transcription integrity cannot be guaranteed.");
      if (this.#page === page) this.#page = undefined;
    });
  }

  #provideSystemAudio(page: CapturePage): void {
    const handleDisplayMediaRequest = async (request: Parameters<typeof chooseSystemAudioSource>[0]) => {
      const boot = this.#boot;
      try {
        const streams = await chooseSystemAudioSource(request, page.contents);
        return boot && this.#boot === boot ? streams : null;
      } catch (error) {
        captureLogError("System audio refused:", error);
        if (boot) boot.displayMediaFailureReason ??= getErrorMessage(error);
        return null;
      }
    };
    getCaptureSession().setDisplayMediaRequestHandler(
      // Electron's types do not know that `null` refuses a request. An empty object would make it throw.
      (request, respond) =>
        void handleDisplayMediaRequest(request)
          .then((streams) => respond(streams as never))
          .catch((error) => captureLogError("Failed to answer the request for system audio:", error)),
      { useSystemPicker: false },
    );
  }

  /** Calls a method of the running page. */
  async #call(method: "reauthenticate" | "setPaused", argument: string | boolean): Promise<void> {
    const page = this.#page;
    if (!page?.isAlive || page.contents.isCrashed()) throw createNotRunningError();
    const script = `(async () => {
      if (!globalThis.audioCapture?.${method}) throw new Error("Audio capture bridge is unavailable");
      await globalThis.audioCapture.${method}(${JSON.stringify(argument)});
    })()`;
    await page.runUntilPageGone(page.execute(script), createNotRunningError);
  }

  async #drain(limitMs: number): Promise<void> {
    const page = this.#page;
    if (!page || page.window.isDestroyed()) {
      this.#page = undefined;
      return;
    }
    this.#stopError = undefined;
    try {
      if (page.contents.isDestroyed()) {
        throw new Error("Audio capture process exited before its PCM tail was sent.");
      }
      const script = `(async () => {
        if (!globalThis.audioCapture?.stop) throw new Error("audio capture bridge is unavailable");
        await globalThis.audioCapture.stop();
      })()`;
      const createExitError = (reason: string) =>
        new Error(`Audio capture process exited unexpectedly (${reason}) before its PCM tail was sent.`);
      await withAwakeTimeout(
        page.runUntilPageGone(page.execute(script), createExitError),
        limitMs,
        "Audio capture PCM tail did not finish its bounded drain.",
      );
      if (this.#stopError !== undefined) throw new Error(this.#stopError);
      captureLog("Capture stopped");
    } catch (error) {
      captureLogError("Capture did not drain:", error);
      throw error;
    } finally {
      if (this.#page === page) this.#page = undefined;
      getCaptureSession().setDisplayMediaRequestHandler(null);
      page.destroy();
    }
  }
}

function parsePreparedMicrophone(prepared: unknown): PreparedMicrophone {
  if (!isRecord(prepared)) return { label: null, fallback: null };
  const { fallback } = prepared;
  const reason = isRecord(fallback) ? fallback.reason : undefined;
  return {
    label: parseLabel(prepared.label),
    fallback:
      isRecord(fallback) && (reason === "missing" || reason === "failed")
        ? { chosenLabel: parseLabel(fallback.chosenLabel) ?? "", reason }
        : null,
  };
}

function parseLabel(label: unknown): string | null {
  return (typeof label === "string" && label.trim().slice(0, MAX_MICROPHONE_LABEL_LENGTH)) || null;
}
