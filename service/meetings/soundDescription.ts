/** Clients send one channel of signed 16-bit samples. */
const SAMPLES_PER_SECOND = 48_000;

/** Short, because a microphone's gain changes while it adjusts to the sound. */
const PART_SAMPLES = SAMPLES_PER_SECOND / 20;
const SILENCE_DECIBELS = -60;

const getPeak = (samples: Int16Array) =>
  samples.reduce((highest, sample) => Math.max(highest, Math.abs(sample)), 0);

/** Counts the waves in the samples. Ripples below half of the peak around them are not counted. */
function countWaves(samples: Int16Array): number {
  let count = 0;
  let isHigh = false;
  for (let start = 0; start < samples.length; start += PART_SAMPLES) {
    const part = samples.subarray(start, start + PART_SAMPLES);
    const threshold = getPeak(part) / 2;
    for (const sample of part) {
      if (!isHigh && sample > threshold) {
        isHigh = true;
        count += 1;
      } else if (isHigh && sample < -threshold) isHigh = false;
    }
  }
  return count;
}

/** Describes a sound by pitch, level and length. Returns undefined for silence. */
function describeSound(samples: Int16Array): string | undefined {
  const energy = samples.reduce((sum, sample) => sum + sample * sample, 0);
  const decibels = 20 * Math.log10(Math.sqrt(energy / samples.length) / 32768);
  if (!(decibels > SILENCE_DECIBELS)) return undefined;
  const seconds = samples.length / SAMPLES_PER_SECOND;
  const pitch = Math.round(countWaves(samples) / seconds);
  return `${pitch} Hz at ${Math.round(decibels)} dB for ${seconds.toFixed(1)} s`;
}

const LINE_BYTES = 4 * SAMPLES_PER_SECOND * 2;

/** Cuts a stream into lines of four seconds, and calls `addLine` with the description of each audible one. */
export function createDescriber(addLine: (text: string) => void) {
  let parts: Buffer[] = [];
  let size = 0;

  function flush(): void {
    // The copy is aligned for 16-bit access, which a part of a WebSocket message need not be.
    const { buffer } = new Uint8Array(Buffer.concat(parts));
    const text = describeSound(new Int16Array(buffer));
    parts = [];
    size = 0;
    if (text) addLine(text);
  }

  return {
    add(payload: Buffer): void {
      parts.push(payload);
      size += payload.length;
      if (size >= LINE_BYTES) flush();
    },
    flush,
  };
}
