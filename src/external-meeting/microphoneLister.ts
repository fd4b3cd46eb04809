import { isRecent } from "../lang/time.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import type { MicrophoneDevice } from "./capture/audioCapture.shared.ts";

const logger = createLogger("external-meeting");

const MICROPHONE_LIST_CACHE_MS = 10_000;

/**
 * Returns a function that lists the microphones. It remembers them for a moment, because listing them opens a
 * hidden window.
 */
export function createMicrophoneLister(): () => Promise<MicrophoneDevice[]> {
  let known: MicrophoneDevice[] = [];
  let listedAt = 0;
  return async () => {
    if (known.length > 0 && isRecent(listedAt, MICROPHONE_LIST_CACHE_MS)) return known;
    try {
      const { listExternalMeetingMicrophones } = await import("./capture/microphoneList.ts");
      known = await listExternalMeetingMicrophones();
      listedAt = Date.now();
      return known;
    } catch (error) {
      logger.warn("Failed to list microphones:", error);
      return [];
    }
  };
}
