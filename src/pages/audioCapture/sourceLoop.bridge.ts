import type { CaptureSource } from "../../external-meeting/capture/audioCapture.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { type AudioChunk, downmixToMono, floatToPcm16, PcmBatcher } from "./pcm.shared.ts";
import { Resampler48k } from "./resampler.shared.ts";

const logger = createLogger("external-meeting/audio-capture-bridge");

/** Chromium keeps this many chunks of 10 ms while the page is busy, and by default only ten. It drops the rest. */
const MAX_BUFFERED_CHUNKS = 1000;

/** TypeScript declares this only for workers and video. Chromium has it in windows too, and for audio. */
declare const MediaStreamTrackProcessor:
  | (new (init: {
      track: MediaStreamTrack;
      maxBufferSize: number;
    }) => { readonly readable: ReadableStream<AudioData> })
  | undefined;

export interface SourceLoopOptions {
  readonly source: CaptureSource;
  readonly stream: MediaStream;
  /** True while the capture runs and reads this stream. */
  isActive(): boolean;
  isPaused(): boolean;
  /** True if the last samples must be sent when the loop ends. */
  shouldDrainTail(): boolean;
  send(pcm: Uint8Array): void;
  reportLevel(samples: Float32Array): void;
  /** Called once all audio from before a pause has been sent. */
  onPaused(): void;
}

/** The source went away while it was needed, for example because a microphone was unplugged. */
export class SourceEndedError extends Error {}

/** Turns a stream's audio into 48 kHz PCM until the stream ends, the capture stops, or the loop is cancelled. */
export class SourceLoop {
  /** Rejects with a `SourceEndedError` or any other failure, but only while the loop is active. */
  readonly finished: Promise<void>;
  readonly #options: SourceLoopOptions;
  readonly #track: MediaStreamTrack;
  readonly #chunks: ReadableStreamDefaultReader<AudioData>;
  readonly #resampler = new Resampler48k();
  readonly #batcher = new PcmBatcher();
  #isLoopPaused = false;

  constructor(options: SourceLoopOptions) {
    const { source, stream } = options;
    const [track] = stream.getAudioTracks();
    if (!track) throw new Error(`${source}: no audio track in stream`);
    if (track.readyState !== "live") throw new Error(`${source}: audio track not live (${track.readyState})`);
    if (typeof MediaStreamTrackProcessor === "undefined") {
      throw new Error(`${source}: MediaStreamTrackProcessor is unavailable in this runtime`);
    }
    this.#options = options;
    this.#track = track;
    this.#chunks = new MediaStreamTrackProcessor({
      track,
      maxBufferSize: MAX_BUFFERED_CHUNKS,
    }).readable.getReader();
    this.finished = this.#runSourceLoop();
  }

  cancel(): void {
    this.#chunks.cancel().catch((error) => logger.warn("[AudioCapture] A reader was not cancelled", error));
  }

  async #runSourceLoop(): Promise<void> {
    const { source, isActive, isPaused } = this.#options;
    try {
      while (isActive()) {
        const { done, value: chunk } = await this.#chunks.read();
        if (done) break;
        try {
          if (isActive()) this.#processAudioChunk(chunk);
        } finally {
          chunk.close();
        }
        if (this.#track.readyState === "ended") break;
      }
      if (isActive() && !isPaused()) throw new SourceEndedError(`${source}: audio track ended unexpectedly`);
    } catch (error) {
      logger.error(`[AudioCapture] [${source}] Read loop error:`, error);
      if (isActive()) throw error;
    } finally {
      this.#drainTail();
      this.#chunks.releaseLock();
    }
  }

  #processAudioChunk(chunk: AudioChunk): void {
    const { isPaused, onPaused, reportLevel, send } = this.#options;
    const samples = this.#resampler.process(downmixToMono(chunk), chunk.sampleRate);
    if (samples.length === 0) return;
    if (isPaused()) {
      if (this.#isLoopPaused) return;
      this.#isLoopPaused = true;
      send(this.#batcher.take());
      onPaused();
      return;
    }
    reportLevel(samples);
    const batch = this.#batcher.add(floatToPcm16(samples));
    if (batch) send(batch);
  }

  #drainTail(): void {
    const { isPaused, shouldDrainTail, send } = this.#options;
    if (!shouldDrainTail()) return;
    const batch = isPaused() ? undefined : this.#batcher.add(floatToPcm16(this.#resampler.flush()));
    send(batch ?? this.#batcher.take());
  }
}
