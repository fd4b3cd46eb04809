import { PNG } from "pngjs";

const SIZE = 96;
const BACKGROUND = [0x8f, 0x6a, 0xd8];
const FIGURE = [0xff, 0xf3, 0xe4];

/** True inside a head and shoulders, in a unit square. */
function isFigure(x: number, y: number): boolean {
  return Math.hypot(x - 0.5, y - 0.38) < 0.17 || Math.hypot((x - 0.5) / 1.15, y - 0.98) < 0.34;
}

/** Draws a picture of nobody in particular, for the notifications' icons. */
export function drawPortrait(): Buffer {
  const image = new PNG({ width: SIZE, height: SIZE });
  for (let index = 0; index < SIZE * SIZE; index += 1) {
    const color = isFigure((index % SIZE) / SIZE, Math.floor(index / SIZE) / SIZE) ? FIGURE : BACKGROUND;
    image.data.set([...color, 255], index * 4);
  }
  return PNG.sync.write(image);
}
