// Paints icons without fonts or a browser, so that they come out the same on every machine. A shape tells how far a
// point of the unit square lies outside it; inside, that is negative.
import { encodePng, readPngSize } from "../runtime/shell/png.ts";

export const disc = (centerX, centerY, radius) => (x, y) => Math.hypot(x - centerX, y - centerY) - radius;

export const box = (centerX, centerY, halfWidth, halfHeight, rounding) => (x, y) => {
  const beside = Math.abs(x - centerX) - halfWidth + rounding;
  const beyond = Math.abs(y - centerY) - halfHeight + rounding;
  const outside = Math.hypot(Math.max(beside, 0), Math.max(beyond, 0));
  return outside + Math.min(Math.max(beside, beyond), 0) - rounding;
};

/** A shape that was made around the origin, moved and scaled. */
export const place = (shape, centerX, centerY, scale) => (x, y) =>
  shape((x - centerX) / scale, (y - centerY) / scale) * scale;

/** A round pen along a path of the commands M, L and C. */
export function stroke(commands, penRadius) {
  const points = [];
  for (const [, command, numbers] of commands.matchAll(/([MLC]) ([^MLC]+)/g)) {
    const given = numbers.match(/\S+ \S+/g).map((pair) => pair.split(" ").map(Number));
    if (command === "M") points.push(given[0]);
    else {
      const curve = [points.at(-1), ...given];
      for (let step = 1; step <= 64; step += 1) points.push(pointOnCurve(curve, step / 64));
    }
  }
  return (x, y) => Math.min(...points.map(([penX, penY]) => Math.hypot(x - penX, y - penY))) - penRadius;
}

function pointOnCurve(points, share) {
  if (points.length === 1) return points[0];
  const between = (point, index) => point.map((end, axis) => end * share + points[index][axis] * (1 - share));
  return pointOnCurve(points.slice(1).map(between), share);
}

/** A PNG of layers, the lowest first. Each has a shape, and erases or has a colour, which may depend on the height. */
export function paint(size, layers) {
  const pixels = new Uint8ClampedArray(size * size * 4);
  for (let index = 0; index < size * size; index += 1) {
    const [x, y] = [((index % size) + 0.5) / size, (Math.floor(index / size) + 0.5) / size];
    let sum = [0, 0, 0, 0];
    for (const { shape, color, erases } of layers) {
      const coverage = Math.min(1, Math.max(0, 0.5 - shape(x, y) * size));
      const added = erases ? [0, 0, 0, 0] : [...(typeof color === "function" ? color(y) : color), 1];
      sum = sum.map((below, channel) => below * (1 - coverage) + added[channel] * coverage);
    }
    const [red, green, blue, opacity] = sum;
    if (opacity > 0) pixels.set([red / opacity, green / opacity, blue / opacity, opacity * 255], index * 4);
  }
  return encodePng({ width: size, height: size, pixels });
}

/** Windows' container for one icon in several sizes. */
export function encodeIco(images) {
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

const ICNS_TYPES = { 32: "ic11", 64: "ic12", 128: "ic07", 256: "ic08", 512: "ic09", 1024: "ic10" };

/** That of macOS. */
export function encodeIcns(images) {
  const block = (type, body) => {
    const header = Buffer.from(`${type}\0\0\0\0`);
    header.writeUInt32BE(header.length + body.length, 4);
    return Buffer.concat([header, body]);
  };
  return block(
    "icns",
    Buffer.concat(images.map((image) => block(ICNS_TYPES[readPngSize(image).width], image))),
  );
}
