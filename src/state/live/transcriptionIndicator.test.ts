/*
 * Checks that one failing or removed listener of the transcription indicator does not disturb the
 * others.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  emitTranscriptionIndicatorCommand,
  onTranscriptionIndicatorCommand,
  setTranscriptionIndicatorState,
  subscribeTranscriptionIndicatorState,
} from "./transcriptionIndicator.ts";

test("calls a state listener immediately and on each change, even if another listener throws", () => {
  const streaming = {
    status: "streaming",
    label: "Standup",
    startedAt: 1,
    pausedAt: null,
    pausedTotalMs: 0,
  } as const;
  // Throws only for a non-null state, because the immediate call with null must succeed for the
  // subscription to return.
  const stopFailing = subscribeTranscriptionIndicatorState((state) => {
    if (state) throw new Error("The dock is gone");
  });
  const received: unknown[] = [];
  const listener = (state: unknown) => received.push(state);
  subscribeTranscriptionIndicatorState(listener);
  setTranscriptionIndicatorState(streaming);
  stopFailing();
  const stopListening = subscribeTranscriptionIndicatorState(listener);
  stopListening();
  setTranscriptionIndicatorState(null);
  // Subscribing gives null, the change gives streaming, and subscribing again gives streaming once
  // more. The same function is held once, so stopListening removes it entirely and the last null
  // never arrives.
  assert.deepEqual(received, [null, streaming, streaming]);
});

test("does not call a listener that is removed during an emit", () => {
  const received: string[] = [];
  onTranscriptionIndicatorCommand((command) => {
    received.push(command);
    stopSecond();
  });
  const stopSecond = onTranscriptionIndicatorCommand(() => received.push("too late"));
  emitTranscriptionIndicatorCommand("pause");
  assert.deepEqual(received, ["pause"]);
});
