/*
 * Opens a hidden window on demand, installs a small tone script in it and runs that script for
 * each ring. Holds and play requests share one window and one pending start. When the last hold is
 * released, an idle timer closes the window, while a failed start or a crash closes it at once and
 * blocks new windows for a growing time. Nothing reopens it by itself after that: the next hold or
 * play request does.
 */
import { BrowserWindow, session } from "electron";
import { createHardenedWebPreferences } from "../../ipc/pageSecurity.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("notifications/notifier-audio");

const IDLE_CLOSE_MS = 30_000;
/**
 * Doubled before its first use, so the shortest wait is 4 seconds.
 */
const RETRY_BASE_MS = 2000;
const RETRY_MAX_MS = 60_000;
/**
 * Without the "persist:" prefix, Electron keeps this session in memory only.
 */
const AUDIO_PARTITION = "zorbel-notifier-audio";

/** Installs `ringOnce`, which plays 440 Hz and 480 Hz together for one second, faded in and out. */
const INSTALL_TONE = /* js */ `(() => {
  if (window.__zorbelNotifierAudio) return;
  let context;
  window.__zorbelNotifierAudio = {
    ringOnce() {
      context ??= new AudioContext();
      if (context.state === "suspended") void context.resume();
      const start = context.currentTime;
      const volume = context.createGain();
      volume.gain.setValueAtTime(0, start);
      volume.gain.linearRampToValueAtTime(0.2, start + 0.03);
      volume.gain.setValueAtTime(0.2, start + 0.97);
      volume.gain.linearRampToValueAtTime(0, start + 1);
      volume.connect(context.destination);
      for (const frequency of [440, 480]) {
        const tone = new OscillatorNode(context, { frequency });
        tone.connect(volume);
        tone.start(start);
        tone.stop(start + 1);
      }
    },
  };
})()`;
const PLAY_TONE = "window.__zorbelNotifierAudio.ringOnce()";

interface AudioWindow {
  readonly window: BrowserWindow;
  /** Resolves to undefined if the window could not start. */
  readonly started: Promise<BrowserWindow | undefined>;
}

/** Plays the ring tone of calls that no page reports, in a hidden window that exists only while calls ring. */
export class RingTone {
  /**
   * One symbol for each hold, rather than a counter, so that releasing the same hold twice has no
   * further effect.
   */
  readonly #ringHolds = new Set<symbol>();
  #audioWindow: AudioWindow | undefined;
  #idleTimer: NodeJS.Timeout | undefined;
  #startFailures = 0;
  #retryAfter = 0;

  /** Keeps the window open until the returned function is called. */
  holdNotifierRingAudio(): Undo {
    const hold = Symbol("ring");
    this.#ringHolds.add(hold);
    clearTimeout(this.#idleTimer);
    void this.ensureAudioWindow();
    return () => {
      // `delete` is false for a hold that was already released or that a shutdown cleared, and
      // such a late call starts no idle timer.
      if (this.#ringHolds.delete(hold) && this.#ringHolds.size === 0) this.#closeWhenIdle();
    };
  }

  /** Plays one tone as soon as the window is ready. */
  async playNotifierRingTone(): Promise<void> {
    const window = await this.ensureAudioWindow();
    // The window may have been closed between the end of its start and this point.
    if (!window || window.isDestroyed()) return;
    try {
      await window.webContents.executeJavaScript(PLAY_TONE);
    } catch (error) {
      logger.warn("Notifier audio playback failed", error);
    }
  }

  shutdownNotifierAudio(): void {
    // Holds that are still out become void, and clearing the wait below lets the next request open
    // a window immediately.
    this.#ringHolds.clear();
    this.#startFailures = 0;
    this.#retryAfter = 0;
    this.#closeAudioWindow();
  }

  /** Resolves to undefined if the window cannot start, and for a while after that. */
  async ensureAudioWindow(): Promise<BrowserWindow | undefined> {
    // Callers that come during a start wait for the same promise instead of opening a second
    // window.
    if (this.#audioWindow) return this.#audioWindow.started;
    if (Date.now() < this.#retryAfter) return undefined;
    const window = createWindow();
    // Events of a window that was already replaced or closed on purpose must neither drop its
    // successor nor count as a failure.
    const isCurrent = () => this.#audioWindow?.window === window;
    window.once("closed", () => {
      if (isCurrent()) this.#audioWindow = undefined;
    });
    window.webContents.once("render-process-gone", () => {
      if (isCurrent()) this.#fail();
    });
    const started = this.#start(window).catch((error) => {
      logger.warn("Notifier audio window failed to start", error);
      if (isCurrent()) this.#fail();
      return undefined;
    });
    // Set before any handler above can need it, because a rejected start is handled asynchronously
    // even if it fails at once.
    this.#audioWindow = { window, started };
    return started;
  }

  async #start(window: BrowserWindow): Promise<BrowserWindow> {
    await window.loadURL("about:blank");
    await window.webContents.executeJavaScript(INSTALL_TONE);
    // Reset only once the tone is installed, so a page that loads but refuses the script still
    // lengthens the wait.
    this.#startFailures = 0;
    return window;
  }

  #fail(): void {
    this.#startFailures += 1;
    // The first failure waits 2000 * 2 = 4000 ms, the fourth 32,000 ms, and from the fifth on the
    // limit of 60,000 ms applies.
    this.#retryAfter = Date.now() + Math.min(RETRY_MAX_MS, RETRY_BASE_MS * 2 ** this.#startFailures);
    this.#closeAudioWindow();
  }

  #closeWhenIdle(): void {
    clearTimeout(this.#idleTimer);
    // `unref` keeps this timer from holding the process open by itself.
    this.#idleTimer = setTimeout(() => this.#closeAudioWindow(), IDLE_CLOSE_MS).unref();
  }

  #closeAudioWindow(): void {
    clearTimeout(this.#idleTimer);
    const window = this.#audioWindow?.window;
    // Cleared before `destroy`, so that the "closed" handler no longer sees this window as the
    // current one.
    this.#audioWindow = undefined;
    if (window && !window.isDestroyed()) window.destroy();
  }
}

/**
 * The page never gets a click and is never visible, so audio must be allowed without a gesture and
 * background throttling turned off.
 */
function createWindow(): BrowserWindow {
  return new BrowserWindow({
    show: false,
    width: 1,
    height: 1,
    frame: false,
    focusable: false,
    skipTaskbar: true,
    webPreferences: createHardenedWebPreferences({
      session: session.fromPartition(AUDIO_PARTITION),
      autoplayPolicy: "no-user-gesture-required",
      backgroundThrottling: false,
    }),
  });
}
