/*
 * Opens the hidden capture page, has it list its microphones, checks the answer and destroys the
 * page. Callers that come while a listing runs get the same promise, and a failed listing becomes
 * an empty list. So an empty result can mean a lack of permission, no usable microphone or an
 * error.
 */
import { getDeviceAccessStatus } from "../../calls/capturePermissions.ts";
import { withPromiseTimeout } from "../../lang/time.shared.ts";
import { isRecord } from "../../lang/values.shared.ts";
import type { MicrophoneDevice } from "./audioCapture.shared.ts";
import { captureLogError } from "./captureLog.ts";
import { CapturePage } from "./capturePage.ts";

const MICROPHONE_ENUMERATION_TIMEOUT_MS = 10_000;
const MAX_MICROPHONES = 128;
const MAX_DEVICE_ID_LENGTH = 4096;
export const MAX_MICROPHONE_LABEL_LENGTH = 512;

let listing: Promise<MicrophoneDevice[]> | undefined;

/** Lists the microphones by opening the capture page for a moment. Never rejects. */
export function listExternalMeetingMicrophones(): Promise<MicrophoneDevice[]> {
  // A listing would make macOS ask for the permission.
  if (process.platform === "darwin" && getDeviceAccessStatus("microphone") !== "granted") {
    return Promise.resolve([]);
  }
  listing ??= readMicrophones()
    .catch((error) => {
      captureLogError("Failed to list the microphones", error);
      return [];
    })
    .finally(() => {
      // Cleared after each listing, so that a later call sees devices plugged in since.
      listing = undefined;
    });
  return listing;
}

async function readMicrophones(): Promise<MicrophoneDevice[]> {
  const page = new CapturePage({ webPreferences: { autoplayPolicy: "user-gesture-required" } });
  const hung = Promise.withResolvers<never>();
  page.window.once("unresponsive", () =>
    hung.reject(new Error("Microphone enumeration renderer became unresponsive")),
  );
  try {
    const listed = page
      .load()
      .then(() => page.execute("globalThis.audioCapture?.enumerateMicrophones() ?? []"));
    // The script's promise may never settle, so the wait also ends when the window stops
    // responding, the page goes away or 10 s pass.
    const devices = await withPromiseTimeout(
      Promise.race([hung.promise, page.runUntilPageGone(listed, createExitError)]),
      MICROPHONE_ENUMERATION_TIMEOUT_MS,
      "Microphone enumeration timed out",
    );
    return parseMicrophones(devices);
  } finally {
    page.destroy();
  }
}

function createExitError(reason: string): Error {
  return new Error(
    reason === "destroyed"
      ? "Microphone enumeration window closed unexpectedly"
      : "Microphone enumeration renderer exited",
  );
}

function parseMicrophones(devices: unknown): MicrophoneDevice[] {
  if (!Array.isArray(devices)) return [];
  // Cut before the checks, so rejected entries count towards the 128. Of 130 devices the last two
  // are dropped, even if some earlier ones are invalid.
  return devices.slice(0, MAX_MICROPHONES).flatMap((device: unknown) => {
    if (!isRecord(device) || typeof device.deviceId !== "string" || typeof device.label !== "string")
      return [];
    // Lengths are checked after trimming, so an entry with a blank id or label is dropped.
    const [deviceId, label] = [device.deviceId.trim(), device.label.trim()];
    const isValid =
      deviceId.length > 0 &&
      deviceId.length <= MAX_DEVICE_ID_LENGTH &&
      label.length > 0 &&
      label.length <= MAX_MICROPHONE_LABEL_LENGTH;
    return isValid ? [{ deviceId, label }] : [];
  });
}
