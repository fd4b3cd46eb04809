import { isRecent } from "../../lang/time.shared.ts";

/** How long Windows and the meeting's application may take to settle after a device comes or goes. */
const DEVICE_SETTLE_MS = 3000;
/** Longer than the time between two levels. */
const AUDIBLE_LEVEL_LIFETIME_MS = 1500;
/** Shorter than the silence after which the main process warns the user. */
const MAX_SILENCE_MS = 60_000;
/** System audio has no background noise. */
const AUDIBLE_LEVEL = 0.005;

/**
 * Calls `onChange` when the captured system audio may come from the wrong device. On Windows, a loopback track stays
 * with the device that was the default output when it was opened. If the user then puts on a headset, the track
 * does not end but falls silent. Does nothing on other systems.
 *
 * As long as the track carries sound, it is kept. For example, Windows may make a monitor the default output when
 * it is plugged in, while the meeting goes on in the headset.
 */
export class OutputWatch {
  readonly #onChange: () => void;
  #listening: AbortController | undefined;
  #lastAudibleAt = 0;
  #settling: ReturnType<typeof setTimeout> | undefined;
  #silence: ReturnType<typeof setTimeout> | undefined;

  constructor(onChange: () => void) {
    this.#onChange = onChange;
  }

  start(): void {
    if (process.platform !== "win32") return;
    this.stop();
    this.#listening = new AbortController();
    const { signal } = this.#listening;
    let captured = findDefaultOutput();
    const check = async () => {
      const current = findDefaultOutput();
      const [before, now] = await Promise.all([captured, current]);
      // For a moment there may be no output at all.
      if (signal.aborted || now === undefined || now === before) return;
      if (isRecent(this.#lastAudibleAt, AUDIBLE_LEVEL_LIFETIME_MS)) return;
      captured = current;
      this.#onChange();
    };
    const checkLater = () => {
      clearTimeout(this.#settling);
      this.#settling = setTimeout(check, DEVICE_SETTLE_MS);
    };
    navigator.mediaDevices.addEventListener("devicechange", checkLater, { signal });
    this.#expectSound();
  }

  stop(): void {
    this.#listening?.abort();
    this.#listening = undefined;
    clearTimeout(this.#settling);
    clearTimeout(this.#silence);
  }

  /** Call with the levels of the system audio. */
  noteLevel(level: number): void {
    if (!this.#listening || level < AUDIBLE_LEVEL) return;
    this.#lastAudibleAt = Date.now();
    this.#expectSound();
  }

  /**
   * Chromium does not report every switch of the default output. So a long silence counts as one too, but only once
   * until there is sound again.
   */
  #expectSound(): void {
    clearTimeout(this.#silence);
    this.#silence = setTimeout(this.#onChange, MAX_SILENCE_MS);
  }
}

/** Returns the id of the physical device behind the "default" entry. */
async function findDefaultOutput(): Promise<string | undefined> {
  const devices = await navigator.mediaDevices.enumerateDevices().catch(() => []);
  return devices.find(({ kind, deviceId }) => kind === "audiooutput" && deviceId === "default")?.groupId;
}
