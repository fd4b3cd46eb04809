import type {
  AudioCapturePrepareConfig,
  MicrophoneDevice,
  MicrophoneFallback,
  PreparedMicrophone,
} from "../../external-meeting/capture/audioCapture.shared.ts";
import { createNamedError } from "../../lang/errors.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { CAPTURE_SAMPLE_RATE_HZ } from "./resampler.shared.ts";

const logger = createLogger("external-meeting/audio-capture-bridge");

/** Ids of entries that stand for another device in the list. */
const DEFAULT_DEVICE_ID = "default";
const COMMUNICATIONS_DEVICE_ID = "communications";
const ALIAS_DEVICE_IDS: readonly (string | null)[] = [DEFAULT_DEVICE_ID, COMMUNICATIONS_DEVICE_ID];
const ALIAS_LABEL_PREFIX = /^(?:Default|Communications) - /;

/** How a device is connected, which Chromium adds to some labels in some versions. */
const TRANSPORT_SUFFIX =
  /\s*\((?:built-in|bluetooth|usb|virtual|aggregate|thunderbolt|airplay|hdmi|displayport|pci|firewire|unknown|[0-9a-f]{4}:[0-9a-f]{4})\)$/i;

export interface OpenedMicrophone {
  readonly stream: MediaStream;
  readonly microphone: PreparedMicrophone;
}

export function stopStream(stream: MediaStream | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

export function hasLiveAudio(stream: MediaStream): boolean {
  return stream.getAudioTracks()[0]?.readyState === "live";
}

async function listInputs(): Promise<MediaDeviceInfo[]> {
  if (!navigator.mediaDevices?.enumerateDevices) {
    throw new Error("mic: this window is not a secure context, so it cannot list microphones");
  }
  const devices = await navigator.mediaDevices.enumerateDevices();
  return devices.filter(({ kind }) => kind === "audioinput");
}

/** Returns undefined for the default microphone, and "missing" if the chosen one is not connected. */
async function resolvePreferredMicrophone({
  micDeviceId,
  micLabel,
}: AudioCapturePrepareConfig): Promise<{ readonly deviceId: string } | "missing" | undefined> {
  if (ALIAS_DEVICE_IDS.includes(micDeviceId) || (!micDeviceId && !micLabel)) return undefined;
  const inputs = await listInputs();
  const chosen = inputs.find(({ deviceId }) => deviceId === micDeviceId);
  if (chosen) return chosen;

  const label = micLabel?.trim();
  if (!label) return "missing";
  const exact = inputs.filter((input) => input.label.trim() === label);
  const withoutTransport = (text: string) => text.trim().replace(TRANSPORT_SUFFIX, "");
  const matches =
    exact.length > 0
      ? exact
      : inputs.filter((input) => withoutTransport(input.label) === withoutTransport(label));
  // Two devices of one model can't be told apart, so neither is chosen.
  return matches.length === 1 ? matches[0]! : "missing";
}

async function openMicrophone(deviceId?: string): Promise<MediaStream> {
  if (!navigator.mediaDevices?.getUserMedia) {
    throw new Error("mic: this window is not a secure context, so it cannot open a microphone");
  }
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: {
      sampleRate: CAPTURE_SAMPLE_RATE_HZ,
      echoCancellation: true,
      noiseSuppression: true,
      autoGainControl: true,
      ...(deviceId !== undefined && { deviceId: { exact: deviceId } }),
    },
    video: false,
  });
  if (hasLiveAudio(stream)) return stream;
  stopStream(stream);
  throw createNamedError("NotReadableError", "mic: the microphone returned an ended audio track");
}

/** A refused permission holds for every device, and does not come back by itself. */
export function isPermissionError(error: unknown): boolean {
  return error instanceof Error && ["NotAllowedError", "SecurityError"].includes(error.name);
}

/** Opens the device, or returns undefined and logs `warning`. */
async function tryOpenMicrophone(deviceId: string, warning: string): Promise<MediaStream | undefined> {
  try {
    return await openMicrophone(deviceId);
  } catch (error) {
    if (isPermissionError(error)) throw error;
    logger.warn(warning);
    return undefined;
  }
}

/**
 * On Windows, the device that is set up for calls takes precedence over the default one. It is opened by its own id:
 * Windows takes a use of the alias for a phone call, and turns down all other sound, including the meeting.
 */
async function openDefaultMicrophone(): Promise<MediaStream> {
  const inputs = await listInputs();
  const alias = inputs.find(({ deviceId }) => deviceId === COMMUNICATIONS_DEVICE_ID);
  if (!alias) return openMicrophone();
  // Several inputs of one sound card can share a group. The alias's label ends with the device's.
  const device = inputs.find(
    ({ deviceId, groupId, label }) =>
      !ALIAS_DEVICE_IDS.includes(deviceId) && groupId === alias.groupId && alias.label.endsWith(label),
  );
  const stream = await tryOpenMicrophone(
    (device ?? alias).deviceId,
    "[AudioCapture] The communications microphone did not open; using the default",
  );
  return stream ?? openMicrophone();
}

/** Opens the chosen microphone, or the default one if that fails. `assertWanted` throws if it came too late. */
export async function openPreferredMicrophone(
  choice: AudioCapturePrepareConfig,
  assertWanted: () => void,
): Promise<OpenedMicrophone> {
  const preferred = await resolvePreferredMicrophone(choice);
  assertWanted();
  const isMissing = preferred === "missing";
  if (isMissing) {
    logger.warn("[AudioCapture] The chosen microphone is not connected; using the system default");
  }
  const chosen =
    preferred && !isMissing
      ? await tryOpenMicrophone(
          preferred.deviceId,
          "[AudioCapture] The chosen microphone did not open; using the system default",
        )
      : undefined;
  const stream = chosen ?? (await openDefaultMicrophone());
  const label = stream.getAudioTracks()[0]!.label.replace(ALIAS_LABEL_PREFIX, "").trim() || null;
  const fallback: MicrophoneFallback | null =
    preferred && !chosen
      ? { chosenLabel: choice.micLabel?.trim() ?? "", reason: isMissing ? "missing" : "failed" }
      : null;
  return { stream, microphone: { label, fallback } };
}

/** Never rejects. Chromium hides the labels until a page has opened a microphone, so this may open one. */
export async function enumerateMicrophones(): Promise<MicrophoneDevice[]> {
  try {
    let inputs = await listInputs();
    if (!inputs.some(({ label }) => label)) {
      await navigator.mediaDevices
        .getUserMedia({ audio: true })
        .then(stopStream)
        .catch((error) => logger.debug("[AudioCapture] The microphone did not open for its name", error));
      inputs = await listInputs();
    }
    return inputs
      .filter(({ deviceId }) => !ALIAS_DEVICE_IDS.includes(deviceId))
      .map(({ deviceId, label }) => ({ deviceId: deviceId.trim(), label: label.trim() }))
      .filter(({ deviceId, label }) => deviceId && label);
  } catch (error) {
    logger.error("[AudioCapture] enumerateMicrophones failed:", error);
    return [];
  }
}
