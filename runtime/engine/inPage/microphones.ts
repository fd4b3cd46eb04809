/*
 * Patches device listing and capture so that unplugged microphones seem absent. Both patches go
 * through `listPresent`, which asks for the unplugged labels on each call, so a change shows at
 * the next call.
 */
import { ask } from "./syncRequest.ts";

/** Hides the microphones that the automation API has unplugged. Chromium's fake devices are always there. */
export function hideUnpluggedMicrophones(): void {
  if (!globalThis.MediaDevices) return;
  const { enumerateDevices, getUserMedia } = MediaDevices.prototype;

  async function listPresent(devices: MediaDevices): Promise<MediaDeviceInfo[]> {
    const unplugged = ask<string[]>({ type: "unpluggedMicrophones" });
    const all = await enumerateDevices.call(devices);
    return all.filter(({ kind, label }) => kind !== "audioinput" || !unplugged.includes(label));
  }

  MediaDevices.prototype.enumerateDevices = function () {
    return listPresent(this);
  };
  MediaDevices.prototype.getUserMedia = async function (constraints) {
    const wanted = readExactDeviceId(constraints?.audio);
    // An exact id that is not listed is rejected before Chromium, which still has the device,
    // could open it.
    if (wanted !== undefined && !(await listPresent(this)).some(({ deviceId }) => deviceId === wanted)) {
      throw new OverconstrainedError("deviceId");
    }
    return getUserMedia.call(this, constraints);
  };
}

/**
 * `{ deviceId: { exact: "a" } }` gives "a". A bare string or an array gives undefined, and the
 * request then goes to Chromium unchecked.
 */
function readExactDeviceId(audio: boolean | MediaTrackConstraints | undefined): string | undefined {
  const deviceId = typeof audio === "object" ? audio.deviceId : undefined;
  const exact =
    typeof deviceId === "object" && !Array.isArray(deviceId)
      ? (deviceId as ConstrainDOMStringParameters).exact
      : undefined;
  return typeof exact === "string" ? exact : undefined;
}
