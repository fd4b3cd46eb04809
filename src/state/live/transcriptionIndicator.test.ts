import assert from "node:assert/strict";
import { test } from "node:test";
import {
  emitTranscriptionIndicatorCommand,
  onTranscriptionIndicatorCommand,
  setTranscriptionIndicatorState,
  subscribeTranscriptionIndicatorState,
} from "./transcriptionIndicator.ts";

test("a listener hears the current state at once and each later one, whatever other listeners do", () => {
  const streaming = {
    status: "streaming",
    label: "Standup",
    startedAt: 1,
    pausedAt: null,
    pausedTotalMs: 0,
  } as const;
  const stopFailing = subscribeTranscriptionIndicatorState((state) => {
    if (state) throw new Error("The dock is gone");
  });
  const heard: unknown[] = [];
  const listener = (state: unknown) => heard.push(state);
  subscribeTranscriptionIndicatorState(listener);
  setTranscriptionIndicatorState(streaming);
  stopFailing();
  const stopListening = subscribeTranscriptionIndicatorState(listener);
  stopListening();
  setTranscriptionIndicatorState(null);
  assert.deepEqual(heard, [null, streaming, streaming]);
});

test("a listener that leaves during a delivery is not called any more", () => {
  const heard: string[] = [];
  onTranscriptionIndicatorCommand((command) => {
    heard.push(command);
    stopSecond();
  });
  const stopSecond = onTranscriptionIndicatorCommand(() => heard.push("too late"));
  emitTranscriptionIndicatorCommand("pause");
  assert.deepEqual(heard, ["pause"]);
});
