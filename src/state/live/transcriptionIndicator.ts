import { createListeners } from "../../lang/listeners.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("screen-sharing/transcription-indicator");

export interface TranscriptionIndicatorState {
  readonly status: "starting" | "streaming" | "quiet" | "reconnecting" | "finishing";
  readonly label: string;
  readonly startedAt: number | null;
  readonly pausedAt: number | null;
  readonly pausedTotalMs: number;
}

export type TranscriptionIndicatorCommand = "open" | "pause" | "resume" | "stop";

export interface TranscriptLine {
  readonly id: number;
  readonly text: string;
  /** True for the user's own speech. */
  readonly isSelf: boolean;
}

/** Returns the latest lines of the running transcription. */
export type TranscriptProvider = () => Promise<readonly TranscriptLine[]>;

const logFailure = (error: unknown) => logger.warn("Transcription indicator listener failed", error);
const stateListeners = createListeners<[TranscriptionIndicatorState | null]>(logFailure);
const commandListeners = createListeners<[TranscriptionIndicatorCommand]>(logFailure);
const levelListeners = createListeners<[number]>(logFailure);
let state: TranscriptionIndicatorState | null = null;
let transcriptProvider: TranscriptProvider | undefined;

/** Null when no transcription is shown. */
export function setTranscriptionIndicatorState(next: TranscriptionIndicatorState | null): void {
  state = next;
  stateListeners.notify(next);
}

/** Also calls the listener immediately with the current state. */
export function subscribeTranscriptionIndicatorState(
  listener: (state: TranscriptionIndicatorState | null) => void,
): Undo {
  const remove = stateListeners.add(listener);
  listener(state);
  return remove;
}

export const onTranscriptionIndicatorCommand = commandListeners.add;
export const emitTranscriptionIndicatorCommand = commandListeners.notify;

export function setTranscriptProvider(provider: TranscriptProvider | undefined): void {
  transcriptProvider = provider;
}

/** Returns the provider unwrapped, so callers can compare identity to detect a different transcription. */
export function getTranscriptProvider(): TranscriptProvider | undefined {
  return transcriptProvider;
}

/** Publishes the audio level of the transcribed microphone, from 0 to 1. */
export const publishTranscriptionIndicatorLevel = levelListeners.notify;
export const subscribeTranscriptionIndicatorLevel = levelListeners.add;
