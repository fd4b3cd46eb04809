/*
 * Scales RGBA bitmaps by area averaging. `computeWeights` handles one axis at a time, and
 * `resizeBitmap` multiplies a row weight by a column weight to get the share of each source pixel.
 * The shares of one target pixel add up to about 1, so brightness is kept at any scale.
 */
import type { Bitmap } from "./png.ts";

/** Returns, for each target pixel along one axis, the first source pixel it covers and the weights. */
function computeWeights(from: number, to: number): { start: number; weights: number[] }[] {
  const step = from / to;
  return Array.from({ length: to }, (_, index) => {
    // The tiny minimum keeps `end - begin`, the divisor of the weights, above zero. From 3 to 2
    // pixels the step is 1.5: target 0 covers 0 to 1.5 and gets the weights 0.67 and 0.33.
    const [begin, end] = [index * step, Math.max((index + 1) * step, index * step + 1e-9)];
    const start = Math.min(Math.floor(begin), from - 1);
    const last = Math.min(Math.ceil(end), from);
    const weights = [];
    for (let i = start; i < last; i++)
      weights.push((Math.min(end, i + 1) - Math.max(begin, i)) / (end - begin));
    return { start, weights };
  });
}

/** Resizes by area averaging. Colours are weighted by alpha, so transparent pixels do not bleed. */
export function resizeBitmap(
  { width, height, pixels }: Bitmap,
  size: { width: number; height: number },
): Bitmap {
  const [columns, rows] = [computeWeights(width, size.width), computeWeights(height, size.height)];
  const resized = new Uint8Array(size.width * size.height * 4);
  for (const [y, row] of rows.entries()) {
    for (const [x, column] of columns.entries()) {
      const sum = [0, 0, 0, 0] as [number, number, number, number];
      for (const [dy, rowWeight] of row.weights.entries()) {
        for (const [dx, columnWeight] of column.weights.entries()) {
          const at = ((row.start + dy) * width + column.start + dx) * 4;
          const opacity = pixels[at + 3]! * rowWeight * columnWeight;
          for (let channel = 0; channel < 3; channel++) sum[channel]! += pixels[at + channel]! * opacity;
          sum[3] += opacity;
        }
      }
      // Dividing by the summed alpha undoes the weighting. Half opaque red and half transparent
      // gives red 255 with alpha 128; a fully transparent area has no sum to divide by and becomes
      // black.
      const colors = sum.slice(0, 3).map((value) => (sum[3] > 0 ? Math.round(value / sum[3]) : 0));
      resized.set([...colors, Math.round(sum[3])], (y * size.width + x) * 4);
    }
  }
  return { ...size, pixels: resized };
}
