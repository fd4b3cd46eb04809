/*
 * Replaces browser methods with wrappers that consult the main process before they call the
 * original. Actions that may wait use `request`, which resolves later; state that is read or
 * filtered uses `check`, which gets its answer synchronously. Each guard captures the original
 * method before it replaces it, and the prototype guards do nothing where the method does not
 * exist.
 */
import { requestFromMain } from "./mainRequests.ts";
import { ask } from "./syncRequest.ts";
import type { PermissionDetails, PermissionName } from "./worldSettings.ts";

/**
 * `never[]` lets functions with any parameter list be assigned to this type.
 */
type Method = (...parameters: never[]) => unknown;

/** Maps `navigator.permissions.query` names to Electron's permission names. */
const NAMES: Readonly<Record<string, [PermissionName, PermissionDetails?]>> = {
  camera: ["media", { mediaTypes: ["video"] }],
  "clipboard-read": ["clipboard-read"],
  "clipboard-write": ["clipboard-sanitized-write"],
  "display-capture": ["display-capture"],
  geolocation: ["geolocation"],
  microphone: ["media", { mediaTypes: ["audio"] }],
  notifications: ["notifications"],
  "speaker-selection": ["speaker-selection"],
};

/**
 * Wraps the APIs that need a permission so that they ask the main process first; Chromium itself grants
 * everything. Runs in both worlds, because each has its own copy of the prototypes.
 */
export function guardPermissions(): void {
  // Some of these interfaces are undefined outside secure contexts.
  guard(globalThis.MediaDevices, "getUserMedia", "media", (constraints: MediaStreamConstraints = {}) => ({
    mediaTypes: (["audio", "video"] as const).filter((type) => constraints[type]),
  }));
  for (const method of ["read", "readText"]) guard(globalThis.Clipboard, method, "clipboard-read");
  for (const method of ["write", "writeText"])
    guard(globalThis.Clipboard, method, "clipboard-sanitized-write");
  guard(globalThis.Element, "requestFullscreen", "fullscreen");
  guardDeviceLabels();
  guardSoundOutputs();
  guardGeolocation();
  guardQueries();
  guardNotifications();
}

function request(permission: PermissionName, details: PermissionDetails = {}): Promise<boolean> {
  return requestFromMain({ type: "permission", permission, details });
}

function check(permission: PermissionName, details: PermissionDetails = {}): boolean {
  return ask<boolean>({ type: "check", permission, details });
}

/**
 * `describe` receives the call's own arguments and derives the details from them: `getUserMedia({
 * audio: true })` asks with `mediaTypes: ["audio"]`. Without it the details are empty.
 */
function guard(
  owner: { prototype: object } | undefined,
  name: string,
  permission: PermissionName,
  describe: Method = () => ({}),
): void {
  const methods = owner?.prototype as Record<string, Method> | undefined;
  const own = methods?.[name];
  if (!methods || !own) return;
  // The original runs with the caller's `this` and arguments, as DOM methods throw on a foreign
  // receiver. A refusal rejects the promise and the original is not called.
  methods[name] = async function (this: unknown, ...parameters: never[]) {
    const granted = await request(permission, describe(...parameters) as PermissionDetails);
    if (!granted) throw new DOMException("Permission denied", "NotAllowedError");
    return own.apply(this, parameters);
  };
}

/** Electron hides the names of a kind of device while the check handler refuses it. */
function guardDeviceLabels(): void {
  const own = globalThis.MediaDevices?.prototype.enumerateDevices;
  if (!own) return;
  MediaDevices.prototype.enumerateDevices = async function () {
    const devices = await own.call(this);
    for (const device of devices) {
      // Microphones and speakers both count as audio, so a refusal of audio blanks the labels of
      // both.
      const mediaTypes = [device.kind === "videoinput" ? ("video" as const) : ("audio" as const)];
      // `label` is a getter on the prototype, so an own property on the device hides it. The
      // device itself stays in the list.
      if (!check("media", { mediaTypes })) Object.defineProperty(device, "label", { value: "" });
    }
    return devices;
  };
}

/** Chromium checks for the microphone before a page may play on an output other than the default one. */
function guardSoundOutputs(): void {
  for (const { prototype } of [globalThis.HTMLMediaElement, globalThis.AudioContext]) {
    const methods = prototype as unknown as Record<string, Method>;
    const own = methods.setSinkId;
    if (!own) continue;
    methods.setSinkId = async function (this: unknown, sinkId: unknown) {
      // The default output needs no permission. An object is a sink option such as `{ type: "none"
      // }`, which names no device.
      const isDefault = sinkId === "" || sinkId === "default" || typeof sinkId === "object";
      if (!isDefault && !check("media", { mediaTypes: ["audio"] })) {
        throw new DOMException("No permission to use requested device", "NotAllowedError");
      }
      await own.call(this, sinkId as never);
    };
  }
}

function guardGeolocation(): void {
  const own = globalThis.Geolocation?.prototype.getCurrentPosition;
  if (!own) return;
  Geolocation.prototype.getCurrentPosition = async function (found, failed, options) {
    // Code 1 is `PERMISSION_DENIED` in the Geolocation API. The failure callback is optional, so
    // without one a refusal passes silently.
    if (await request("geolocation")) own.call(this, found, failed, options);
    else failed?.({ code: 1, message: "User denied Geolocation" } as GeolocationPositionError);
  };
}

function guardQueries(): void {
  const own = globalThis.Permissions?.prototype.query;
  if (!own) return;
  Permissions.prototype.query = async function (descriptor) {
    // The original query runs first, so a descriptor that Chromium rejects still fails with its
    // own error.
    const status = await own.call(this, descriptor);
    const known = NAMES[descriptor.name];
    // An own property hides the prototype's `state` getter. The value is fixed at the time of the
    // query, and a name missing from `NAMES` keeps Chromium's state.
    if (known) Object.defineProperty(status, "state", { value: check(...known) ? "granted" : "denied" });
    return status;
  };
}

function guardNotifications(): void {
  if (!globalThis.Notification) return;
  const state = (granted: boolean) => (granted ? "granted" : "denied");
  // A getter, so each read asks again and follows a changed decision. The result is "granted" or
  // "denied", never "default".
  Object.defineProperty(Notification, "permission", {
    get: () => state(check("notifications")),
    configurable: true,
  });
  Notification.requestPermission = async (callback) => {
    const answer = state(await request("notifications"));
    // Serves both the older callback form and the promise form with the same answer.
    callback?.(answer);
    return answer;
  };
}
