import { createRequire } from "node:module";
import type { Bitmap } from "./png.ts";

/** Loads `jpeg-js` on first use, because every process that imports the stand-in loads this module. */
const loadJpegJs = (): typeof import("jpeg-js") => createRequire(import.meta.url)("jpeg-js");

export function encodeJpeg({ width, height, pixels }: Bitmap, quality: number): Buffer {
  // `jpeg-js` ignores alpha, whereas Electron blends transparent pixels onto black.
  const data = pixels.map((value, index) => Math.round((value * pixels[index | 3]!) / 255));
  // `jpeg-js` treats a quality of 0 as "not given" and would use 50.
  return loadJpegJs().encode({ width, height, data }, Math.max(quality, 1)).data;
}

export function isJpeg(data: Buffer): boolean {
  return data[0] === 0xff && data[1] === 0xd8 && data[2] === 0xff;
}

/** Throws if the data is not a valid JPEG. */
export function decodeJpeg(data: Buffer): Bitmap {
  const { width, height, data: pixels } = loadJpegJs().decode(data, { formatAsRGBA: true });
  return { width, height, pixels };
}
