/*
 * Encodes a bitmap as a JPEG without any library. Pixels are split into one brightness and two
 * colour channels and processed in blocks of 8 × 8: each block is transformed into frequencies,
 * divided by a quantisation table, rounded, and written as Huffman codes. `encodeJpeg` drives
 * these steps and wraps the bits in the segments that a decoder needs. The tables written to those
 * segments must be the same ones used for encoding, and the order of channels in the loop must
 * match the scan header.
 */
import type { Bitmap } from "./png.ts";

// Baseline JPEG with the tables that the standard suggests, every channel at full size.

const ZIGZAG = [
  ...[0, 1, 8, 16, 9, 2, 3, 10, 17, 24, 32, 25, 18, 11, 4, 5, 12, 19, 26, 33, 40, 48],
  ...[41, 34, 27, 20, 13, 6, 7, 14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15],
  ...[23, 30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63],
];

/**
 * Divisors for the 64 frequencies, row by row, as used unchanged at quality 50. Larger ones
 * discard more detail.
 */
const LUMINANCE = [
  ...[16, 11, 10, 16, 24, 40, 51, 61, 12, 12, 14, 19, 26, 58, 60, 55],
  ...[14, 13, 16, 24, 40, 57, 69, 56, 14, 17, 22, 29, 51, 87, 80, 62],
  ...[18, 22, 37, 56, 68, 109, 103, 77, 24, 35, 55, 64, 81, 104, 113, 92],
  ...[49, 64, 78, 87, 103, 121, 120, 101, 72, 92, 95, 98, 112, 100, 103, 99],
];
const CHROMINANCE = [
  ...[17, 18, 24, 47, 99, 99, 99, 99, 18, 21, 26, 66, 99, 99, 99, 99],
  ...[24, 26, 56, 99, 99, 99, 99, 99, 47, 66, 99, 99, 99, 99, 99, 99],
  ...Array<number>(32).fill(99),
];

interface HuffmanTable {
  /** How many codes there are of each length from 1 to 16. */
  readonly counts: readonly number[];
  /**
   * The coded bytes, shortest code first. Their number must equal the sum of `counts`. The high
   * four bits are a run of zeros, the low four the bit size of the value that follows.
   */
  readonly symbols: Buffer;
}

const BRIGHTNESS_STEPS: HuffmanTable = {
  counts: [0, 1, 5, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0],
  symbols: Buffer.from("000102030405060708090a0b", "hex"),
};

const DETAILS: HuffmanTable = {
  counts: [0, 2, 1, 3, 3, 2, 4, 3, 5, 5, 4, 4, 0, 0, 1, 125],
  symbols: Buffer.from(
    "01020300041105122131410613516107227114328191a1082342b1c11552d1f02433627282090a161718191a25262728292a3435363738" +
      "393a434445464748494a535455565758595a636465666768696a737475767778797a838485868788898a92939495969798999aa2a3a4" +
      "a5a6a7a8a9aab2b3b4b5b6b7b8b9bac2c3c4c5c6c7c8c9cad2d3d4d5d6d7d8d9dae1e2e3e4e5e6e7e8e9eaf1f2f3f4f5f6f7f8f9fa",
    "hex",
  ),
};

type Codes = ReadonlyMap<number, { readonly code: number; readonly length: number }>;

/**
 * Assigns codes in counting order, the way a decoder rebuilds them from the counts. For
 * `BRIGHTNESS_STEPS`, the one code of length 2 is 00, the five of length 3 are 010 to 110, and the
 * next is 1110.
 */
function createCodes({ counts, symbols }: HuffmanTable): Codes {
  const codes = new Map<number, { code: number; length: number }>();
  let code = 0;
  let next = 0;
  for (const [index, count] of counts.entries()) {
    for (let i = 0; i < count; i++) codes.set(symbols[next++]!, { code: code++, length: index + 1 });
    // Moving on to the next length appends a zero bit, so no code is the beginning of a longer
    // one.
    code <<= 1;
  }
  return codes;
}

const stepCodes = createCodes(BRIGHTNESS_STEPS);
const detailCodes = createCodes(DETAILS);

