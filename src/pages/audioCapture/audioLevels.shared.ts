/*
 * Measures the loudness of audio blocks as a value from 0 to 1 and limits how often it is passed
 * on. Each source has its own feed, which holds the time of the last measurement and the last
 * level sent. A report must pass the time check before its samples are read, and a microphone
 * level is then rounded to a step so that repeats can be dropped.
 */
import type { CaptureSource } from "../../external-meeting/capture/audioCapture.shared.ts";

const MIC_LEVEL_INTERVAL_MS = 90;
const SYSTEM_LEVEL_INTERVAL_MS = 1000;
const MIC_LEVEL_REPEAT_MS = 500;
/** Below this, an unchanged microphone level is not sent again. */
const MIC_LEVEL_FLOOR = 0.03;
const MIC_LEVEL_STEPS = [0, 0.03, 0.06, 0.1, 0.15, 0.2, 0.28, 0.36, 0.45, 0.55, 0.7, 0.85];

const MEASURED_SAMPLES = 192;
const LEVEL_GAIN = 3.8;
/** Makes quiet speech visible. */
const LEVEL_EXPONENT = 0.7;

/** 0 for a level that is not a number. */
const clampLevel = (level: number) => (level > 0 ? Math.min(level, 1) : 0);

export function computeAudioLevel(samples: Float32Array): number {
  // Skips samples to bound the work: a block of 4096 gives a stride of 21, so 196 are read.
  const stride = Math.max(1, Math.floor(samples.length / MEASURED_SAMPLES));
  let [sum, count] = [0, 0];
  for (let index = 0; index < samples.length; index += stride) {
    sum += samples[index]! ** 2;
    count += 1;
  }
  // An RMS of 0.1 becomes 0.38 with the gain and about 0.51 with the exponent.
  return count === 0 ? 0 : clampLevel(LEVEL_GAIN * Math.sqrt(sum / count)) ** LEVEL_EXPONENT;
}

interface AudioLevelFeed {
  checkedAt: number;
  sentAt: number;
  level: number | null;
}

/** Sends each source's level, the microphone's often enough for a meter, the system's to notice silence. */
export class AudioLevels {
  readonly #send: (source: CaptureSource, level: number) => void;
  readonly #audioLevelFeeds = new Map<CaptureSource, AudioLevelFeed>();

  constructor(send: (source: CaptureSource, level: number) => void) {
    this.#send = send;
  }

  reportAudioLevel(source: CaptureSource, samples: Float32Array): void {
    const now = performance.now();
    const feed = this.#audioLevelFeeds.get(source) ?? {
      checkedAt: -Infinity,
      sentAt: -Infinity,
      level: null,
    };
    this.#audioLevelFeeds.set(source, feed);
    const isMicrophone = source === "mic";
    const interval = isMicrophone ? MIC_LEVEL_INTERVAL_MS : SYSTEM_LEVEL_INTERVAL_MS;
    if (now - feed.checkedAt < interval) return;
    feed.checkedAt = now;

    const exact = computeAudioLevel(samples);
    // Rounds down, so 0.51 becomes 0.45. The 0 step guarantees a match.
    const level = isMicrophone ? MIC_LEVEL_STEPS.findLast((step) => step <= exact)! : exact;
    // A changed step goes out at once, while an unchanged one above 0 waits until 500 ms have
    // passed.
    const isKnown =
      isMicrophone &&
      level === feed.level &&
      (level < MIC_LEVEL_FLOOR || now - feed.sentAt < MIC_LEVEL_REPEAT_MS);
    if (isKnown) return;
    this.#send(source, level);
    feed.level = level;
    feed.sentAt = now;
  }

  /** Reports silence immediately. */
  reset(...sources: CaptureSource[]): void {
    for (const source of sources) {
      // Without a feed, the next block is measured and sent with no wait.
      this.#audioLevelFeeds.delete(source);
      this.#send(source, 0);
    }
  }
}
