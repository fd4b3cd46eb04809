import type {
  AudioCaptureStartConfig,
  CaptureSource,
} from "../../external-meeting/capture/audioCapture.shared.ts";
import { PcmTransport } from "../../external-meeting/capture/pcmTransport.shared.ts";
import { collectRejections, settleAllOrThrow } from "../../lang/concurrency.shared.ts";
import { createRandomId } from "../../lang/randomId.shared.ts";
import { sleep } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { AudioLevels } from "./audioLevels.shared.ts";
import { summarizeError } from "./captureErrors.shared.ts";
import { captureMessages } from "./captureMessages.bridge.ts";
import {
  assertLiveSources,
  type CaptureStreams,
  openCaptureSources,
  openSystemAudio,
  stopStreams,
} from "./captureSources.bridge.ts";
import { isPermissionError, openPreferredMicrophone, stopStream } from "./microphones.bridge.ts";
import { OutputWatch } from "./outputWatch.bridge.ts";
import { SourceEndedError, SourceLoop } from "./sourceLoop.bridge.ts";

const logger = createLogger("external-meeting/audio-capture-bridge");

const MAX_REOPENS = 5;
const REOPEN_RETRY_MS = 1000;
const REOPEN_TIMEOUT_MS = 30_000;
const PAUSE_SETTLE_TIMEOUT_MS = 1500;
const READER_STOP_TIMEOUT_MS = 2000;

export const START_CANCELLED = "Audio capture start was cancelled by Stop";
const START_SUPERSEDED = "Audio capture start was superseded";
export const NOT_RUNNING = "Transcription capture is not running.";

const SOURCES: readonly CaptureSource[] = ["mic", "system"];

interface CaptureSessionOptions {
  /** False once another capture has taken this one's place. Only the current one sends messages. */
  isCurrent(): boolean;
  /** Returns a function that throws once a later call has made newly opened sources useless. */
  watchAcquisition(): () => void;
}

/** One capture, from the opened sources until both have been sent to the service. */
export class CaptureSession {
  readonly #options: CaptureSessionOptions;
  readonly #config: AudioCaptureStartConfig;
  #accessToken: string;
  #streams: Partial<CaptureStreams> = {};
  #transports: Partial<Record<CaptureSource, PcmTransport>> = {};
  readonly #reopens: Record<CaptureSource, number> = { mic: 0, system: 0 };
  readonly #loops = new Set<SourceLoop>();
  readonly #captureTasks = new Set<Promise<void>>();
  readonly #levels: AudioLevels;
  /** Resolves when the streams are closed. */
  #closing = Promise.withResolvers<void>();
  readonly #output = new OutputWatch(() => void this.#followOutput());

  #isHalted = false;
  /** Both sources were accepted by the service. */
  #isStreaming = false;
  #hasReportedFatalCaptureError = false;
  readonly #stopRequest = Promise.withResolvers<never>();
  #isStopRequested = false;
  #shouldDrainTail = false;
  readonly #integrityErrors: unknown[] = [];

  #isPaused = false;
  /** Replaced by each `setPaused`, so that a resume that is opening its sources can tell that it is outdated. */
  #latestPauseChange = {};
  /** Called by a read loop when it has sent everything from before the pause. */
  readonly #pauseWaiters = new Map<CaptureSource, () => void>();
  /** Resolves when the latest pause has closed its sources. */
  #pausing: Promise<void> | undefined;
  #pauseDrain: Promise<void> | undefined;
  /** Transports that are still sending audio from before the pause. */
  #pausedTransports: readonly PcmTransport[] = [];