/** cos((2x + 1)uπ / 16), with the factors that make the transform keep lengths. */
const COSINES = Float64Array.from({ length: 64 }, (_, index) => {
  // Rows of the table are frequencies, columns are positions.
  const [u, x] = [index >> 3, index & 7];
  return Math.cos(((2 * x + 1) * u * Math.PI) / 16) * (u === 0 ? Math.SQRT1_2 / 2 : 0.5);
});

/**
 * Transforms the rows first and then the columns of that result, which takes far fewer
 * multiplications than summing all 64 pixels for each frequency. A uniform block of value v yields
 * 8v at index 0 and practically 0 elsewhere.
 */
function transform(block: Float64Array): Float64Array {
  const rows = new Float64Array(64);
  const result = new Float64Array(64);
  for (let y = 0; y < 8; y++) {
    for (let u = 0; u < 8; u++) {
      for (let x = 0; x < 8; x++) rows[y * 8 + u]! += block[y * 8 + x]! * COSINES[u * 8 + x]!;
    }
  }
  for (let v = 0; v < 8; v++) {
    for (let u = 0; u < 8; u++) {
      for (let y = 0; y < 8; y++) result[v * 8 + u]! += rows[y * 8 + u]! * COSINES[v * 8 + y]!;
    }
  }
  return result;
}

class BitWriter {
  readonly #bytes: number[] = [];
  #pending = 0;
  #count = 0;

