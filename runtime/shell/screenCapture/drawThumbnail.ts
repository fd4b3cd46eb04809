/*
 * Paints the layers of a captured source into one small opaque bitmap and wraps it as a native
 * image. `drawThumbnail` fixes the scale and passes it to `drawLayer` for each layer, bottom
 * first. That one paints the layer's colour and then its picture, both through `drawOver`, which
 * blends into the shared target. The order of the calls is therefore the stacking order.
 */
import type { NativeImage, Size } from "electron";
import type { SourceLayer, SourcePicture } from "../../engine/inPage/worldSettings.ts";
import { nativeImage } from "../images/nativeImage.ts";
import { type Bitmap, decodePng, encodePng } from "../images/png.ts";
import { resizeBitmap } from "../images/resizeBitmap.ts";

type Color = readonly [red: number, green: number, blue: number, alpha: number];

const TRANSPARENT: Color = [0, 0, 0, 0];

/** Reads "#RRGGBB", "#RRGGBBAA" and "rgb(R G B)". */
function parseColor(color: string | undefined): Color {
  // Without alpha digits "ff" is added, so "#102030" gives 16, 32, 48 and 255.
  const hex = /^#([\da-f]{6})([\da-f]{2})?$/i.exec(color ?? "");
  if (hex) return [...Buffer.from(hex[1]! + (hex[2] ?? "ff"), "hex")] as unknown as Color;
  const parts = /^rgb\((\d+) (\d+) (\d+)\)$/
    .exec(color ?? "")
    ?.slice(1)
    .map(Number);
  // A missing or unknown colour has alpha 0, so painting it leaves the target as it was.
  return parts ? ([...parts, 255] as unknown as Color) : TRANSPARENT;
}

interface Area {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

/** Draws `pixels`, which are as large as the area or a single one that fills it, over a part of the target. */
function drawOver(
  target: Bitmap,
  { left, top, width, height }: Area,
  pixels: ArrayLike<number>,
  isVisible: (x: number, y: number) => boolean,
): void {
  // With a step of 0 every target pixel reads the same four values, so a plain colour needs no
  // full-size buffer.
  const step = pixels.length === 4 ? 0 : 4;
  const right = Math.min(left + width, target.width);
  const bottom = Math.min(top + height, target.height);
  // Starts at the target's edge if the area begins outside it. With `left` at -3, x 0 reads the
  // source's column 3, so the picture is cut, not shifted.
  for (let y = Math.max(top, 0); y < bottom; y += 1) {
    for (let x = Math.max(left, 0); x < right; x += 1) {
      if (!isVisible(x, y)) continue;
      const from = ((y - top) * width + x - left) * step;
      const to = (y * target.width + x) * 4;
      const opacity = pixels[from + 3]! / 255;
      for (let channel = 0; channel < 3; channel += 1) {
        // The target's own alpha is not written and stays at the 255 it was filled with.
        const below = target.pixels[to + channel]! * (1 - opacity);
        target.pixels[to + channel] = pixels[from + channel]! * opacity + below;
      }
    }
  }
}

function isInside(parts: SourceLayer["clip"] = [], x: number, y: number): boolean {
  // No parts means no clipping, not that everything is hidden.
  if (parts.length === 0) return true;
  return parts.some(
    (part) => x >= part.x && y >= part.y && x < part.x + part.width && y < part.y + part.height,
  );
}

/** Scales a source's picture down to fit `limit`. */
export function drawThumbnail(picture: SourcePicture, limit: Size): NativeImage {
  // The smaller ratio keeps the proportions: 1920 by 1080 within 150 by 150 gives 0.078, thus 150
  // by 84.
  const scale = Math.min(limit.width / picture.width, limit.height / picture.height);
  const [width, height] = [Math.round(picture.width * scale), Math.round(picture.height * scale)];
  // A very flat or narrow picture can round to nothing: 2000 by 5 would become 150 by 0.
  if (width === 0 || height === 0) return nativeImage.createEmpty();
  const target: Bitmap = { width, height, pixels: new Uint8Array(width * height * 4).fill(255) };
  for (const layer of picture.layers) drawLayer(target, layer, scale);
  return nativeImage.createFromBuffer(encodePng(target));
}

function drawLayer(target: Bitmap, layer: SourceLayer, scale: number): void {
  const [left, top] = [Math.round(layer.x * scale), Math.round(layer.y * scale)];
  // Rounds the far edge, not the width, so that neighbours meet without a gap or overlap. At scale
  // 0.5, x 1 to 4 becomes 1 to 2, and a layer starting at 4 starts at 2.
  const width = Math.round((layer.x + layer.width) * scale) - left;
  const height = Math.round((layer.y + layer.height) * scale) - top;
  if (width <= 0 || height <= 0) return;
  const area = { left, top, width, height };
  // Clips are in the picture's units, so the target's pixels are scaled back before the
  // comparison.
  const isVisible = (x: number, y: number) => isInside(layer.clip, x / scale, y / scale);
  // The colour goes first and shows wherever the picture is transparent or absent.
  drawOver(target, area, parseColor(layer.color), isVisible);
  if (!layer.picture) return;
  const { pixels } = resizeBitmap(decodePng(Buffer.from(layer.picture, "base64")), area);
  drawOver(target, area, pixels, isVisible);
}
