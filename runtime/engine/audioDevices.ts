import { endMicrophoneCaptures } from "./browserProcess.ts";

/* The sound devices of the simulated machine. `RuntimeSettings.microphone` sets what the microphones hear. */

const unplugged = new Set<string>();
let isSystemSilent = false;

/** Returns the labels of the microphones that pages must not find. */
export function listUnpluggedMicrophones(): string[] {
  return [...unplugged];
}

/** True if nothing is playing on the machine, so that loopback audio is silent. */
export function isSystemAudioSilent(): boolean {
  return isSystemSilent;
}

export const audioControls = {
  /**
   * Unplugs a microphone, such as "Fake Audio Input 1". Ends the captures of all microphones, because Chromium
   * offers no way to end those of one.
   */
  async unplugMicrophone(label: string): Promise<void> {
    unplugged.add(label);
    await endMicrophoneCaptures();
  },
  plugInMicrophone(label: string): void {
    unplugged.delete(label);
  },
  /** Applies to captures that start afterwards. */
  setSystemSilent(silent: boolean): void {
    isSystemSilent = silent;
  },
};
