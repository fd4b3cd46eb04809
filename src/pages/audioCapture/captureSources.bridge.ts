import { ipcRenderer } from "electron";
import type {
  AudioCapturePrepareConfig,
  CaptureSource,
  PreparedMicrophone,
} from "../../external-meeting/capture/audioCapture.shared.ts";
import { createNamedError } from "../../lang/errors.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { summarizeError } from "./captureErrors.shared.ts";
import { hasLiveAudio, openPreferredMicrophone, stopStream } from "./microphones.bridge.ts";

const logger = createLogger("external-meeting/audio-capture-bridge");

export type CaptureStreams = Readonly<Record<CaptureSource, MediaStream>>;

export interface OpenedSources {
  readonly streams: CaptureStreams;
  readonly microphone: PreparedMicrophone;
}

export function stopStreams(streams: Partial<CaptureStreams> | undefined): void {
  stopStream(streams?.mic);
  stopStream(streams?.system);
}

export function assertLiveSources({ mic, system }: CaptureStreams): void {
  for (const [source, stream] of Object.entries({ mic, system })) {
    if (!hasLiveAudio(stream)) {
      throw new Error(`${source}: audio capture track ended before streaming began`);
    }
  }
}

/**
 * Opens the microphone and the system audio. If either fails, both are closed. `assertWanted` throws if the
 * sources are no longer needed.
 */
export async function openCaptureSources(
  choice: AudioCapturePrepareConfig,
  assertWanted: () => void,
): Promise<OpenedSources> {
  const [mic, system] = await Promise.allSettled([
    openPreferredMicrophone(choice, assertWanted),
    openSystemAudio(assertWanted),
  ]);
  const micStream = mic.status === "fulfilled" ? mic.value.stream : undefined;
  const systemStream = system.status === "fulfilled" ? system.value : undefined;
  try {
    if (mic.status === "rejected") throw mic.reason;
    if (system.status === "rejected") throw system.reason;
    assertWanted();
    const streams = { mic: mic.value.stream, system: system.value };
    assertLiveSources(streams);
    return { streams, microphone: mic.value.microphone };
  } catch (error) {
    stopStream(micStream);
    stopStream(systemStream);
    throw error;
  }
}

/** Captures what the computer plays. A page can only get that along with a picture, which is dropped. */
export async function openSystemAudio(assertWanted: () => void): Promise<MediaStream> {
  await ensureUserActivation();
  assertWanted();
  const stream = await navigator.mediaDevices
    .getDisplayMedia({
      audio: true,
      video: {
        frameRate: { ideal: 1, max: 1 },
        width: { ideal: 2, max: 2 },
        height: { ideal: 2, max: 2 },
      },
    })
    .catch((error) => {
      const { name, message } = summarizeError(error);
      throw createNamedError(name, `system: ${name}: ${message}`);
    });
  try {
    assertWanted();
    if (!hasLiveAudio(stream)) {
      throw new Error(
        "system: no live loopback audio track was provided; check System Audio Recording permission and your audio output",
      );
    }
  } catch (error) {
    stopStream(stream);
    throw error;
  }
  for (const track of stream.getVideoTracks()) {
    track.stop();
    stream.removeTrack(track);
  }
  return stream;
}

/**
 * Chromium can require a recent user gesture for `getDisplayMedia`. Nobody can click in this page, and a source
 * may have to be opened again long after the call that started the capture.
 */
async function ensureUserActivation(): Promise<void> {
  if (navigator.userActivation.isActive) return;
  await ipcRenderer
    .invoke("external-meeting/activate-capture-page")
    .catch((error) => logger.warn("[AudioCapture] The page was not activated", error));
}