  write(value: number, length: number): void {
    // The highest bit goes first. A length of 0 writes nothing, which `writeValue` relies on for
    // zeros.
    for (let bit = length - 1; bit >= 0; bit--) {
      this.#pending = (this.#pending << 1) | ((value >> bit) & 1);
      this.#count += 1;
      if (this.#count === 8) this.#flush();
    }
  }

  #flush(): void {
    this.#bytes.push(this.#pending);
    // A byte of ones would be read as the beginning of a marker.
    if (this.#pending === 0xff) this.#bytes.push(0);
    this.#pending = 0;
    this.#count = 0;
  }

  finish(): Buffer {
    // Fills the last byte with ones, as JPEG requires. The loop ends when `write` flushes and
    // resets the count.
    while (this.#count > 0) this.write(1, 1);
    return Buffer.from(this.#bytes);
  }
}

/** The number of bits of a value, coded together with `run`, then the bits themselves. */
function writeValue(bits: BitWriter, codes: Codes, run: number, value: number): void {
  // The number of bits in the absolute value: 5 needs 3, and 0 needs none.
  const size = 32 - Math.clz32(Math.abs(value));
  const { code, length } = codes.get((run << 4) | size)!;
  bits.write(code, length);
  // Negative values are shifted so that their first bit is 0: with size 3, 5 is written as 101 and
  // -5 as -5 + 8 - 1 = 2, or 010.
  bits.write(value < 0 ? value + 2 ** size - 1 : value, size);
}

function writeBlock(bits: BitWriter, values: readonly number[], previous: number): void {
  // The block's average is stored as its difference from the previous block of the same channel.
  writeValue(bits, stepCodes, 0, values[0]! - previous);
  // For a block of zeros this is -1, so the loop is skipped and only the end code follows.
  const last = values.findLastIndex((value) => value !== 0);
  let run = 0;
  for (let i = 1; i <= last; i++) {
    if (values[i] === 0) {
      run += 1;
      continue;
    }
    // A code can hold a run of at most 15. The pair 15 and 0 stands for sixteen zeros, so a run of
    // 20 becomes one such pair and a remaining run of 4.
    for (; run > 15; run -= 16) writeValue(bits, detailCodes, 15, 0);
    writeValue(bits, detailCodes, run, values[i]!);
    run = 0;
  }
  // Ends the block early. If the last of the 64 values is not zero, the block is already complete
  // and an end code would be misread as part of the next one.
  if (last < 63) writeValue(bits, detailCodes, 0, 0);
}

/** Brightness and the two colour differences, around zero. What is transparent lies on black, as on Electron. */
function splitColors({ width, height, pixels }: Bitmap): Float64Array[] {
  const channels = [0, 1, 2].map(() => new Float64Array(width * height));
  for (let i = 0; i < width * height; i++) {
    const opacity = pixels[i * 4 + 3]! / 255;
    const [r, g, b] = [0, 1, 2].map((c) => pixels[i * 4 + c]! * opacity) as [number, number, number];
    // Only brightness is shifted by 128. The colour differences already centre on zero and are 0
    // for grey.
    channels[0]![i] = 0.299 * r + 0.587 * g + 0.114 * b - 128;
    channels[1]![i] = -0.168736 * r - 0.331264 * g + 0.5 * b;
    channels[2]![i] = 0.5 * r - 0.418688 * g - 0.081312 * b;
  }
  return channels;
}

function scaleTable(table: readonly number[], quality: number): number[] {
  // Quality 50 gives 100 percent, 80 gives 40 and 10 gives 500. The lower limit of 1 avoids
  // dividing by zero.
  const scale = quality < 50 ? 5000 / Math.max(quality, 1) : 200 - quality * 2;
  // At 40 percent, 16 becomes floor(690 / 100) = 6. The limits keep each divisor above zero and
  // within one byte.
  return table.map((value) => Math.min(Math.max(Math.floor((value * scale + 50) / 100), 1), 255));
}

function createSegment(marker: number, body: readonly number[] | Buffer): Buffer {
  // The length counts its own two bytes but not the marker.
  const length = body.length + 2;
  return Buffer.concat([Buffer.from([0xff, marker, length >> 8, length & 255]), Buffer.from(body)]);
}

export function encodeJpeg(bitmap: Bitmap, quality: number): Buffer {
  const { width, height } = bitmap;
  const tables = [LUMINANCE, CHROMINANCE].map((table) =>
    scaleTable(table, Math.min(Math.max(quality, 0), 100)),
  );
  const channels = splitColors(bitmap);
  // The last average written for each channel. A decoder starts from 0 as well.
  const previous = [0, 0, 0];
  const bits = new BitWriter();
  const block = new Float64Array(64);

  for (let top = 0; top < height; top += 8) {
    for (let left = 0; left < width; left += 8) {
      for (const [index, channel] of channels.entries()) {
        // The last row and column are repeated to fill the block.
        for (let i = 0; i < 64; i++) {
          // In an image 3 pixels wide, block columns 3 to 7 all read column 2.
          const [x, y] = [Math.min(left + (i & 7), width - 1), Math.min(top + (i >> 3), height - 1)];
          block[i] = channel[y * width + x]!;
        }
        const table = tables[index === 0 ? 0 : 1]!;
        const frequencies = transform(block);
        // Zigzag order runs from low to high frequencies, which gathers the zeros at the end,
        // where one code replaces them all.
        const values = ZIGZAG.map((at) => Math.round(frequencies[at]! / table[at]!));
        writeBlock(bits, values, previous[index]!);
        previous[index] = values[0]!;
      }
    }
  }

  // The quantisation tables, frame header and Huffman tables come before the scan header, because
  // a decoder needs them to read the bits after it. The frame header stores height before width,
  // in two bytes each.
  return Buffer.concat([
    Buffer.from([0xff, 0xd8]),
    createSegment(0xe0, [...Buffer.from("JFIF\0"), 1, 1, 0, 0, 1, 0, 1, 0, 0]),
    ...tables.map((table, id) => createSegment(0xdb, [id, ...ZIGZAG.map((at) => table[at]!)])),
    createSegment(0xc0, [
      8,
      height >> 8,
      height & 255,
      width >> 8,
      width & 255,
      3,
      1,
      17,
      0,
      2,
      17,
      1,
      3,
      17,
      1,
    ]),
    createSegment(0xc4, [0, ...BRIGHTNESS_STEPS.counts, ...BRIGHTNESS_STEPS.symbols]),
    createSegment(0xc4, [16, ...DETAILS.counts, ...DETAILS.symbols]),
    createSegment(0xda, [3, 1, 0, 2, 0, 3, 0, 0, 63, 0]),
    bits.finish(),
    Buffer.from([0xff, 0xd9]),
  ]);
}

/**
 * Checks the start marker and the first byte of the marker after it. Shorter data compares
 * `undefined` and gives false.
 */
export function isJpeg(data: Buffer): boolean {
  return data[0] === 0xff && data[1] === 0xd8 && data[2] === 0xff;
}
