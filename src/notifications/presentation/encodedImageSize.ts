/* Reads an image's size from its encoded bytes, because decoding a huge image could exhaust the memory. */

export interface ImageSize {
  readonly width: number;
  readonly height: number;
}

const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
const PNG_HEADER_END = 33;
const PNG_HEADER_LENGTH = 13;

const START_OF_SCAN = 0xda;
const END_OF_IMAGE = 0xd9;
/** DHT, JPG and DAC. The other markers from 0xC0 to 0xCF start a frame. */
const NOT_FRAME_HEADERS = [0xc4, 0xc8, 0xcc];

function readPngSize(bytes: Buffer): ImageSize | undefined {
  const hasHeader =
    bytes.length >= PNG_HEADER_END &&
    bytes.readUInt32BE(8) === PNG_HEADER_LENGTH &&
    bytes.toString("latin1", 12, 16) === "IHDR";
  return hasHeader ? { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) } : undefined;
}

function isFrameHeader(marker: number): boolean {
  return marker >= 0xc0 && marker <= 0xcf && !NOT_FRAME_HEADERS.includes(marker);
}

function readJpegSize(bytes: Buffer): ImageSize | undefined {
  if (bytes.length < 4 || bytes.readUInt16BE(0) !== 0xffd8) return undefined;
  let offset = 2;
  while (bytes[offset] === 0xff) {
    while (bytes[offset] === 0xff) offset += 1;
    const marker = bytes[offset];
    const start = offset + 1;
    if (marker === undefined || marker === START_OF_SCAN || marker === END_OF_IMAGE) return undefined;
    if (start + 2 > bytes.length) return undefined;
    const length = bytes.readUInt16BE(start);
    if (length < 2 || start + length > bytes.length) return undefined;
    if (isFrameHeader(marker)) {
      if (length < 8) return undefined;
      return { height: bytes.readUInt16BE(start + 3), width: bytes.readUInt16BE(start + 5) };
    }
    offset = start + length;
  }
  return undefined;
}

/** Returns undefined if the bytes are neither a PNG nor a JPEG. */
export function readEncodedImageSize(bytes: Buffer): ImageSize | undefined {
  const isPng = bytes.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE);
  return isPng ? readPngSize(bytes) : readJpegSize(bytes);
}
