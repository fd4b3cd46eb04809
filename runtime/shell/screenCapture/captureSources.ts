/*
 * Lists the screens and windows that can be captured and turns one of them into a picture made of
 * layers. `listCaptureSources` takes a snapshot of the window descriptions, and
 * `drawCaptureSource` later stacks them over a desktop colour, each moved from desktop coordinates
 * to those of the source's area. Pages are drawn only in that second step, so listing alone stays
 * cheap. Nothing is rasterised here: the layers carry places, colours, clips and page pictures.
 */
import type { Rectangle } from "electron";
import type { SourceLayer, SourcePicture } from "../../engine/inPage/worldSettings.ts";
import { drawPage } from "../../engine/media/displayCapture.ts";
import type { Page } from "../../engine/pages/chromiumPage.ts";
import { pageControl, webContents } from "../../engine/pages/webContents.ts";
import { runSettings } from "../../settings.ts";
import { screen } from "../windows/displays.ts";
import {
  getGroundColor,
  readWindowIcon,
  toCssColor,
  type WindowDescription,
  windowControls,
} from "../windows/windowControls.ts";
import type { WindowLooks } from "../windows/windowLooks.ts";

/** A screen or window that can be captured. */
export interface CaptureSource {
  readonly id: string;
  readonly name: string;
  /**
   * Empty for a window, which belongs to no particular display here.
   */
  readonly displayId: string;
  /**
   * In desktop coordinates; its corner becomes the origin of the picture.
   */
  readonly area: Rectangle;
  /** Bottom first. */
  readonly windows: readonly WindowDescription[];
  readonly icon: WindowLooks["icon"];
}

const DESKTOP_COLOR = "rgb(64 72 120)";
const TITLE_BAR_COLOR = "rgb(214 214 220)";

/** Only these versions can keep a window out of captures. Elsewhere `setContentProtection` has no effect. */
function hasContentProtection(): boolean {
  const { name, version } = runSettings().platform;
  // Missing parts count as 0. "10.0.19045" gives the build 19045, which is enough on Windows,
  // while "10.0" gives build 0 and is not.
  const [major = 0, _minor, build = 0] = version.split(".").map(Number);
  return name === "darwin" ? major >= 27 : name === "win32" && build >= 19_041;
}

function listShownWindows(): WindowDescription[] {
  return windowControls.list().filter(({ visible, state }) => visible && state !== "minimized");
}

function listScreens(): CaptureSource[] {
  // A protected window is dropped from the list, not blanked, so the picture shows what lies
  // beneath it.
  const isCaptured = ({ looks }: WindowDescription) => !(looks.contentProtected && hasContentProtection());
  const windows = listShownWindows().filter(isCaptured);
  // Every screen gets the same windows, wherever they are; those outside its bounds end up outside
  // the picture. Apart from macOS, ids count from 0 and names from 1: "screen:0:0" is "Screen 1".
  return screen.getAllDisplays().map(({ id, bounds }, index) => ({
    id: `screen:${process.platform === "darwin" ? id : index}:0`,
    name: `Screen ${index + 1}`,
    displayId: String(id),
    area: bounds,
    windows,
    icon: undefined,
  }));
}

/** The frontmost window comes first, as on a real desktop. */
function listWindows(): CaptureSource[] {
  return listShownWindows()
    .filter(({ looks }) => !looks.skipTaskbar && looks.title !== "")
    .map((window) => ({
      id: `window:${window.id}:0`,
      name: window.looks.title,
      displayId: "",
      area: window.bounds,
      windows: [window],
      icon: readWindowIcon(window.id),
    }))
    .reverse();
}

export function listCaptureSources(types: readonly ("screen" | "window")[]): CaptureSource[] {
  return [
    ...(types.includes("screen") ? listScreens() : []),
    ...(types.includes("window") ? listWindows() : []),
  ];
}

export async function drawCaptureSource({ area, windows }: CaptureSource): Promise<SourcePicture> {
  const { width, height } = area;
  // `Promise.all` keeps the order of the windows, so the stacking stays right whichever page is
  // drawn first.
  const layers = await Promise.all(windows.map((window) => drawWindow(window, area)));
  return { width, height, layers: [{ x: 0, y: 0, width, height, color: DESKTOP_COLOR }, ...layers.flat()] };
}

async function drawWindow(window: WindowDescription, area: Rectangle): Promise<SourceLayer[]> {
  const { bounds, content, looks, pages } = window;
  // Makes a place relative to the captured area: x 2020 on a screen that starts at 1920 becomes
  // 100.
  const place = (rectangle: Rectangle) => ({
    ...rectangle,
    x: rectangle.x - area.x,
    y: rectangle.y - area.y,
  });
  // The parts of a shape are relative to the content, so its corner is added first. A window
  // without a shape gets an empty list, which `drawThumbnail` takes as no clipping.
  const clip = looks.shape.map((part) => place({ ...part, x: content.x + part.x, y: content.y + part.y }));
  const ground = getGroundColor(looks);
  // The result of `drawPage` is spread last, over the place and colour. If drawing fails, these
  // two remain and no picture is added.
  const drawn = pages.map(async ({ id, area: inContent, backgroundColor }) => ({
    ...place({ ...inContent, x: content.x + inContent.x, y: content.y + inContent.y }),
    color: toCssColor(backgroundColor),
    // A page that closes in the meantime is left out.
    ...(await drawPage(pageControl(webContents.fromId(id)!) as Page).catch(() => ({}))),
  }));
  // Bottom first: the whole window, then its content area, then the pages. With a frame, the part
  // of the window around the content shows as title bar.
  const layers = [
    { ...place(bounds), color: looks.frame ? TITLE_BAR_COLOR : ground },
    { ...place(content), color: ground },
    ...(await Promise.all(drawn)),
  ];
  return layers.map((layer) => ({ ...layer, clip }));
}
