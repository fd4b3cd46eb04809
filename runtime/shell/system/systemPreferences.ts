/*
 * Simulates macOS and Windows privacy permissions and colours behind Electron's
 * `systemPreferences`. The application reads `access`, `colors` and the accessibility flag through
 * `members`, while `preferenceControls` changes them in the role of the user or the OS. A media
 * request made while the status is "not-determined" stays pending in `prompts` until
 * `setMediaAccess` settles it.
 */
import { EventEmitter } from "node:events";
import type { SystemPreferences } from "electron";
import { withMembers } from "../shellEvents.ts";
import { unbuilt } from "../unbuilt.ts";

type Medium = Parameters<SystemPreferences["getMediaAccessStatus"]>[0];
type Access = ReturnType<SystemPreferences["getMediaAccessStatus"]>;

/**
 * Everything starts as granted, so a prompt opens only after a control has set a medium to
 * "not-determined".
 */
const access: Record<Medium, Access> = { microphone: "granted", camera: "granted", screen: "granted" };
/** Unanswered `askForMediaAccess` prompts. */
const prompts = new Map<Medium, PromiseWithResolvers<boolean>>();
let accessibilityTrusted = false;
const colors = new Map<string, string>();

/** In Electron, the member does not exist on other platforms. */
function requirePlatform(member: string, ...platforms: NodeJS.Platform[]): void {
  // The simulated members exist on every platform, so this throws the kind of error that calling a
  // missing method gives.
  if (!platforms.includes(process.platform)) {
    throw new TypeError(`systemPreferences.${member} is not a function on ${process.platform}`);
  }
}

const members = {
  getMediaAccessStatus(mediaType: Medium): Access {
    requirePlatform("getMediaAccessStatus", "darwin", "win32");
    return access[mediaType];
  },
  /** macOS prompts only once, then returns the stored decision. */
  async askForMediaAccess(mediaType: "microphone" | "camera"): Promise<boolean> {
    // Inside an async method, the platform error arrives as a rejected promise and not as a
    // synchronous throw.
    requirePlatform("askForMediaAccess", "darwin");
    if (access[mediaType] !== "not-determined") return access[mediaType] === "granted";
    // A second request while the prompt is open shares its promise, so one answer settles both.
    const prompt = prompts.get(mediaType) ?? Promise.withResolvers<boolean>();
    prompts.set(mediaType, prompt);
    return prompt.promise;
  },
  isTrustedAccessibilityClient(_prompt: boolean): boolean {
    requirePlatform("isTrustedAccessibilityClient", "darwin");
    return accessibilityTrusted;
  },
  getAnimationSettings: () => ({
    shouldRenderRichAnimation: true,
    scrollAnimationsEnabledBySystem: true,
    prefersReducedMotion: false,
    prefersAnimatedImagesStartPaused: false,
  }),
  getColor(color: string): string {
    requirePlatform("getColor", "darwin", "win32");
    // A name that `setColor` has not set gives opaque black.
    return colors.get(color) ?? "#000000FF";
  },
};

const notBuilt = unbuilt(
  "systemPreferences",
  [
    "canPromptTouchID",
    "getAccentColor",
    "getEffectiveAppearance",
    "getSystemColor",
    "getUserDefault",
    "isSwipeTrackingFromScrollEventsEnabled",
    "postLocalNotification",
    "postNotification",
    "postWorkspaceNotification",
    "promptTouchID",
    "registerDefaults",
    "removeUserDefault",
    "setUserDefault",
    "subscribeLocalNotification",
    "subscribeNotification",
    "subscribeWorkspaceNotification",
    "unsubscribeLocalNotification",
    "unsubscribeNotification",
    "unsubscribeWorkspaceNotification",
  ],
  ["accessibilityDisplayShouldReduceTransparency", "effectiveAppearance"],
);

export const systemPreferences = withMembers(
  new EventEmitter(),
  members,
  notBuilt,
) satisfies SystemPreferences;

/**
 * Reads the status directly, because `getMediaAccessStatus` throws on Linux.
 */
export const isScreenCaptureAllowed = () => access.screen === "granted";

export const preferenceControls = {
  /** Also resolves a pending `askForMediaAccess`, unless `status` is "not-determined". */
  setMediaAccess(medium: Medium, status: Access) {
    access[medium] = status;
    if (status === "not-determined") return;
    prompts.get(medium)?.resolve(status === "granted");
    // A settled promise must not stay in the map. If the status later returns to "not-determined",
    // the next request would otherwise get the old answer at once.
    prompts.delete(medium);
  },
  readOpenPrompts: () => [...prompts.keys()],
  setAccessibilityTrusted(trusted: boolean) {
    accessibilityTrusted = trusted;
  },
  setColor(name: string, color: string) {
    colors.set(name, color);
  },
};
