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

const BROWSER_APPS = [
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
const KNOWN_EXTERNAL_MEETING_APPS = [...CALL_APPS, ...BROWSER_APPS] as const;

/** Other names under which the OS or a calendar knows an app. */
const APP_NAME_ALIASES: Readonly<Record<string, string>> = {
  "Brave Browser": "Brave",
  "Discord Canary": "Discord",
  "Discord PTB": "Discord",
  "GoTo Meeting": "GoTo",
  GoToMeeting: "GoTo",
  "Google Chrome": "Chrome",
  "Google Chrome Beta": "Chrome Beta",
  "Google Chrome Canary": "Chrome Canary",
  "Slack Beta": "Slack",
  "Microsoft Edge": "Edge",
  "Microsoft Teams": "Teams",
  "Microsoft Teams (work or school)": "Teams",
  "RingCentral Video": "RingCentral",
  "Zoom Workplace": "Zoom",
  "zoom.us": "Zoom",
  "Zoom.us": "Zoom",
};

const MACOS_ONLY: readonly string[] = ["FaceTime", "Safari"];

export function getMeetingAppsOfPlatform(platform: string): readonly string[] {
  return KNOWN_EXTERNAL_MEETING_APPS.filter((app) => platform === "darwin" || !MACOS_ONLY.includes(app));
}

/** True only for the names above, not for their aliases. */
export function isKnownExternalMeetingApp(name: string): boolean {
  return (KNOWN_EXTERNAL_MEETING_APPS as readonly string[]).includes(name);
}

export function isBrowserExternalMeetingApp(name: string): boolean {
  return (BROWSER_APPS as readonly string[]).includes(name);
}

/** Returns the known app that a name stands for, or undefined for any other application. */
export function normalizeExternalMeetingAppName(name: string | null | undefined): string | undefined {
  const trimmed = name?.trim() ?? "";
  if (isKnownExternalMeetingApp(trimmed)) return trimmed;
  return Object.hasOwn(APP_NAME_ALIASES, trimmed) ? APP_NAME_ALIASES[trimmed] : undefined;
}

/** False for meetings that were started by hand or found in the calendar, which belong to no application. */
export function isAppSpecificExternalMeetingSource(processName: string): boolean {
  return !["", "manual", "calendar"].includes(processName.trim());
}
