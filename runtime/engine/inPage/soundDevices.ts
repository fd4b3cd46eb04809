/*
 * Patches `MediaDevices.prototype` so that listing and opening devices both see the simulated
 * machine. Each call asks the main process for the current state and applies it to Chromium's own
 * list. `getUserMedia` resolves device ids against that same list, then hands the request to
 * Chromium's own method.
 */
import { ask } from "./syncRequest.ts";
import type { SoundDevices } from "./worldSettings.ts";

const COMMUNICATIONS = "communications";

/**
 * Changes Chromium's fake sound devices, which are always the same, into those of the simulated machine. Must run
 * in both worlds.
 */
export function simulateSoundDevices(): void {
  if (!globalThis.MediaDevices) return;
  const { enumerateDevices, getUserMedia } = MediaDevices.prototype;

  async function list(devices: MediaDevices): Promise<MediaDeviceInfo[]> {
    // Asked anew on each call, so a microphone unplugged between two calls is missing from the
    // second list.
    const { unplugged, communications, outputChanges } = ask<SoundDevices>({ type: "soundDevices" });
    const all = await enumerateDevices.call(devices);
    const present = all.filter(({ kind, label }) => kind !== "audioinput" || !unplugged.includes(label));
    return present.flatMap((device) => {
      if (device.kind === "audioinput" && device.label === communications) {
        const label = `Communications - ${device.label}`;
        // The extra entry precedes the real one and keeps its `groupId`, by which `getUserMedia`
        // finds the real microphone again.
        return [change(device, { deviceId: COMMUNICATIONS, label }), device];
      }
      if (device.kind !== "audiooutput" || device.deviceId !== "default" || outputChanges === 0)
        return device;
      // With two output changes, a group "g" becomes "g-2", so a page that compares lists can
      // notice the change.
      return change(device, { groupId: `${device.groupId}-${outputChanges}` });
    });
  }

  MediaDevices.prototype.enumerateDevices = function () {
    return list(this);
  };
  MediaDevices.prototype.getUserMedia = async function (constraints) {
    const wanted = readExactDeviceId(constraints?.audio);
    // Sent before the checks below, so requests that then fail are reported too.
    if (constraints?.audio) ask({ type: "microphoneOpened", deviceId: wanted ?? "default" });
    const devices = constraints?.audio ? await list(this) : [];
    if (constraints?.audio && !devices.some(({ kind }) => kind === "audioinput")) {
      throw new DOMException("Requested device not found", "NotFoundError");
    }
    if (wanted === undefined) return getUserMedia.call(this, constraints);
    const device = devices.find(({ deviceId }) => deviceId === wanted);
    if (!device) throw new OverconstrainedError("deviceId");
    if (wanted !== COMMUNICATIONS) return getUserMedia.call(this, constraints);
    // Chromium knows no device with the id "communications", so the request is redirected to the
    // microphone of the same group.
    const { deviceId: exact } = devices.find(
      ({ deviceId, groupId }) => deviceId !== wanted && groupId === device.groupId,
    )!;
    const audio = { ...(constraints!.audio as MediaTrackConstraints), deviceId: { exact } };
    return getUserMedia.call(this, { ...constraints, audio });
  };
}

/** Returns another device with the same members, except for `changes`. */
function change(device: MediaDeviceInfo, changes: Partial<MediaDeviceInfo>): MediaDeviceInfo {
  // Named one by one because a device's members are getters on its prototype, which a spread would
  // miss.
  const { kind, deviceId, groupId, label } = device;
  const members = Object.entries({ kind, deviceId, groupId, label, ...changes });
  return Object.create(
    Object.getPrototypeOf(device),
    Object.fromEntries(members.map(([name, value]) => [name, { value, configurable: true }])),
  );
}

function readExactDeviceId(audio: boolean | MediaTrackConstraints | undefined): string | undefined {
  const deviceId = typeof audio === "object" ? audio.deviceId : undefined;
  const exact =
    typeof deviceId === "object" && !Array.isArray(deviceId)
      ? (deviceId as ConstrainDOMStringParameters).exact
      : undefined;
  // A plain string, a list or an `ideal` value is only a preference, so it counts as no exact id.
  return typeof exact === "string" ? exact : undefined;
}
