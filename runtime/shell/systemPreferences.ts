/*
 * Answers questions about media access, accessibility trust and colours from values held in this
 * module. The application calls `members` through `systemPreferences`, while `preferenceControls`
 * changes the same values from outside. A request for undecided access waits in `asks` until
 * `setMediaAccess` decides it.
 */
import { EventEmitter } from "node:events";
import type { SystemPreferences } from "electron";
import { withMembers } from "./shellEvents.ts";
import { unbuilt } from "./unbuilt.ts";

type Medium = Parameters<SystemPreferences["getMediaAccessStatus"]>[0];
type Access = ReturnType<SystemPreferences["getMediaAccessStatus"]>;

const access: Record<Medium, Access> = { microphone: "granted", camera: "granted", screen: "granted" };
/** Asks that nobody has answered yet. */
const asks = new Map<Medium, PromiseWithResolvers<boolean>>();
let accessibilityTrusted = false;
const colors = new Map<string, string>();

/** Other platforms do not have the member at all. */
function requirePlatform(member: string, ...platforms: NodeJS.Platform[]): void {
  // Reads the platform at the time of the call, so a changed `process.platform` takes effect at
  // once.
  if (!platforms.includes(process.platform)) {
    throw new TypeError(`systemPreferences.${member} is not a function on ${process.platform}`);
  }
}

const members = {
  getMediaAccessStatus(mediaType: Medium): Access {
    requirePlatform("getMediaAccessStatus", "darwin", "win32");
    return access[mediaType];
  },
  /** The system asks once; afterwards it answers by itself. */
  async askForMediaAccess(mediaType: "microphone" | "camera"): Promise<boolean> {
    // Inside an async method this surfaces as a rejected promise, whereas the other members throw
    // directly.
    requirePlatform("askForMediaAccess", "darwin");
    // Access that is already decided answers at once: true for "granted", false for any other
    // status.
    if (access[mediaType] !== "not-determined") return access[mediaType] === "granted";
    // Repeated requests for one medium share a single promise, so one decision settles them all.
    const ask = asks.get(mediaType) ?? Promise.withResolvers<boolean>();
    asks.set(mediaType, ask);
    return ask.promise;
  },
  isTrustedAccessibilityClient(_prompt: boolean): boolean {
    requirePlatform("isTrustedAccessibilityClient", "darwin");
    return accessibilityTrusted;
  },
  getColor(color: string): string {
    requirePlatform("getColor", "darwin", "win32");
    // A name that was never set gets this default instead of an error.
    return colors.get(color) ?? "#000000FF";
  },
};

const notBuilt = unbuilt(
  "systemPreferences",
  [
    "canPromptTouchID",
    "getAccentColor",
    "getAnimationSettings",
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

export const preferenceControls = {
  /** Also answers an ask that is still open, unless the access stays undecided. */
  setMediaAccess(medium: Medium, status: Access) {
    access[medium] = status;
    if (status === "not-determined") return;
    asks.get(medium)?.resolve(status === "granted");
    // Without this, a request made after the access went back to "not-determined" would receive
    // the old, settled promise and never show up as open.
    asks.delete(medium);
  },
  // Copies the keys, so the result does not change when an ask is answered later.
  readOpenAsks: () => [...asks.keys()],
  setAccessibilityTrusted(trusted: boolean) {
    accessibilityTrusted = trusted;
  },
  setColor(name: string, color: string) {
    colors.set(name, color);
  },
};
