import type { DesktopIpcResult } from "../../../ipc/contracts.shared.ts";
import { subscribeToMain } from "../../../ipc/mainMessages.bridge.ts";
import { type FirstArgument, invokeValidated, wasAccepted } from "../../../ipc/workspaceCalls.bridge.ts";
import { createListeners } from "../../../lang/listeners.shared.ts";
import type { Undo } from "../../../lang/undo.shared.ts";
import { isRecord } from "../../../lang/values.shared.ts";
import { reportUnhandledError } from "../../../logging/logger.shared.ts";

type TranscriptionState = DesktopIpcResult<"external-meeting/get-state">;

export interface TranscriptionCache {
  /** Calls back with the current state, and then with every change. */
  subscribe(callback: (state: TranscriptionState) => void): Undo;
}

export function createTranscriptionCache(): TranscriptionCache {
  const subscribers = createListeners<[TranscriptionState]>(reportUnhandledError);
  let state: TranscriptionState = null;
  let pushCount = 0;

  subscribeToMain("external-meeting/state", (pushed) => {
    pushCount += 1;
    state = isRecord(pushed) ? (pushed as TranscriptionState) : null;
    subscribers.notify(state);
  });

  return {
    subscribe(callback) {
      const unsubscribe = subscribers.add(callback);
      const pushCountAtRequest = pushCount;
      let isSubscribed = true;
      const deliver = (answer: TranscriptionState) => {
        // A push that overtook the answer is newer, and has already reached the subscriber.
        if (!isSubscribed || pushCount !== pushCountAtRequest) return;
        state = answer ?? null;
        callback(state);
      };
      invokeValidated("external-meeting/get-state")
        .then(deliver, () => deliver(state))
        .catch(reportUnhandledError);
      return () => {
        isSubscribed = false;
        unsubscribe();
      };
    },
  };
}

export function createTranscriptionMembers(cache: TranscriptionCache) {
  return {
    onTranscriptionState: cache.subscribe,
    startTranscription: (meeting: FirstArgument<"external-meeting/start">) =>
      invokeValidated("external-meeting/start", meeting)
        .then(({ result }) => result)
        .catch(() => "unavailable" as const),
    setTranscribableMeeting(meeting: FirstArgument<"external-meeting/declare-meeting">): void {
      invokeValidated("external-meeting/declare-meeting", meeting).catch(() => {});
    },
    stopTranscription: () => wasAccepted(invokeValidated("external-meeting/stop")),
  };
}
