/** 100 ms of 48 kHz audio. */
const PCM_BATCH_BYTES = 9600;

/** The parts of an `AudioData` that are read. */
export interface AudioChunk {
  readonly format: string | null;
  readonly numberOfChannels: number;
  readonly numberOfFrames: number;
  readonly sampleRate: number;
  allocationSize(options: { planeIndex: number }): number;
  copyTo(destination: ArrayBuffer, options: { planeIndex: number }): void;
}

type Samples = Float32Array | Int16Array | Int32Array | Uint8Array;

const SAMPLE_FORMATS: Readonly<
  Record<string, (buffer: ArrayBuffer) => { samples: Samples; zero: number; peak: number }>
> = {
  f32: (buffer) => ({ samples: new Float32Array(buffer), zero: 0, peak: 1 }),
  s16: (buffer) => ({ samples: new Int16Array(buffer), zero: 0, peak: 32_767 }),
  s32: (buffer) => ({ samples: new Int32Array(buffer), zero: 0, peak: 2_147_483_647 }),
  u8: (buffer) => ({ samples: new Uint8Array(buffer), zero: 128, peak: 128 }),
};

/** Returns the mean of the chunk's channels, from -1 to 1. */
export function downmixToMono(chunk: AudioChunk): Float32Array {
  const { format, numberOfChannels: channels, numberOfFrames: frames } = chunk;
  const mono = new Float32Array(format && channels ? frames : 0);
  if (!format || mono.length === 0) return mono;
  const isPlanar = format.endsWith("-planar");
  const view = SAMPLE_FORMATS[format.replace("-planar", "")];
  if (!view) throw new Error(`Unsupported audio sample format: ${format}`);

  // A planar chunk has one plane for each channel, any other a single plane in which they alternate.
  for (let planeIndex = 0; planeIndex < (isPlanar ? channels : 1); planeIndex += 1) {
    const buffer = new ArrayBuffer(chunk.allocationSize({ planeIndex }));
    chunk.copyTo(buffer, { planeIndex });
    const { samples, zero, peak } = view(buffer);
    const scale = 1 / (peak * channels);
    const stride = isPlanar ? 1 : channels;
    for (let frame = 0; frame < frames; frame += 1) {
      let sum = 0;
      for (let channel = 0; channel < stride; channel += 1) sum += samples[frame * stride + channel]! - zero;
      mono[frame]! += sum * scale;
    }
  }
  return mono;
}

/** Returns signed 16-bit little-endian PCM. All of Electron's platforms are little-endian. */
export function floatToPcm16(samples: Float32Array): Uint8Array {
  const pcm = new Int16Array(samples.length);
  for (let index = 0; index < samples.length; index += 1) {
    const sample = Math.max(-1, Math.min(1, samples[index]!));
    pcm[index] = sample * (sample < 0 ? 32_768 : 32_767);
  }
  return new Uint8Array(pcm.buffer);
}

/** Collects PCM until there is enough for a frame. */
export class PcmBatcher {
  #parts: Uint8Array[] = [];
  #byteLength = 0;

  /** Returns the collected audio once it is enough to send. */
  add(pcm: Uint8Array): Uint8Array | undefined {
    this.#parts.push(pcm);
    this.#byteLength += pcm.byteLength;
    return this.#byteLength >= PCM_BATCH_BYTES ? this.take() : undefined;
  }

  /** Returns what is collected so far, which may be nothing. */
  take(): Uint8Array {
    const joined = new Uint8Array(this.#byteLength);
    let offset = 0;
    for (const part of this.#parts) {
      joined.set(part, offset);
      offset += part.byteLength;
    }
    this.#parts = [];
    this.#byteLength = 0;
    return joined;
  }
}
