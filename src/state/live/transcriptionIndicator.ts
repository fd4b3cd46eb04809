import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("screen-sharing/transcription-indicator");

export interface TranscriptionIndicatorState {
  readonly status: "starting" | "streaming" | "quiet" | "reconnecting" | "finishing";
  readonly label: string;
  readonly startedAt: number | null;
  readonly pausedAt: number | null;
  readonly pausedTotalMs: number;
}

export type TranscriptionIndicatorCommand = "open" | "pause" | "resume" | "stop" | "keep-going";

export interface TranscriptLine {
  readonly id: number;
  readonly text: string;
  /** True for the user's own speech. */
  readonly isSelf: boolean;
}

/** Returns the latest lines of the running transcription. */
export type TranscriptProvider = () => Promise<readonly TranscriptLine[]>;

type Listener<Value> = (value: Value) => void;

const stateListeners = new Set<Listener<TranscriptionIndicatorState | null>>();
const commandListeners = new Set<Listener<TranscriptionIndicatorCommand>>();
const levelListeners = new Set<Listener<number>>();
let state: TranscriptionIndicatorState | null = null;
let transcriptProvider: TranscriptProvider | undefined;

function deliver<Value>(listeners: ReadonlySet<Listener<Value>>, value: Value): void {
  for (const listener of listeners) {
    try {
      listener(value);
    } catch (error) {
      logger.warn("Transcription indicator listener failed", error);
    }
  }
}

function add<Value>(listeners: Set<Listener<Value>>, listener: Listener<Value>): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

/** Null when no transcription is shown. */
export function setTranscriptionIndicatorState(next: TranscriptionIndicatorState | null): void {
  state = next;
  deliver(stateListeners, next);
}

/** Also calls the listener immediately with the current state. */
export function subscribeTranscriptionIndicatorState(
  listener: Listener<TranscriptionIndicatorState | null>,
): () => void {
  const remove = add(stateListeners, listener);
  listener(state);
  return remove;
}

export function onTranscriptionIndicatorCommand(
  listener: Listener<TranscriptionIndicatorCommand>,
): () => void {
  return add(commandListeners, listener);
}

export function emitTranscriptionIndicatorCommand(command: TranscriptionIndicatorCommand): void {
  deliver(commandListeners, command);
}

export function setTranscriptProvider(provider: TranscriptProvider | undefined): void {
  transcriptProvider = provider;
}

/** Returns the provider unwrapped, so callers can compare identity to detect a different transcription. */
export function getTranscriptProvider(): TranscriptProvider | undefined {
  return transcriptProvider;
}

/** Publishes the audio level of the transcribed microphone, from 0 to 1. */
export function publishTranscriptionIndicatorLevel(level: number): void {
  deliver(levelListeners, level);
}

export function subscribeTranscriptionIndicatorLevel(listener: Listener<number>): () => void {
  return add(levelListeners, listener);
}
