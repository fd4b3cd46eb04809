/*
 * Opens the microphone and the system audio, hands them to a `CaptureSession`, and exposes the
 * controls to the page as `window.audioCapture`. Between `prepare` and `start` the streams belong
 * to `#preparedSources`, then they pass to the session. Each `prepare`, `start` or `stop` raises
 * `#acquisitionEpoch`, so an older call that is still opening its sources finds at its next check
 * that it has been replaced. Pausing and new tokens go to the current session and fail without
 * one.
 */
import { contextBridge } from "electron";
import type {
  AudioCaptureApi,
  AudioCapturePrepareConfig,
  AudioCaptureStartConfig,
  PreparedMicrophone,
} from "../../external-meeting/capture/audioCapture.shared.ts";
import { createAbortError, createNamedError } from "../../lang/errors.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { describeError, summarizeError } from "./captureErrors.shared.ts";
import { captureMessages } from "./captureMessages.bridge.ts";
import { CaptureSession, NOT_RUNNING, START_CANCELLED } from "./captureSession.bridge.ts";
import { type OpenedSources, openCaptureSources, stopStreams } from "./captureSources.bridge.ts";
import { enumerateMicrophones } from "./microphones.bridge.ts";

/* Entry point of the bridge script. The page itself is empty: this script does all of its work. */

const logger = createLogger("external-meeting/audio-capture-bridge");

/**
 * Matches a message that already names its source, such as "system: NotAllowedError: No", which
 * then needs no general prefix.
 */
const SOURCE_PREFIX = /^(?:mic|system):/;

/** A later `prepare`, `start` or `stop` takes the place of an earlier one that is still opening its sources. */
class AudioCapture {
  #acquisitionEpoch = 0;
  #preparedSources: OpenedSources | undefined;
  #currentCapture: CaptureSession | undefined;

  /** Returns a function that throws once another call has taken this one's place. */
  readonly #watchAcquisition = (): (() => void) => {
    // Remembers the count without raising it, so a session can watch for later calls without
    // cancelling anything itself.
    const epoch = this.#acquisitionEpoch;
    return () => {
      if (epoch !== this.#acquisitionEpoch) {
        throw createAbortError("Audio capture acquisition was cancelled");
      }
    };
  };

  #beginAcquisition(): () => void {
    this.#acquisitionEpoch += 1;
    return this.#watchAcquisition();
  }

  #takePrepared(): OpenedSources | undefined {
    const prepared = this.#preparedSources;
    // Clearing the field hands the streams over: whoever takes them has to use or stop them.
    this.#preparedSources = undefined;
    return prepared;
  }

  async prepare(config: AudioCapturePrepareConfig): Promise<PreparedMicrophone> {
    const assertWanted = this.#beginAcquisition();
    const epoch = this.#acquisitionEpoch;
    stopStreams(this.#takePrepared()?.streams);
    try {
      this.#preparedSources = await openCaptureSources(config, assertWanted);
    } catch (error) {
      const text = describeError(error);
      // A call that has been replaced still rejects, but it sends no error that could be taken for
      // the newer one's.
      if (epoch === this.#acquisitionEpoch) captureMessages.sendError(text);
      throw new Error(text);
    }
    captureMessages.sendStatus("all", "prepared");
    return this.#preparedSources.microphone;
  }

  async start(config: AudioCaptureStartConfig): Promise<void> {
    const assertWanted = this.#beginAcquisition();
    const previous = this.#currentCapture;
    if (previous)
      await this.#release(previous, previous.teardownCapture({ shouldDrain: false })).catch(() => {});
    // Releasing the old session takes time, in which a later call may have come.
    assertWanted();
    const session: CaptureSession = new CaptureSession(config, {
      isCurrent: () => this.#currentCapture === session,
      watchAcquisition: this.#watchAcquisition,
    });
    // Set before the sources are opened, so that `stop` can find and end a session that is still
    // starting.
    this.#currentCapture = session;
    try {
      const { streams } = this.#takePrepared() ?? (await openCaptureSources(config, assertWanted));
      await session.begin(streams);
    } catch (error) {
      // `stop` releases the session.
      if (session.isStopRequested) throw new Error(START_CANCELLED);
      throw await this.#failStart(session, error);
    }
    if (this.#currentCapture === session) captureMessages.sendStatus("all", "started");
  }

  async #failStart(session: CaptureSession, error: unknown): Promise<Error> {
    logger.error("[AudioCapture] startup FAILED:", error);
    const { name, message } = summarizeError(error);
    const text = `${SOURCE_PREFIX.test(message) ? "" : "Audio capture failed: "}${name}: ${message}`;
    // Read before the release below, which clears `#currentCapture`. A session that is no longer
    // current is torn down without draining.
    const isCurrent = this.#currentCapture === session;
    if (isCurrent && !session.hasReportedFatalCaptureError) captureMessages.sendError(text);
    await this.#release(session, session.teardownCapture({ shouldDrain: isCurrent })).catch((failure) =>
      logger.warn("[AudioCapture] startup cleanup failed:", failure),
    );
    return new Error(text);
  }

  async stop(): Promise<void> {
    this.#beginAcquisition();
    stopStreams(this.#takePrepared()?.streams);
    const session = this.#currentCapture;
    try {
      if (session) await this.#release(session, session.stop());
    } finally {
      // Stays quiet if a new `start` has put its own session in place meanwhile.
      if (!this.#currentCapture) captureMessages.sendStatus("all", "stopped");
    }
  }

  async #release(session: CaptureSession, ended: Promise<void>): Promise<void> {
    try {
      await ended;
    } finally {
      // A newer session may hold the field by now and must stay there.
      if (this.#currentCapture === session) this.#currentCapture = undefined;
    }
  }

  async setPaused(isPaused: boolean): Promise<void> {
    // A paused capture still counts as running, or it could not be resumed here.
    if (!this.#currentCapture?.isRunning) throw new Error(NOT_RUNNING);
    await this.#currentCapture.setPaused(isPaused);
  }

  async reauthenticate(accessToken: string): Promise<void> {
    // Unlike `setPaused`, this does not ask for `isRunning`: having a session is enough. An empty
    // token is refused with the same error.
    if (!this.#currentCapture || !accessToken) throw new Error(NOT_RUNNING);
    await this.#currentCapture.reauthenticate(accessToken);
  }
}

/** Removes credentials from a rejection, which the main process logs and shows. */
async function withSafeErrors<Result>(work: Promise<Result>): Promise<Result> {
  try {
    return await work;
  } catch (error) {
    const { name, message } = summarizeError(error);
    throw createNamedError(name, message);
  }
}

const capture = new AudioCapture();
const api: AudioCaptureApi = {
  prepare: (config) => withSafeErrors(capture.prepare(config)),
  start: (config) => withSafeErrors(capture.start(config)),
  stop: () => withSafeErrors(capture.stop()),
  setPaused: (isPaused) => withSafeErrors(capture.setPaused(isPaused)),
  reauthenticate: (accessToken) => withSafeErrors(capture.reauthenticate(accessToken)),
  enumerateMicrophones,
};
contextBridge.exposeInMainWorld("audioCapture", api);
