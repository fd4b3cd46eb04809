/*
 * Converts between PNG data and bitmaps of four bytes per pixel. Decoding splits the data into
 * chunks, inflates the joined image data, undoes the row filters in place and expands each pixel
 * to red, green, blue and alpha. Encoding writes a single colour type and leaves the rows
 * unfiltered. The size and interlace readers use fixed offsets, so data has to pass `isPng` first,
 * and `decodePng` expects data that is not interlaced.
 */
import { crc32, deflateSync, inflateSync } from "node:zlib";

export interface Bitmap {
  readonly width: number;
  readonly height: number;
  /** Red, green, blue and alpha of each pixel, row by row. */
  readonly pixels: Uint8Array;
}

const SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
/**
 * Samples per pixel for each PNG colour type; type 3 has one, an index into the palette.
 */
const CHANNELS: Readonly<Record<number, number>> = { 0: 1, 2: 3, 3: 1, 4: 2, 6: 4 };

export function isPng(data: Buffer): boolean {
  // The signature takes 8 bytes and the header chunk 25, so with more than 33 the fixed offsets
  // below can be read.
  return data.subarray(0, SIGNATURE.length).equals(SIGNATURE) && data.length > 33;
}

export function readPngSize(data: Buffer): { width: number; height: number } {
  return { width: data.readUInt32BE(16), height: data.readUInt32BE(20) };
}

/** Real, and not read here. */
export function isInterlaced(data: Buffer): boolean {
  return data[28] === 1;
}

function* readChunks(data: Buffer): Generator<{ type: string; body: Buffer }> {
  let position = SIGNATURE.length;
  while (position + 12 <= data.length) {
    const length = data.readUInt32BE(position);
    const type = data.toString("latin1", position + 4, position + 8);
    yield { type, body: data.subarray(position + 8, position + 8 + length) };
    // Length, type and checksum take 12 bytes besides the body.
    position += 12 + length;
  }
}

function predict(filter: number, left: number, up: number, corner: number): number {
  if (filter === 1) return left;
  if (filter === 2) return up;
  if (filter === 3) return (left + up) >> 1;
  if (filter !== 4) return 0;
  // Distances of left + up - corner from each neighbour. With left 10, up 20 and corner 15 they
  // are 5, 5 and 0, so the corner wins; ties go to left, then up.
  const [toLeft, toUp, toCorner] = [up - corner, left - corner, left + up - 2 * corner].map(Math.abs) as [
    number,
    number,
    number,
  ];
  if (toLeft <= toUp && toLeft <= toCorner) return left;
  return toUp <= toCorner ? up : corner;
}

/** Takes the filters of the rows back, in place; each row keeps its leading filter byte. */
function unfilter(rows: Buffer, rowLength: number, pixelLength: number): void {
  for (let start = 0; start < rows.length; start += rowLength + 1) {
    const filter = rows[start]!;
    // Runs from left to right because each byte is predicted from neighbours that are already
    // restored.
    for (let i = 1; i <= rowLength; i++) {
      const at = start + i;
      const left = i > pixelLength ? rows[at - pixelLength]! : 0;
      const up = start > 0 ? rows[at - rowLength - 1]! : 0;
      const corner = start > 0 && i > pixelLength ? rows[at - rowLength - 1 - pixelLength]! : 0;
      // The buffer keeps the low eight bits, as the filter needs: 250 + 10 gives 4.
      rows[at] = rows[at]! + predict(filter, left, up, corner);
    }
  }
}

export function decodePng(data: Buffer): Bitmap {
  const { width, height } = readPngSize(data);
  const [depth, colorType] = data.subarray(24, 26) as unknown as [number, number];
  const channels = CHANNELS[colorType];
  if (channels === undefined) throw new Error("Damaged PNG image");

  const chunks = [...readChunks(data)];
  const find = (type: string) => chunks.find((chunk) => chunk.type === type)?.body;
  const [palette, transparency] = [find("PLTE"), find("tRNS")];
  // The image data is one compressed stream that may be split over several chunks, so it is joined
  // before inflating.
  const rows = inflateSync(
    Buffer.concat(chunks.filter(({ type }) => type === "IDAT").map(({ body }) => body)),
  );
  const rowLength = Math.ceil((width * channels * depth) / 8);
  // Pixels smaller than a byte are filtered against the previous whole byte, hence at least 1.
  unfilter(rows, rowLength, Math.max(1, (channels * depth) / 8));

  /** One sample, stretched to a byte unless it is an index. */
  const sample = (row: number, index: number): number => {
    const start = row * (rowLength + 1) + 1;
    if (depth >= 8) return rows[start + (index * depth) / 8]!;
    const bit = index * depth;
    // At depth 2, sample 5 starts at bit 10: byte 1, shifted right by 4 and masked with 3. A grey
    // value of 2 then stretches to 170.
    const value = (rows[start + (bit >> 3)]! >> (8 - depth - (bit & 7))) & (2 ** depth - 1);
    return colorType === 3 ? value : Math.round((value * 255) / (2 ** depth - 1));
  };

  const pixels = new Uint8Array(width * height * 4);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const first = sample(y, x * channels);
      const at = (y * width + x) * 4;
      if (colorType === 3) {
        pixels.set(palette!.subarray(first * 3, first * 3 + 3), at);
        // The transparency chunk may be shorter than the palette; entries past its end are opaque.
        pixels[at + 3] = transparency?.[first] ?? 255;
      } else if (channels < 3) {
        pixels.fill(first, at, at + 3);
        pixels[at + 3] = channels === 2 ? sample(y, x * 2 + 1) : 255;
      } else {
        pixels.set([first, sample(y, x * channels + 1), sample(y, x * channels + 2)], at);
        pixels[at + 3] = channels === 4 ? sample(y, x * 4 + 3) : 255;
      }
    }
  }
  return { width, height, pixels };
}

function createChunk(type: string, body: Buffer): Buffer {
  const chunk = Buffer.alloc(body.length + 12);
  chunk.writeUInt32BE(body.length);
  chunk.write(type, 4, "latin1");
  body.copy(chunk, 8);
  // The checksum covers the type and the body, but not the length.
  chunk.writeUInt32BE(crc32(chunk.subarray(4, body.length + 8)), body.length + 8);
  return chunk;
}

export function encodePng({ width, height, pixels }: Bitmap): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width);
  header.writeUInt32BE(height, 4);
  header.set([8, 6], 8);
  // Zero-filled, so the byte in front of each row says that it is unfiltered.
  const rows = Buffer.alloc((width * 4 + 1) * height);
  for (let y = 0; y < height; y++) {
    rows.set(pixels.subarray(y * width * 4, (y + 1) * width * 4), y * (width * 4 + 1) + 1);
  }
  return Buffer.concat([
    SIGNATURE,
    createChunk("IHDR", header),
    createChunk("IDAT", deflateSync(rows)),
    createChunk("IEND", Buffer.alloc(0)),
  ]);
}
