/*
 * Produces one capture source per display, with a drawn thumbnail instead of real screen contents.
 * `getSources` passes each display to `drawThumbnail`, which reads the window stack, paints
 * rectangles into a pixel buffer and encodes that as PNG.
 */
import type { DesktopCapturer, DesktopCapturerSource, Display, NativeImage, Size } from "electron";
import { stackedWindows } from "./desktop.ts";
import { screen } from "./displays.ts";
import { nativeImage } from "./nativeImage.ts";
import { encodePng } from "./png.ts";

const DESKTOP_COLOR = Buffer.from([64, 72, 120, 255]);
const WINDOW_COLOR = Buffer.from([240, 240, 240, 255]);

/** Draws the display with a plain rectangle for each window that a capture may see. */
function drawThumbnail({ bounds: area }: Display, limit: Size): NativeImage {
  // The smaller ratio keeps the proportions: 1920 by 1080 within 150 by 150 gives 0.078125, so 150
  // by 84 pixels.
  const scale = Math.min(limit.width / area.width, limit.height / area.height);
  const [width, height] = [Math.round(area.width * scale), Math.round(area.height * scale)];
  // A limit of 0 in either direction ends here, before a PNG without pixels would be encoded.
  if (width === 0 || height === 0) return nativeImage.createEmpty();
  const pixels = Buffer.alloc(width * height * 4, DESKTOP_COLOR);
  // Clamps to the display, so a window partly outside is cut off and one wholly outside covers no
  // pixels.
  const toPixel = (offset: number, size: number) => Math.min(Math.max(Math.round(offset * scale), 0), size);
  for (const window of stackedWindows()) {
    if (!window.isShown() || window.looks.contentProtected) continue;
    const { x, y, ...size } = window.placement.bounds;
    const [left, right] = [toPixel(x - area.x, width), toPixel(x - area.x + size.width, width)];
    for (let row = toPixel(y - area.y, height); row < toPixel(y - area.y + size.height, height); row += 1) {
      // Each pixel takes four bytes, and `right` is exclusive.
      pixels.fill(WINDOW_COLOR, (row * width + left) * 4, (row * width + right) * 4);
    }
  }
  return nativeImage.createFromBuffer(encodePng({ width, height, pixels }));
}

export const desktopCapturer: DesktopCapturer = {
  async getSources({ types, thumbnailSize = { width: 150, height: 150 } }) {
    // Asking for windows rejects the whole call, even if screens were requested too.
    if (types.includes("window"))
      throw new Error("desktopCapturer.getSources does not list windows in the stand-in");
    return screen.getAllDisplays().map(
      (display, index): DesktopCapturerSource => ({
        id: `screen:${process.platform === "darwin" ? display.id : index}:0`,
        name: `Screen ${index + 1}`,
        display_id: String(display.id),
        thumbnail: drawThumbnail(display, thumbnailSize),
        appIcon: null as never,
      }),
    );
  },
};
