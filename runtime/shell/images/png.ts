import { createRequire } from "node:module";
import { constants, inflateSync } from "node:zlib";

export interface Bitmap {
  readonly width: number;
  readonly height: number;
  /** RGBA bytes, row by row. Alpha is not premultiplied. */
  readonly pixels: Uint8Array;
}

const SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
const CRC_BYTES = 4;

/** Loads `pngjs` on first use, because every process that imports the stand-in loads this module. */
const loadPngjs = (): typeof import("pngjs") => createRequire(import.meta.url)("pngjs");

export function isPng(data: Buffer): boolean {
  return data.subarray(0, SIGNATURE.length).equals(SIGNATURE);
}

/** Reads the size from the header without decoding the image. */
export function readPngSize(data: Buffer): { width: number; height: number } {
  return { width: data.readUInt32BE(16), height: data.readUInt32BE(20) };
}

/** Throws if the data is not a valid PNG. */
export function decodePng(data: Buffer): Bitmap {
  // Find the end of the IEND chunk: `pngjs` rejects bytes after it, which Chromium ignores.
  const compressed: Buffer[] = [];
  let end = SIGNATURE.length;
  for (let type = ""; type !== "IEND"; ) {
    const length = data.readUInt32BE(end);
    type = data.toString("latin1", end + 4, end + 8);
    if (type === "IDAT") compressed.push(data.subarray(end + 8, end + 8 + length));
    end += 8 + length + CRC_BYTES;
  }
  // Throws on a truncated stream, for which `pngjs` would return uninitialised memory.
  inflateSync(Buffer.concat(compressed));
  const { width, height, data: pixels } = loadPngjs().PNG.sync.read(data.subarray(0, end));
  return { width, height, pixels };
}

export function encodePng({ width, height, pixels }: Bitmap): Buffer {
  const { PNG } = loadPngjs();
  const image = Object.assign(new PNG(), { width, height, data: Buffer.from(pixels) });
  // By default `pngjs` tries all five filters on every row, which takes about twice as long.
  return PNG.sync.write(image, {
    filterType: 0,
    deflateLevel: constants.Z_DEFAULT_COMPRESSION,
    deflateStrategy: constants.Z_DEFAULT_STRATEGY,
  });
}
