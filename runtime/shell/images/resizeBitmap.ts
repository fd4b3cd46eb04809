import type { Bitmap } from "./png.ts";

/** Returns, for each target pixel along one axis, the first source pixel it covers and the weights. */
function computeWeights(from: number, to: number): { start: number; weights: number[] }[] {
  const step = from / to;
  return Array.from({ length: to }, (_, index) => {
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
  // Plain loops: iterators and small arrays would take most of the time here.
  for (let y = 0; y < size.height; y++) {
    const row = rows[y]!;
    for (let x = 0; x < size.width; x++) {
      const column = columns[x]!;
      let [red, green, blue, alpha] = [0, 0, 0, 0];
      for (let dy = 0; dy < row.weights.length; dy++) {
        for (let dx = 0; dx < column.weights.length; dx++) {
          const at = ((row.start + dy) * width + column.start + dx) * 4;
          const opacity = pixels[at + 3]! * row.weights[dy]! * column.weights[dx]!;
          red += pixels[at]! * opacity;
          green += pixels[at + 1]! * opacity;
          blue += pixels[at + 2]! * opacity;
          alpha += opacity;
        }
      }
      if (alpha === 0) continue;
      const at = (y * size.width + x) * 4;
      resized[at] = Math.round(red / alpha);
      resized[at + 1] = Math.round(green / alpha);
      resized[at + 2] = Math.round(blue / alpha);
      resized[at + 3] = Math.round(alpha);
    }
  }
  return { ...size, pixels: resized };
}
