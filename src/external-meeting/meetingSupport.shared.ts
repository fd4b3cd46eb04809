const MACOS_APP_DETECTION_MIN_VERSION = { major: 14, minor: 2 };

/** Recording what other applications play needs the system's help, which Linux has no one way to ask for. */
export function supportsExternalMeetingTranscription(platform: string): boolean {
  return platform === "darwin" || platform === "win32";
}

/** Whether the system tells which application uses the microphone. */
export function supportsExternalMeetingAppDetection(
  platform: string,
  isMacAppStore: boolean,
  systemVersion: string,
): boolean {
  if (platform !== "darwin") return platform === "win32";
  const [major = Number.NaN, minor = 0] = systemVersion.split(".").map(Number);
  const { major: minMajor, minor: minMinor } = MACOS_APP_DETECTION_MIN_VERSION;
  return !isMacAppStore && (major > minMajor || (major === minMajor && minor >= minMinor));
}
