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

const SOURCE_PREFIX = /^(?:mic|system):/;

/** A later `prepare`, `start` or `stop` takes the place of an earlier one that is still opening its sources. */
class AudioCapture {
  #acquisition = 0;
  #prepared: OpenedSources | undefined;
  #session: CaptureSession | undefined;

  /** Returns a function that throws once another call has taken this one's place. */
  readonly #watchAcquisition = (): (() => void) => {
    const acquisition = this.#acquisition;
    return () => {
      if (acquisition !== this.#acquisition) {
        throw createAbortError("Audio capture acquisition was cancelled");
      }
    };
  };

  #beginAcquisition(): () => void {
    this.#acquisition += 1;
    return this.#watchAcquisition();
  }

  #takePrepared(): OpenedSources | undefined {
    const prepared = this.#prepared;
    this.#prepared = undefined;
    return prepared;
  }

  async prepare(config: AudioCapturePrepareConfig): Promise<PreparedMicrophone> {
    const assertWanted = this.#beginAcquisition();
    const acquisition = this.#acquisition;
    stopStreams(this.#takePrepared()?.streams);
    try {
      this.#prepared = await openCaptureSources(config, assertWanted);
    } catch (error) {
      const text = describeError(error);
      if (acquisition === this.#acquisition) captureMessages.sendError(text);
      throw new Error(text);
    }
    captureMessages.sendStatus("all", "prepared");
    return this.#prepared.microphone;
  }

  async start(config: AudioCaptureStartConfig): Promise<void> {
    const assertWanted = this.#beginAcquisition();
    const previous = this.#session;
    if (previous) await this.#release(previous, previous.tearDown({ shouldDrain: false })).catch(() => {});
    assertWanted();
    const session: CaptureSession = new CaptureSession(config, {
      isCurrent: () => this.#session === session,
      watchAcquisition: this.#watchAcquisition,
    });
    this.#session = session;
    try {
      const { streams } = this.#takePrepared() ?? (await openCaptureSources(config, assertWanted));
      await session.begin(streams);
    } catch (error) {
      // `stop` releases the session.
      if (session.isStopRequested) throw new Error(START_CANCELLED);
      throw await this.#failStart(session, error);
    }
    if (this.#session === session) captureMessages.sendStatus("all", "started");
  }

  async #failStart(session: CaptureSession, error: unknown): Promise<Error> {
    logger.error("[AudioCapture] startup FAILED:", error);
    const { name, message } = summarizeError(error);
    const text = `${SOURCE_PREFIX.test(message) ? "" : "Audio capture failed: "}${name}: ${message}`;
    const isCurrent = this.#session === session;
    if (isCurrent && !session.hasFailed) captureMessages.sendError(text);
    await this.#release(session, session.tearDown({ shouldDrain: isCurrent })).catch((failure) =>
      logger.warn("[AudioCapture] startup cleanup failed:", failure),
    );
    return new Error(text);
  }

  async stop(): Promise<void> {
    this.#beginAcquisition();
    stopStreams(this.#takePrepared()?.streams);
    const session = this.#session;
    try {
      if (session) await this.#release(session, session.stop());
    } finally {
      if (!this.#session) captureMessages.sendStatus("all", "stopped");
    }
  }

  async #release(session: CaptureSession, ended: Promise<void>): Promise<void> {
    try {
      await ended;
    } finally {
      if (this.#session === session) this.#session = undefined;
    }
  }

  async setPaused(isPaused: boolean): Promise<void> {
    if (!this.#session?.isRunning) throw new Error(NOT_RUNNING);
    await this.#session.setPaused(isPaused);
  }

  async reauthenticate(accessToken: string): Promise<void> {
    if (!this.#session || !accessToken) throw new Error(NOT_RUNNING);
    await this.#session.reauthenticate(accessToken);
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
