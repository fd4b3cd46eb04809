import { writeFileSync } from "node:fs";

const SAMPLE_RATE = 48_000;

/** Writes a mono 16-bit WAV file with one second of a sine tone, which can be played in a loop. */
export function writeToneFile(file: string, frequency: number): void {
  const samples = Buffer.alloc(2 * SAMPLE_RATE);
  for (let index = 0; index < SAMPLE_RATE; index += 1) {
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
  writeFileSync(file, Buffer.concat([header, samples]));
}

/** Returns the frequency of a tone in 48 kHz 16-bit PCM, from its zero crossings. 0 for silence. */
export function measurePitch(pcm: Buffer): number {
  const crossings: number[] = [];
  let previous = 0;
  for (let index = 0; index < pcm.length / 2; index += 1) {
    const sample = pcm.readInt16LE(2 * index);
    if (previous < 0 && sample >= 0) crossings.push(index);
    if (sample !== 0) previous = sample;
  }
  if (crossings.length < 2) return 0;
  return ((crossings.length - 1) * SAMPLE_RATE) / (crossings.at(-1)! - crossings[0]!);
}
