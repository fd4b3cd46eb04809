import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("external-meeting/audio-capture-bridge");

export const CAPTURE_SAMPLE_RATE_HZ = 48_000;

const CUTOFF_HZ = 0.45 * CAPTURE_SAMPLE_RATE_HZ;
/** The quality factors of a fourth-order Butterworth low-pass, as two second-order sections. */
const SECTION_QUALITIES = [0.5412, 1.3066];

const EMPTY = new Float32Array(0);

/**
 * Resamples one source to 48 kHz by linear interpolation. Blocks may have any length: the samples that the next
 * output needs are kept for the next call.
 */
export class Resampler48k {
  #sourceRate = CAPTURE_SAMPLE_RATE_HZ;
  #pending = EMPTY;
  /** The position of the next output in `#pending`, in input samples times 48000, which keeps it exact. */
  #cursor = 0;
  readonly #filter = new AntiAliasFilter();

  /** Returns the block itself if it needs no change. */
  process(samples: Float32Array, sourceRate: number): Float32Array {
    if (!(Number.isFinite(sourceRate) && sourceRate > 0)) {
      throw new Error(`Invalid audio sample rate: ${sourceRate}`);
    }
    if (sourceRate !== this.#sourceRate) {
      if (this.#pending.length > 0 || this.#cursor !== 0) {
        logger.warn(
          `[AudioCapture] Sample rate changed mid-stream (${this.#sourceRate} -> ${sourceRate}); resetting the resampler`,
        );
      }
      this.#reset();
      this.#sourceRate = sourceRate;
    }
    if (sourceRate === CAPTURE_SAMPLE_RATE_HZ) return samples;

    const block = sourceRate > CAPTURE_SAMPLE_RATE_HZ ? this.#filter.process(samples, sourceRate) : samples;
    const input = new Float32Array(this.#pending.length + block.length);
    input.set(this.#pending);
    input.set(block, this.#pending.length);
    const output = this.#interpolate(input, input.length - 1);

    const used = Math.min(Math.floor(this.#cursor / CAPTURE_SAMPLE_RATE_HZ), input.length);
    this.#pending = input.slice(used);
    this.#cursor -= used * CAPTURE_SAMPLE_RATE_HZ;
    return output;
  }

  /** Returns what is left of the last block, and starts afresh. */
  flush(): Float32Array {
    const output = this.#interpolate(this.#pending, this.#pending.length);
    this.#reset();
    return output;
  }

  #reset(): void {
    this.#pending = EMPTY;
    this.#cursor = 0;
  }

  /** Returns the outputs that lie before `end` in the input. The last sample is its own right neighbour. */
  #interpolate(input: Float32Array, end: number): Float32Array {
    const rate = this.#sourceRate;
    const length = Math.max(0, Math.ceil((end * CAPTURE_SAMPLE_RATE_HZ - this.#cursor) / rate));
    const output = new Float32Array(length);
    let cursor = this.#cursor;
    for (let index = 0; index < length; index += 1) {
      const position = Math.floor(cursor / CAPTURE_SAMPLE_RATE_HZ);
      const fraction = (cursor - position * CAPTURE_SAMPLE_RATE_HZ) / CAPTURE_SAMPLE_RATE_HZ;
      const left = input[position]!;
      output[index] = left + ((input[position + 1] ?? left) - left) * fraction;
      cursor += rate;
    }
    this.#cursor = cursor;
    return output;
  }
}

/** Removes what 48 kHz cannot represent, which would otherwise come back as a lower tone. */
class AntiAliasFilter {
  #rate = 0;
  #sections: LowPassSection[] = [];

  process(samples: Float32Array, rate: number): Float32Array {
    if (rate !== this.#rate) {
      this.#rate = rate;
      this.#sections = SECTION_QUALITIES.map((quality) => new LowPassSection(rate, quality));
    }
    const block = samples.slice();
    for (const section of this.#sections) section.process(block);
    return block;
  }
}

class LowPassSection {
  readonly #b0: number;
  readonly #b1: number;
  readonly #a1: number;
  readonly #a2: number;
  #x1 = 0;
  #x2 = 0;
  #y1 = 0;
  #y2 = 0;

  constructor(rate: number, quality: number) {
    const w0 = (2 * Math.PI * CUTOFF_HZ) / rate;
    const alpha = Math.sin(w0) / (2 * quality);
    const a0 = 1 + alpha;
    this.#b1 = (1 - Math.cos(w0)) / a0;
    this.#b0 = this.#b1 / 2;
    this.#a1 = (-2 * Math.cos(w0)) / a0;
    this.#a2 = (1 - alpha) / a0;
  }

  /** Filters the block in place. */
  process(block: Float32Array): void {
    // Locals, because private fields in the loop make it several times slower.
    const [b0, b1, a1, a2] = [this.#b0, this.#b1, this.#a1, this.#a2];
    let [x1, x2, y1, y2] = [this.#x1, this.#x2, this.#y1, this.#y2];
    for (let index = 0; index < block.length; index += 1) {
      const x = block[index]!;
      const y = b0 * (x + x2) + b1 * x1 - a1 * y1 - a2 * y2;
      x2 = x1;
      x1 = x;
      y2 = y1;
      y1 = y;
      block[index] = y;
    }
    [this.#x1, this.#x2, this.#y1, this.#y2] = [x1, x2, y1, y2];
  }
}
