/* Shared by the hidden page that captures a meeting's audio and by the window that drives it. */

/** "mic" is the user, "system" everyone who is heard through the computer. */
export type CaptureSource = "mic" | "system";

/** The microphone that the user has chosen, or null for the system's default. */
export interface AudioCapturePrepareConfig {
  readonly micDeviceId: string | null;
  /** The device's label when it was chosen. Finds the device again if its id has changed. */
  readonly micLabel: string | null;
}

export interface AudioCaptureStartConfig extends AudioCapturePrepareConfig {
  /** The WebSocket origin of the workspace's API. */
  readonly wsBaseUrl: string;
  readonly meetingHash: string;
  readonly accessToken: string;
  readonly userId: number | string;
}

/** The default microphone was opened in place of the chosen one. */
export interface MicrophoneFallback {
  /** "" if unknown. */
  readonly chosenLabel: string;
  /** "missing" if the microphone is not connected, "failed" if it did not open. */
  readonly reason: "missing" | "failed";
}

export interface PreparedMicrophone {
  readonly label: string | null;
  readonly fallback: MicrophoneFallback | null;
}

export interface MicrophoneDevice {
  readonly deviceId: string;
  readonly label: string;
}

/** Statuses of one source's connection to the service. */
export type PcmTransportStatus = "connecting" | "reconnecting" | "connected" | "draining" | "stopped";

/** Sent on "external-meeting/capture-status". */
export type CaptureStatus =
  | readonly [label: CaptureSource, status: PcmTransportStatus]
  | readonly [label: "all", status: "prepared" | "started" | "stopped" | "pause-drain-failed"];

/** The capture page's global `audioCapture`, which the main process calls by running scripts in the page. */
export interface AudioCaptureApi {
  /** Opens the microphone and the system audio. Nothing is sent yet. */
  prepare(config: AudioCapturePrepareConfig): Promise<PreparedMicrophone>;
  /** Resolves once the service is receiving both sources. */
  start(config: AudioCaptureStartConfig): Promise<void>;
  /** Resolves once the service has received everything that was captured. */
  stop(): Promise<void>;
  setPaused(isPaused: boolean): Promise<void>;
  reauthenticate(accessToken: string): Promise<void>;
  enumerateMicrophones(): Promise<readonly MicrophoneDevice[]>;
}
