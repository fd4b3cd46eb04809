const CALL_APPS = [
  "Zoom",
  "Teams",
  "Slack",
  "Webex",
  "Discord",
  "FaceTime",
  "Skype",
  "GoTo",
  "RingCentral",
] as const;

export const BROWSER_APPS = [
  "Chrome",
  "Chrome Beta",
  "Chrome Canary",
  "Edge",
  "Firefox",
  "Safari",
  "Arc",
  "Brave",
  "Chromium",
  "Opera",
  "Vivaldi",
] as const;

/** App names as used for detection, in the muted-apps setting and in the UI. */
export const KNOWN_EXTERNAL_MEETING_APPS = [...CALL_APPS, ...BROWSER_APPS] as const;

const MACOS_ONLY: readonly string[] = ["FaceTime", "Safari"];

export function getMeetingAppsOfPlatform(platform: string): readonly string[] {
  return KNOWN_EXTERNAL_MEETING_APPS.filter((app) => platform === "darwin" || !MACOS_ONLY.includes(app));
}
