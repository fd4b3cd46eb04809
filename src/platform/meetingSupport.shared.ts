const MACOS_APP_DETECTION_MIN_VERSION = { major: 14, minor: 2 };
const MACOS_CORE_AUDIO_TAP_MIN_VERSION = { major: 14, minor: 2 };

/** Transcription needs system audio capture, for which Linux has no standard API. */
export function supportsExternalMeetingTranscription(platform: string): boolean {
  return platform === "darwin" || platform === "win32";
}

/** True if the OS reports which application is using the microphone. */
export function supportsExternalMeetingAppDetection(
  platform: string,
  isMacAppStore: boolean,
  systemVersion: string,
): boolean {
  if (platform !== "darwin") return platform === "win32";
  return !isMacAppStore && isMacOSAtLeast(systemVersion, MACOS_APP_DETECTION_MIN_VERSION);
}

/** True if system audio can be captured without capturing the screen. */
export function supportsScreenlessSystemAudioCapture(platform: string, systemVersion: string): boolean {
  if (platform !== "darwin") return platform === "win32";
  return isMacOSAtLeast(systemVersion, MACOS_CORE_AUDIO_TAP_MIN_VERSION);
}

function isMacOSAtLeast(systemVersion: string, minimum: { major: number; minor: number }): boolean {
  // `parseInt` reads only the leading digits, so that a version such as "14.2-beta" is understood.
  const [major = Number.NaN, minor = 0] = systemVersion.split(".").map((part) => Number.parseInt(part, 10));
  if (Number.isNaN(minor)) return false;
  return major > minimum.major || (major === minimum.major && minor >= minimum.minor);
}
