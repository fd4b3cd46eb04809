import { createLogger } from "../../logging/logger.shared.ts";
import {
  getTranscriptProvider,
  type TranscriptLine,
  type TranscriptProvider,
} from "../../state/live/transcriptionIndicator.ts";

const logger = createLogger("transcription-dock");

const LINES_POLL_MS = 2000;

interface TranscriptPollOptions {
  /** While false, the poll continues but reads nothing. */
  readonly canRead: () => boolean;
  readonly publish: (lines: readonly TranscriptLine[]) => void;
}

/** Reads the latest lines of the transcript while the dock shows them. */
export class TranscriptPoll {
  readonly #options: TranscriptPollOptions;
  #linesTimer: NodeJS.Timeout | undefined;
  /** Replaced at each start and stop, so that a read in flight can tell that it is outdated. */
  #run: object | undefined;
  #linesKey = "";

  constructor(options: TranscriptPollOptions) {
    this.#options = options;
  }

  start(): void {
    this.stop();
    const run = {};
    this.#run = run;
    void this.#poll(run);
  }

  stop(): void {
    clearTimeout(this.#linesTimer);
    this.#run = undefined;
  }

  /** Publishes the lines again even if they have not changed, for a new page. */
  forgetPublished(): void {
    this.#linesKey = "";
  }

  async #poll(run: object): Promise<void> {
    const provider = this.#options.canRead() ? getTranscriptProvider() : undefined;
    if (provider) await this.#read(run, provider);
    if (this.#run !== run) return;
    this.#linesTimer = setTimeout(() => void this.#poll(run), LINES_POLL_MS).unref();
  }

  async #read(run: object, provider: TranscriptProvider): Promise<void> {
    try {
      const lines = await provider();
      if (this.#run !== run || getTranscriptProvider() !== provider) return;
      const serialized = JSON.stringify(lines);
      if (serialized === this.#linesKey) return;
      this.#linesKey = serialized;
      this.#options.publish(lines);
    } catch (error) {
      logger.warn("Failed to read the live transcript", error);
    }
  }
}
