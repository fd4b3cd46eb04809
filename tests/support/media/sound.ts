import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

const SAMPLE_RATE = 48_000;
const INTERRUPTION = 0.1 * SAMPLE_RATE;

/**
 * Creates a WAV file with one second of a sine tone, which can be played in a loop, and returns its path. With
 * `isInterrupted`, every other tenth of a second is silent.
 */
export function createToneFile(frequency: number, { isInterrupted = false } = {}): string {
  const samples = Buffer.alloc(2 * SAMPLE_RATE);
  for (let index = 0; index < SAMPLE_RATE; index += 1) {
    if (isInterrupted && index % (2 * INTERRUPTION) >= INTERRUPTION) continue;
    samples.writeInt16LE(
      Math.round(16_000 * Math.sin((2 * Math.PI * frequency * index) / SAMPLE_RATE)),
      2 * index,
    );
  }
  const header = Buffer.alloc(44);
  header.write("RIFF", 0);
  header.writeUInt32LE(36 + samples.length, 4);
  header.write("WAVEfmt ", 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(SAMPLE_RATE, 24);
  header.writeUInt32LE(2 * SAMPLE_RATE, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.write("data", 36);
  header.writeUInt32LE(samples.length, 40);
  const folder = mkdtempSync(join(tmpdir(), "zorbel-sound-"));
  process.once("exit", () => rmSync(folder, { recursive: true, force: true }));
  const file = join(folder, "tone.wav");
  writeFileSync(file, Buffer.concat([header, samples]));
  return file;
}

/** Returns the loudest frequency up to 2 kHz at the end of 48 kHz 16-bit PCM, to within 5 Hz. */
export function measurePitch(pcm: Buffer): number {
  // A longer piece would hide a tone that falls between two of the measured frequencies.
  const piece = pcm.subarray(-2 * 0.2 * SAMPLE_RATE);
  const samples = Array.from({ length: piece.length / 2 }, (_, index) => piece.readInt16LE(2 * index));
  let loudest = { frequency: 0, power: 0 };
  for (let frequency = 100; frequency <= 2000; frequency += 5) {
    const power = measurePower(samples, frequency);
    if (power > loudest.power) loudest = { frequency, power };
  }
  return loudest.frequency;
}

/** Goertzel's algorithm. */
function measurePower(samples: readonly number[], frequency: number): number {
  const factor = 2 * Math.cos((2 * Math.PI * frequency) / SAMPLE_RATE);
  let [previous, earlier] = [0, 0];
  for (const sample of samples) [previous, earlier] = [sample + factor * previous - earlier, previous];
  return previous ** 2 + earlier ** 2 - factor * previous * earlier;
}
