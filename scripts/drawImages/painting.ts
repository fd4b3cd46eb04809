// Paints icons without fonts or a browser, so that the result is the same on every machine.
import { encodePng, readPngSize } from "../../runtime/shell/images/png.ts";

/** Returns the signed distance from a point of the unit square to the shape's edge, negative inside. */
export type Shape = (x: number, y: number) => number;
export type Color = readonly [red: number, green: number, blue: number];
/** A flat colour, or a vertical gradient as a function of y. */
export type Fill = Color | ((y: number) => Color);

export interface Layer {
  readonly shape: Shape;
  /** Without a colour, the layer erases what is below it. */
  readonly color?: Fill;
}

type Point = readonly [x: number, y: number];

export const disc =
  (centerX: number, centerY: number, radius: number): Shape =>
  (x, y) =>
    Math.hypot(x - centerX, y - centerY) - radius;

export const box =
  (centerX: number, centerY: number, halfWidth: number, halfHeight: number, rounding: number): Shape =>
  (x, y) => {
    const dx = Math.abs(x - centerX) - halfWidth + rounding;
    const dy = Math.abs(y - centerY) - halfHeight + rounding;
    const outside = Math.hypot(Math.max(dx, 0), Math.max(dy, 0));
    return outside + Math.min(Math.max(dx, dy), 0) - rounding;
  };

/** Moves and scales a shape that is centred on the origin. */
export const place =
  (shape: Shape, centerX: number, centerY: number, scale: number): Shape =>
  (x, y) =>
    shape((x - centerX) / scale, (y - centerY) / scale) * scale;

/** Strokes an SVG path with a round pen. Supports the commands M, L and C. */
export function stroke(commands: string, penRadius: number): Shape {
  const points: Point[] = [];
  for (const [, command, numbers = ""] of commands.matchAll(/([MLC]) ([^MLC]+)/g)) {
    const given = [...numbers.matchAll(/(\S+) (\S+)/g)].map(([, x, y]): Point => [Number(x), Number(y)]);
    if (command === "M") points.push(given[0]!);
    else {
      const curve = [points.at(-1)!, ...given];
      for (let step = 1; step <= 64; step += 1) points.push(pointOnCurve(curve, step / 64));
    }
  }
  return (x, y) => Math.min(...points.map(([penX, penY]) => Math.hypot(x - penX, y - penY))) - penRadius;
}

/** Evaluates a Bézier curve at `t` with De Casteljau's algorithm. */
function pointOnCurve(points: readonly Point[], t: number): Point {
  if (points.length === 1) return points[0]!;
  const interpolate = ([x, y]: Point, index: number): Point => {
    const [previousX, previousY] = points[index]!;
    return [x * t + previousX * (1 - t), y * t + previousY * (1 - t)];
  };
  return pointOnCurve(points.slice(1).map(interpolate), t);
}

/** Paints the layers, bottom first, and returns a square PNG. */
export function paint(size: number, layers: readonly Layer[]): Buffer {
  const pixels = new Uint8ClampedArray(size * size * 4);
  for (let index = 0; index < size * size; index += 1) {
    const [x, y] = [((index % size) + 0.5) / size, (Math.floor(index / size) + 0.5) / size];
    let sum = [0, 0, 0, 0];
    for (const { shape, color } of layers) {
      const coverage = Math.min(1, Math.max(0, 0.5 - shape(x, y) * size));
      const added = !color ? [0, 0, 0, 0] : [...(typeof color === "function" ? color(y) : color), 1];
      sum = sum.map((below, channel) => below * (1 - coverage) + added[channel]! * coverage);
    }
    const [red = 0, green = 0, blue = 0, opacity = 0] = sum;
    if (opacity > 0) pixels.set([red / opacity, green / opacity, blue / opacity, opacity * 255], index * 4);
  }
  return encodePng({ width: size, height: size, pixels: new Uint8Array(pixels.buffer) });
}

/** Packs PNGs of several sizes into a Windows .ico file. */
export function encodeIco(images: readonly Buffer[]): Buffer {
  const directory = Buffer.alloc(6 + 16 * images.length);
  directory.writeUInt16LE(1, 2);
  directory.writeUInt16LE(images.length, 4);
  let offset = directory.length;
  for (const [index, image] of images.entries()) {
    const entry = directory.subarray(6 + 16 * index);
    const side = readPngSize(image).width % 256;
    entry.set([side, side, 0, 0, 1, 0, 32, 0]);
    entry.writeUInt32LE(image.length, 8);
    entry.writeUInt32LE(offset, 12);
    offset += image.length;
  }
  return Buffer.concat([directory, ...images]);
}

const ICNS_TYPES: Record<number, string> = {
  32: "ic11",
  64: "ic12",
  128: "ic07",
  256: "ic08",
  512: "ic09",
  1024: "ic10",
};

/** Packs PNGs of several sizes into a macOS .icns file. */
export function encodeIcns(images: readonly Buffer[]): Buffer {
  const block = (type: string, body: Buffer) => {
    const header = Buffer.from(`${type}\0\0\0\0`);
    header.writeUInt32BE(header.length + body.length, 4);
    return Buffer.concat([header, body]);
  };
  return block(
    "icns",
    Buffer.concat(images.map((image) => block(ICNS_TYPES[readPngSize(image).width]!, image))),
  );
}
