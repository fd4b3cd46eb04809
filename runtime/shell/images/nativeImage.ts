/*
 * Implements Electron's `nativeImage` on top of PNG bytes. Whatever the source, an image is stored
 * as one PNG plus a scale factor, and an empty image has no PNG. Size queries read only the PNG
 * header, while `resize`, `crop` and `toJPEG` decode the pixels each time. Loading goes through
 * `createFromBuffer`, which checks the data up front and answers failures with an empty image.
 */
import { readFileSync } from "node:fs";
import type { NativeImage as ElectronNativeImage, Rectangle, ResizeOptions, Size } from "electron";
import { unbuilt } from "../unbuilt.ts";
import { decodeJpeg, encodeJpeg, isJpeg } from "./jpeg.ts";
import { type Bitmap, decodePng, encodePng, isPng, readPngSize } from "./png.ts";
import { resizeBitmap } from "./resizeBitmap.ts";

/**
 * The list serves twice: it removes these members from the type that the class must implement, and
 * it names those that `unbuilt` supplies for the prototype.
 */
const NOT_BUILT = ["addRepresentation", "getBitmap", "getNativeHandle", "toBitmap"] as const;

class NativeImage implements Omit<ElectronNativeImage, (typeof NOT_BUILT)[number]> {
  readonly #png: Buffer | undefined;
  readonly #scaleFactor: number;
  isMacTemplateImage = false;

  constructor(png?: Buffer, scaleFactor = 1) {
    this.#png = png;
    this.#scaleFactor = scaleFactor;
  }

  #decode(): Bitmap {
    return this.#png ? decodePng(this.#png) : { width: 0, height: 0, pixels: new Uint8Array() };
  }

  isEmpty(): boolean {
    return this.#png === undefined;
  }

  getSize(): Size {
    if (!this.#png) return { width: 0, height: 0 };
    const { width, height } = readPngSize(this.#png);
    // The stored pixels are divided by the scale factor: 32 pixels at a factor of 2 report a size
    // of 16.
    return { width: Math.round(width / this.#scaleFactor), height: Math.round(height / this.#scaleFactor) };
  }

  getAspectRatio(): number {
    const { width, height } = this.getSize();
    // An empty image would otherwise give 0 / 0, which is NaN.
    return height === 0 ? 1 : width / height;
  }

  getScaleFactors(): number[] {
    return this.isEmpty() ? [] : [this.#scaleFactor];
  }

  resize({ width, height }: ResizeOptions): ElectronNativeImage {
    if (this.isEmpty()) return createEmpty();
    const ratio = this.getAspectRatio();
    const own = this.getSize();
    // A missing side follows from the aspect ratio: a 4 × 2 image resized to width 8 has ratio 2
    // and becomes 8 / 2 = 4 high. If both are given, the ratio is ignored.
    const size = {
      width: Math.round(width ?? (height === undefined ? own.width : height * ratio)),
      height: Math.round(height ?? (width === undefined ? own.height : width / ratio)),
    };
    // Rounding can reduce a side to 0: a 100 × 1 image resized to width 10 would be 0.1 high.
    if (size.width <= 0 || size.height <= 0) return createEmpty();
    return create(encodePng(resizeBitmap(this.#decode(), size)));
  }

  crop({ x, y, width, height }: Rectangle): ElectronNativeImage {
    const source = this.#decode();
    const pixels = new Uint8Array(width * height * 4);
    for (let row = 0; row < height; row++) {
      // The byte offset of the row's first wanted pixel, at four bytes per pixel. In a source 4
      // pixels wide, x 1 and y 1 give (1 × 4 + 1) × 4 = 20.
      const start = ((y + row) * source.width + x) * 4;
      pixels.set(source.pixels.subarray(start, start + width * 4), row * width * 4);
    }
    return create(encodePng({ width, height, pixels }));
  }

  toPNG(): Buffer {
    // A copy, so that writing to the result cannot change this image.
    return Buffer.from(this.#png ?? []);
  }

  toJPEG(quality: number): Buffer {
    return this.isEmpty() ? Buffer.alloc(0) : encodeJpeg(this.#decode(), quality);
  }

  toDataURL(): string {
    return `data:image/png;base64,${this.toPNG().toString("base64")}`;
  }

  isTemplateImage(): boolean {
    return this.isMacTemplateImage;
  }

  setTemplateImage(option: boolean): void {
    this.isMacTemplateImage = option;
  }
}

Object.assign(NativeImage.prototype, unbuilt("NativeImage", NOT_BUILT));

function create(png?: Buffer, scaleFactor?: number): ElectronNativeImage {
  return new NativeImage(png, scaleFactor) as unknown as ElectronNativeImage;
}

function createEmpty(): ElectronNativeImage {
  return create();
}

/** Returns an empty image for data that cannot be decoded, as Electron does. */
function createFromBuffer(
  buffer: Buffer,
  { scaleFactor }: { scaleFactor?: number } = {},
): ElectronNativeImage {
  try {
    // JPEGs are converted on loading because the class can read only PNG data.
    if (isJpeg(buffer)) return create(encodePng(decodeJpeg(buffer)), scaleFactor);
    if (!isPng(buffer)) return createEmpty();
    // The result is dropped; decoding here makes damaged data fail now, inside the `try`, and not
    // in a later `resize` or `toJPEG`.
    decodePng(buffer);
    // The copy keeps the image independent of later writes to the caller's buffer.
    return create(Buffer.from(buffer), scaleFactor);
  } catch {
    return createEmpty();
  }
}

const ICO_HEADER_SIZE = 6;
const ICO_ENTRY_SIZE = 16;

/** Supports only icons whose images are stored as PNG. Throws if the directory is cut off or empty. */
function readLargestIcoImage(file: Buffer): Buffer {
  const images = Array.from({ length: file.readUInt16LE(4) }, (_, index) => {
    const entry = file.subarray(ICO_HEADER_SIZE + index * ICO_ENTRY_SIZE);
    // A directory entry holds the image's byte length at offset 8 and its position in the file at
    // 12. Entries start at 6, 22, 38 and so on.
    const offset = entry.readUInt32LE(12);
    // The width has a single byte, in which the ICO format writes 256 as 0.
    return { width: entry.readUInt8(0) || 256, data: file.subarray(offset, offset + entry.readUInt32LE(8)) };
  });
  // Among equally wide images the first one wins. An empty list makes `reduce` throw, which
  // `createFromPath` turns into an empty image.
  return images.reduce((largest, image) => (image.width > largest.width ? image : largest)).data;
}

function createFromPath(path: string): ElectronNativeImage {
  try {
    const file = readFileSync(path);
    // Electron reads .ico files only on Windows.
    const isIco = process.platform === "win32" && path.toLowerCase().endsWith(".ico");
    const image = createFromBuffer(isIco ? readLargestIcoImage(file) : file);
    image.setTemplateImage(process.platform === "darwin" && /Template(@[\d.]+x)?\.\w+$/.test(path));
    return image;
  } catch {
    return createEmpty();
  }
}

export const nativeImage = {
  createEmpty,
  createFromBuffer,
  createFromPath,
  createFromDataURL: (url: string) => createFromBuffer(Buffer.from(url.split(",")[1] ?? "", "base64")),
  ...unbuilt("nativeImage", [
    "createFromBitmap",
    "createFromNamedImage",
    "createMenuSymbol",
    "createThumbnailFromPath",
  ]),
};

/** For APIs that accept either a `NativeImage` or a file path. */
export function toNativeImage(image: ElectronNativeImage | string): ElectronNativeImage {
  return typeof image === "string" ? createFromPath(image) : image;
}
