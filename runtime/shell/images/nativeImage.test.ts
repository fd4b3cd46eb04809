/*
 * Builds tiny images from rows of RGBA pixels, passes them through `nativeImage` and checks the
 * decoded pixels, sizes or encoded bytes. Broken input has to produce an empty image instead of an
 * exception.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { crc32 } from "node:zlib";
import { nativeImage } from "electron";
import { decodePng, encodePng } from "./png.ts";

const RED = [255, 0, 0, 255];
const GREEN = [0, 255, 0, 255];
const TRANSPARENT = [9, 9, 9, 0];

function create(rows: number[][][]) {
  // Two levels are flattened, rows and then pixels, which leaves one run of RGBA bytes.
  const pixels = Uint8Array.from(rows.flat(2));
  return nativeImage.createFromBuffer(encodePng({ width: rows[0]!.length, height: rows.length, pixels }));
}

const readPixels = (image: Electron.NativeImage) => [...decodePng(image.toPNG()).pixels];

test("decodes a palette PNG", () => {
  const icon = nativeImage.createFromDataURL(
    "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAABAAAAAQAgMAAABinRfyAAAACVBMVEXAAAAAgAD///+K/HwIAAAAJUlEQVQI12NYBQQM2IgGBQ4mCIEQW7oyK4phampkGIQAc1G1AQCRxCNbyW92oQAAAABJRU5ErkJggg==",
  );
  assert.deepEqual(icon.getSize(), { width: 16, height: 16 });
  const pixels = readPixels(icon);
  const colors = new Set(Array.from({ length: 256 }, (_, i) => pixels.slice(i * 4, i * 4 + 4).join()));
  assert.deepEqual(colors, new Set(["192,0,0,255", "0,128,0,255", "255,255,255,255"]));
});

/** Shortens the compressed pixel data, but keeps every chunk's length and CRC valid. */
function truncatePixelData(png: Buffer): Buffer {
  // A chunk begins with its four-byte length, just before the type name.
  const start = png.indexOf("IDAT") - 4;
  // Sixteen bytes hold the length, the type, four bytes of data and room for the new CRC.
  const chunk = Buffer.from(png.subarray(start, start + 16));
  chunk.writeUInt32BE(4);
  // A PNG chunk's CRC covers type and data but not the length, hence bytes 4 to 11.
  chunk.writeUInt32BE(crc32(chunk.subarray(4, 12)), 12);
  return Buffer.concat([png.subarray(0, start), chunk, png.subarray(png.indexOf("IEND") - 4)]);
}

test("ignores bytes after the end of a PNG, even another PNG", () => {
  const both = Buffer.concat([create([[RED]]).toPNG(), create([[GREEN]]).toPNG()]);
  assert.deepEqual([...decodePng(both).pixels], RED);
});

test("returns an empty image for invalid data or a missing file", () => {
  const png = encodePng({ width: 1, height: 1, pixels: Uint8Array.from(RED) });
  // In order: no data, no PNG signature, a file cut off before its IEND chunk, and intact chunks
  // around an incomplete compressed stream.
  for (const bytes of [
    Buffer.alloc(0),
    Buffer.from("no picture"),
    png.subarray(0, 45),
    truncatePixelData(png),
  ]) {
    assert.equal(nativeImage.createFromBuffer(bytes).isEmpty(), true);
  }
  assert.equal(nativeImage.createFromPath("/nowhere.png").isEmpty(), true);
  assert.deepEqual(nativeImage.createEmpty().getSize(), { width: 0, height: 0 });
});

test("resize keeps the aspect ratio, and transparent pixels do not tint their neighbours", () => {
  const image = create([
    [RED, TRANSPARENT, GREEN, GREEN],
    [RED, TRANSPARENT, GREEN, GREEN],
  ]);
  assert.deepEqual(image.resize({ width: 8 }).getSize(), { width: 8, height: 4 });
  // The 4 × 2 image shrinks to 2 × 1, so each new pixel averages a 2 × 2 square. The left square
  // is half red and half transparent: its alpha is 127.5, rounded to 128, and its red stays 255.
  const small = image.resize({ height: 1 });
  assert.deepEqual(readPixels(small), [255, 0, 0, 128, 0, 255, 0, 255]);
});

test("toJPEG writes an image that can be read again", () => {
  const jpeg = create([[RED, GREEN, RED]]).toJPEG(80);
  // After the two-byte frame marker come a two-byte length and one byte of precision, so the
  // height is at offset 5 and the width at 7.
  const frame = jpeg.indexOf(Buffer.from([0xff, 0xc0]));
  assert.deepEqual([jpeg.readUInt16BE(frame + 5), jpeg.readUInt16BE(frame + 7)], [1, 3]);
  assert.equal(jpeg.subarray(-2).toString("hex"), "ffd9");
  assert.deepEqual(nativeImage.createFromBuffer(jpeg).getSize(), { width: 3, height: 1 });
});
