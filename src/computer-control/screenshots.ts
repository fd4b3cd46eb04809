/*
 * Captures a display through Electron's `desktopCapturer` and returns a base64 PNG whose edges are
 * fitted to 1280 pixels. A full capture also returns the `ScaleContext` that ties the picture to
 * the display's bounds. A region capture takes that context back, finds the same display by its id
 * and cuts the region from a new image at native resolution. Both go through `captureDisplayImage`
 * and `encode`, and no state is kept between calls.
 */
import {
  type DesktopCapturerSource,
  type Display,
  desktopCapturer,
  type NativeImage,
  type Size,
  screen,
} from "electron";
import { haveSameFields } from "../lang/records.shared.ts";
import { withPromiseTimeout } from "../lang/time.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { resolveDisplayIdForSource } from "../screenSharing/sourceDisplays.ts";
import type { CommandOf } from "./controlCommands.ts";
import type { ScaleContext } from "./scaleContext.ts";

const logger = createLogger("computer-control/screenshot");

const MAX_MODEL_EDGE = 1280;
const SCREENSHOT_ENUMERATION_TIMEOUT_MS = 15_000;
const ASPECT_RATIO_TOLERANCE = 0.01;

export interface Picture extends Size {
  /** A PNG. */
  readonly base64: string;
}

/** Captures the given display, or the one nearest the pointer, at a size that suits the agent's model. */
export async function captureScreenshot(displayId?: number): Promise<Picture & { context: ScaleContext }> {
  const display = chooseDisplay(displayId);
  // The context takes its model size from this encoded picture, not from the requested size,
  // because the thumbnail may come back with other dimensions.
  const picture = encode(await captureDisplayImage(display, fitToModelEdge(getNativeSize(display))));
  logger.debug(`Captured screenshot ${picture.width}x${picture.height}`);
  const { x: originX, y: originY, width: logicalW, height: logicalH } = display.bounds;
  const model = { modelW: picture.width, modelH: picture.height };
  return { ...picture, context: { displayId: display.id, ...model, originX, originY, logicalW, logicalH } };
}

/** Captures a region of the screenshot again at the display's own resolution. The region is clamped to it. */
export async function captureScreenshotRegion(
  { displayId, modelW, modelH }: ScaleContext,
  [x1, y1, x2, y2]: CommandOf<"zoom">["region"],
): Promise<Picture> {
  // Positions run from 0 to `modelW` - 1, so a start equal to `modelW` is already outside. Only
  // the start is refused; an end beyond the edge is clamped below.
  if (x1 >= modelW || y1 >= modelH) throw new Error("The zoom region lies outside the screenshot.");
  const display = chooseDisplay(displayId);
  const image = await captureDisplayImage(display, getNativeSize(display));
  const { width, height } = image.getSize();
  // Rounding the start down and the end up keeps partly covered pixels. With `modelW` 1280 and an
  // image 2880 wide, x1 = 101 gives 227.25, so 227, and x2 = 201 gives 452.25, so 453: the crop is
  // 226 wide.
  const x = Math.floor((x1 / modelW) * width);
  const y = Math.floor((y1 / modelH) * height);
  const right = Math.ceil(Math.min(x2 / modelW, 1) * width);
  const bottom = Math.ceil(Math.min(y2 / modelH, 1) * height);
  // The minimum of 1 keeps the crop from being empty when the end does not lie after the start.
  return encode(image.crop({ x, y, width: Math.max(1, right - x), height: Math.max(1, bottom - y) }));
}

function chooseDisplay(displayId: number | undefined): Display {
  if (displayId === undefined) return screen.getDisplayNearestPoint(screen.getCursorScreenPoint());
  // A given id is never replaced by another display, since the agent's positions would then refer
  // to the wrong screen.
  const display = screen.getAllDisplays().find(({ id }) => id === displayId);
  if (!display) throw new Error("The selected display is no longer connected.");
  return display;
}

function scale({ width, height }: Size, ratio: number): Size {
  return { width: Math.max(1, Math.round(width * ratio)), height: Math.max(1, Math.round(height * ratio)) };
}

const getNativeSize = ({ bounds, scaleFactor }: Display) => scale(bounds, scaleFactor);
/**
 * The ratio is at most 1, so small images are not enlarged. A 1440x900 display with scale factor 2
 * is 2880x1800 natively and becomes 1280x800.
 */
const fitToModelEdge = (size: Size) =>
  scale(size, Math.min(1, MAX_MODEL_EDGE / Math.max(size.width, size.height)));

function encode(image: NativeImage): Picture {
  // Fits the size again because a zoomed crop can still exceed the limit. The returned size is
  // read from the final image.
  const size = fitToModelEdge(image.getSize());
  const fitted = haveSameFields(size, image.getSize()) ? image : image.resize(size);
  return { base64: fitted.toPNG().toString("base64"), ...fitted.getSize() };
}

async function captureDisplayImage(display: Display, thumbnailSize: Size): Promise<NativeImage> {
  const sources = await withPromiseTimeout(
    desktopCapturer.getSources({ types: ["screen"], thumbnailSize }),
    SCREENSHOT_ENUMERATION_TIMEOUT_MS,
    "Computer-control screen capture timed out",
  );
  // Sources with a blank display id are skipped here and considered only by the fallback, when no
  // named source matches.
  const source =
    sources.find((each) => each.display_id.trim() && resolveDisplayIdForSource(each) === display.id) ??
    pickSourceWithoutDisplayId(sources, display);
  if (!source || source.thumbnail.isEmpty()) {
    throw new Error("Screen capture returned no image (Screen Recording permission may be missing)");
  }
  // `display` was read before the wait. If it has since moved, changed size or gone, its bounds
  // would no longer describe the image.
  if (
    !screen
      .getAllDisplays()
      .some(({ id, bounds }) => id === display.id && haveSameFields(bounds, display.bounds))
  ) {
    throw new Error("Display layout changed during screen capture. Take another screenshot.");
  }
  return source.thumbnail;
}

/** Some Linux desktops give their sources no display id. Returns undefined rather than guess between two. */
function pickSourceWithoutDisplayId(
  sources: DesktopCapturerSource[],
  { bounds }: Display,
): DesktopCapturerSource | undefined {
  const unnamed = sources.filter(({ id, display_id }) => id.startsWith("screen:") && !display_id.trim());
  // One source and one display leave no ambiguity, so the shapes are not compared.
  if (unnamed.length === 1 && screen.getAllDisplays().length === 1) return unnamed[0];
  const ratio = bounds.width / Math.max(bounds.height, 1);
  // A 1920x1080 display has ratio 1.778 and a 1920x1200 one 1.6, so they can be told apart. Two
  // displays of the same shape both match, which yields undefined and makes the capture throw.
  const alike = unnamed.filter(({ thumbnail }) => {
    const { width, height } = thumbnail.getSize();
    return height > 0 && Math.abs(width / height - ratio) <= ASPECT_RATIO_TOLERANCE;
  });
  return alike.length === 1 ? alike[0] : undefined;
}
