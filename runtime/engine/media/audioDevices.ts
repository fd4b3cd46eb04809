import { endMicrophoneCaptures } from "../browser/browserProcess.ts";
import type { SoundDevices } from "../inPage/worldSettings.ts";

/* The sound devices of the simulated machine. `RuntimeSettings.microphone` sets what the microphones hear. */

const unplugged = new Set<string>();
const openedMicrophones: string[] = [];
let isSystemSilent = false;
let outputChanges = 0;

export function describeSoundDevices(): SoundDevices {
  const communications = process.platform === "win32" ? "Fake Audio Input 1" : undefined;
  return { unplugged: [...unplugged], communications, outputChanges };
}

export function recordOpenedMicrophone(deviceId: string): void {
  openedMicrophones.push(deviceId);
}

/** True if nothing is playing on the machine, so that loopback audio is silent. */
export function isSystemAudioSilent(): boolean {
  return isSystemSilent;
}

export function countOutputChange(): void {
  outputChanges += 1;
}

export const audioControls = {
  /**
   * Unplugs microphones, such as "Fake Audio Input 1". Ends the captures of all microphones, because Chromium
   * offers no way to end those of one.
   */
  async unplugMicrophone(...labels: string[]): Promise<void> {
    for (const label of labels) unplugged.add(label);
    await endMicrophoneCaptures();
  },
  plugInMicrophone(label: string): void {
    unplugged.delete(label);
  },
  /** Returns the device ids that pages have passed to `getUserMedia`, or "default" for none. */
  readOpenedMicrophones: () => [...openedMicrophones],
  /** Applies to captures that start afterwards. */
  setSystemSilent(silent: boolean): void {
    isSystemSilent = silent;
  },
};