  constructor(config: AudioCaptureStartConfig, options: CaptureSessionOptions) {
    this.#config = config;
    this.#accessToken = config.accessToken;
    this.#options = options;
    this.#levels = new AudioLevels((source, level) => {
      if (source === "system") this.#output.noteLevel(level);
      if (options.isCurrent()) captureMessages.sendLevel(source, level);
    });
    this.#stopRequest.promise.catch(() => {});
  }

  get isRunning(): boolean {
    return this.#options.isCurrent() && !this.#isHalted;
  }

  get isStopRequested(): boolean {
    return this.#isStopRequested;
  }

  /** The failure has been reported to the main process. */
  get hasReportedFatalCaptureError(): boolean {
    return this.#hasReportedFatalCaptureError;
  }

  /** Resolves once the service accepts both sources. Audio from before that is kept and sent. */
  async begin(streams: CaptureStreams): Promise<void> {
    this.#streams = streams;
    if (!this.isRunning) {
      stopStreams(streams);
      throw new Error(START_SUPERSEDED);
    }
    assertLiveSources(streams);
    await this.#connect(streams);
  }

  async #connect(streams: CaptureStreams): Promise<void> {
    const userId = Number(this.#config.userId);
    if (!Number.isSafeInteger(userId) || userId <= 0) {
      throw new Error("Audio capture received an invalid user identity");
    }
    const shared = {
      accessToken: this.#accessToken,
      userId,
      sessionId: createRandomId(),
      sessionStartedAt: new Date().toISOString(),
    };
    this.#streams = streams;
    this.#closing = Promise.withResolvers();
    this.#transports = Object.fromEntries(
      SOURCES.map((source) => [source, this.#createTransport(source, shared)]),
    );
    const accepted = Object.values(this.#transports).map((transport) => transport.start());
    for (const source of SOURCES) this.#startReading(source);
    this.#output.start();
    await Promise.race([Promise.all(accepted), this.#stopRequest.promise]);
    if (!this.isRunning) throw new Error(START_SUPERSEDED);
    this.#isStreaming = true;
  }

  #createTransport(
    source: CaptureSource,
    shared: Record<"accessToken" | "sessionId" | "sessionStartedAt", string> & { readonly userId: number },
  ): PcmTransport {
    const { wsBaseUrl, meetingHash } = this.#config;
    const ifCurrent = (send: () => void) => this.#options.isCurrent() && send();
    const transport: PcmTransport = new PcmTransport({
      ...shared,
      label: source,
      url: `${wsBaseUrl}/ws/transcribe/${encodeURIComponent(meetingHash)}?other_speaker=${source === "mic" ? 0 : 1}`,
      openSocket: (url, protocol) => new WebSocket(url, protocol) as never,
      onStatus: (status) => ifCurrent(() => captureMessages.sendStatus(source, status)),
      onAuthExpired: () => ifCurrent(captureMessages.sendAuthExpired),
      onFatal: (error) => {
        // A transport that still drains after a pause has been replaced. The pause reports its failure.
        if (this.#transports[source] === transport) this.stopForIntegrityFailure(source, error);
      },
    });
    return transport;
  }

  #startReading(source: CaptureSource): void {
    const task: Promise<void> = this.#readSource(source).finally(() => this.#captureTasks.delete(task));
    this.#captureTasks.add(task);
  }

  /** Sends a source's audio until it is no longer needed, over as many streams as it takes. */
  async #readSource(source: CaptureSource): Promise<void> {
    for (let stream = this.#streams[source]; stream; stream = this.#streams[source]) {
      const current = stream;
      let loop: SourceLoop | undefined;
      try {
        loop = new SourceLoop({
          source,
          stream,
          isActive: () => this.isRunning && this.#streams[source] === current,
          isPaused: () => this.#isPaused,
          shouldDrainTail: () => this.#shouldDrainTail,
          send: (pcm) => this.#transports[source]?.append(pcm),
          reportLevel: (samples) => this.#levels.reportAudioLevel(source, samples),
          onPaused: () => this.#pauseWaiters.get(source)?.(),
        });
        this.#loops.add(loop);
        await loop.finished;
        return;
      } catch (error) {
        logger.error(`[AudioCapture] [${source}] stream rejected:`, error);
        if (this.#isHalted) this.#integrityErrors.push(error);
        const isReopened = error instanceof SourceEndedError && (await this.#reopenLost(source, current));
        if (isReopened) continue;
        if (this.#isNeeded(source, current)) this.stopForIntegrityFailure(source, error);
        return;
      } finally {
        if (loop) this.#loops.delete(loop);
      }
    }
  }

  /** True if nothing has made the stream's loss irrelevant. */
  #isNeeded(source: CaptureSource, stream: MediaStream): boolean {
    return this.isRunning && !this.#isStopRequested && !this.#isPaused && this.#streams[source] === stream;
  }

  /**
   * Retries for a while, because the only microphone may be a Bluetooth headset that is out of reach for a moment.
   * The other source goes on meanwhile.
   */
  async #reopenLost(source: CaptureSource, lost: MediaStream): Promise<boolean> {
    if (this.#reopens[source] === MAX_REOPENS) return false;
    this.#reopens[source] += 1;
    const deadline = performance.now() + REOPEN_TIMEOUT_MS;
    // A headset can take seconds to open, which must not hold up a stop. `#reopen` then closes it again.
    const closed = this.#closing.promise.then(() => false);
    while (this.#isNeeded(source, lost)) {
      try {
        return await Promise.race([this.#reopen(source, lost), closed]);
      } catch (error) {
        logger.warn(`[AudioCapture] [${source}] Could not reopen the source:`, error);
        if (isPermissionError(error) || performance.now() >= deadline) return false;
      }
      this.#levels.reset(source);
      await Promise.race([sleep(REOPEN_RETRY_MS), closed]);
    }
    return false;
  }

  /** Replaces the system audio's stream, which is still live but may come from the wrong device. */
  async #followOutput(): Promise<void> {
    const { system } = this.#streams;
    if (!system) return;
    try {
      // The old stream's read loop ends by itself.
      if (await this.#reopen("system", system)) this.#startReading("system");
    } catch (error) {
      logger.warn("[AudioCapture] Could not follow the system audio output:", error);
    }
  }

  /** Returns false if the source is no longer needed. Rejects if it did not open. */
  async #reopen(source: CaptureSource, lost: MediaStream): Promise<boolean> {
    let stream: MediaStream;
    let outcome = "The system audio output changed; reopened the loopback";
    const assertWanted = this.#options.watchAcquisition();
    if (source === "system") {
      stream = await openSystemAudio(assertWanted);
    } else {
      const opened = await openPreferredMicrophone(this.#config, assertWanted);
      stream = opened.stream;
      outcome = `The microphone went away; continuing on ${opened.microphone.label}`;
    }
    if (!this.#isNeeded(source, lost)) {
      stopStream(stream);
      return false;
    }
    stopStream(lost);
    this.#streams = { ...this.#streams, [source]: stream };
    logger.warn(`[AudioCapture] ${outcome}`);
    return true;
  }

  /**
   * Ends the capture because audio would be lost, and leaves it to the main process to stop it. Once streaming,
   * the other source's transport stays, so that stopping can still send what it holds.
   */
  stopForIntegrityFailure(label: CaptureSource | "all", error: unknown): void {
    if (!this.isRunning || this.#hasReportedFatalCaptureError) return;
    this.#hasReportedFatalCaptureError = true;
    logger.error(`[AudioCapture] [${label}] fatal integrity stop:`, error);
    this.#haltCapture();
    for (const source of SOURCES) {
      if (!this.#isStreaming || label === "all" || label === source) this.#transports[source]?.abort();
    }
    captureMessages.sendError(`${label}: transcription integrity stopped: ${summarizeError(error).message}`);
  }

  #haltCapture(): void {
    this.#isHalted = true;
    this.#closeStreams();
  }

  #closeStreams(): void {
    this.#closing.resolve();
    this.#output.stop();
    for (const loop of this.#loops) loop.cancel();
    stopStreams(this.#streams);
  }

  /** A pause cancels a resume that is still in progress. */
  async setPaused(isPaused: boolean): Promise<void> {
    this.#latestPauseChange = {};
    if (isPaused === this.#isPaused) return;
    if (!isPaused) return this.#resume();
    this.#pausing = this.#pause();
    await this.#pausing;
  }

  async #pause(): Promise<void> {
    this.#levels.reset(...SOURCES);
    const noticed = SOURCES.map(
      (source) => new Promise<void>((resolve) => this.#pauseWaiters.set(source, resolve)),
    );
    this.#isPaused = true;
    await Promise.race([Promise.all(noticed), sleep(PAUSE_SETTLE_TIMEOUT_MS)]);
    this.#pauseWaiters.clear();
    if (!this.isRunning) return;

    const transports = Object.values(this.#transports);
    this.#closeStreams();
    this.#streams = {};
    this.#transports = {};
    this.#pausedTransports = transports;
    this.#pauseDrain = settleAllOrThrow(transports.map((transport) => transport.stop())).catch((error) => {
      logger.warn("[AudioCapture] The paused sessions did not drain:", error);
      if (this.#options.isCurrent()) captureMessages.sendStatus("all", "pause-drain-failed");
    });
  }

  async #resume(): Promise<void> {
    const change = this.#latestPauseChange;
    const assertWanted = () => {
      if (!this.isRunning || this.#isStopRequested) throw new Error(START_CANCELLED);
      if (this.#latestPauseChange !== change) throw new Error(START_SUPERSEDED);
    };
    await this.#pausing;
    await this.#pauseDrain;
    assertWanted();
    this.#pauseDrain = undefined;
    const { streams } = await openCaptureSources(this.#config, this.#options.watchAcquisition());
    try {
      assertWanted();
    } catch (error) {
      stopStreams(streams);
      throw error;
    }
    this.#isPaused = false;
    this.#isStreaming = false;
    try {
      await this.#connect(streams);
    } catch (error) {
      // A pause has taken over the transports, and reports if their audio cannot be sent.
      if (!this.#isStopRequested && !this.#isPaused) this.stopForIntegrityFailure("all", error);
      throw error;
    }
  }

  /** Resolves once the service has accepted the token for both sources. At once while paused or stopping. */
  async reauthenticate(accessToken: string): Promise<void> {
    this.#accessToken = accessToken;
    const transports = Object.values(this.#transports);
    if (this.#isPaused || this.#isHalted) {
      // With an expired token, the service would refuse the last audio. The next resume uses the token too.
      for (const transport of [...transports, ...this.#pausedTransports]) {
        transport.reauthenticate(accessToken).catch(() => {});
      }
      return;
    }
    if (transports.length === 0) throw new Error(NOT_RUNNING);
    await settleAllOrThrow(transports.map((transport) => transport.reauthenticate(accessToken)));
    if (!this.isRunning) throw new Error(START_SUPERSEDED);
  }

  /** Sends everything that was captured, and cancels a start or resume that is still waiting. */
  stop(): Promise<void> {
    this.#isStopRequested = true;
    this.#stopRequest.reject(new Error(START_CANCELLED));
    return this.teardownCapture({ shouldDrain: true });
  }

  /** Rejects with the first failure, but only after everything has been released. */
  async teardownCapture({ shouldDrain }: { readonly shouldDrain: boolean }): Promise<void> {
    this.#shouldDrainTail = shouldDrain;
    this.#haltCapture();
    this.#levels.reset(...SOURCES);
    const errors: unknown[] = [];
    const haveReadersEnded = await Promise.race([
      Promise.all(this.#captureTasks).then(() => true),
      sleep(READER_STOP_TIMEOUT_MS),
    ]);
    if (!haveReadersEnded) errors.push(new Error("Audio capture readers did not stop in time"));
    await this.#pauseDrain;
    errors.push(...this.#integrityErrors.splice(0));

    const transports = Object.values(this.#transports);
    if (shouldDrain)
      errors.push(...(await collectRejections(transports.map((transport) => transport.stop()))));
    else for (const transport of transports) transport.abort();
    this.#transports = {};
    this.#streams = {};
    if (errors.length > 0) throw errors[0];
  }
}
