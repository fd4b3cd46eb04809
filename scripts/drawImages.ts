// Generates images/ from Zorbel's logo, a bowl above a bar. The results are committed, so run
// `node scripts/run.mjs drawImages` only after changing the artwork.
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import {
  box,
  type Color,
  disc,
  encodeIcns,
  encodeIco,
  type Fill,
  type Layer,
  paint,
  place,
  type Shape,
  stroke,
} from "./drawImages/painting.ts";

/**
 * Resolved from the script's own location, so the working directory doesn't matter.
 */
const folder = fileURLToPath(new URL("../images", import.meta.url));

/** Returns the layers of an icon for an image of `size` × `size` pixels. */
type Design = (size: number) => Layer[];

const WHITE: Color = [255, 255, 255];
const BLACK: Color = [0, 0, 0];
const INK: Color = [19, 19, 24];
const AMBER: Color = [255, 208, 64];
const RED: Color = [255, 59, 48];
const GRAPHITE: Color = [52, 52, 62];
/** The brand's #ff006b, lit from above. */
const PINK: Fill = (y) => [255 - 16 * y, Math.max(0, 64 - 110 * y), 136 - 44 * y];

/** SVG paths in a square from -1 to 1. */
const GLYPHS: Record<string, string> = {
  1: "M -.36 -.52 L .12 -.9 L .12 .9",
  2: "M -.52 -.46 C -.46 -1.06 .56 -1.04 .52 -.38 C .5 0 -.1 .4 -.52 .9 L .56 .9",
  3: "M -.5 -.58 C -.3 -1.06 .52 -.98 .5 -.46 C .48 -.16 .2 -.04 -.08 -.04 C .3 -.04 .56 .12 .56 .42 C .56 1 -.36 1.06 -.56 .56",
  4: "M .28 .9 L .28 -.9 L -.64 .42 L .62 .42",
  5: "M .46 -.9 L -.38 -.9 L -.48 -.06 C 0 -.4 .56 -.16 .56 .32 C .56 1 -.34 1.06 -.54 .58",
  6: "M .42 -.74 C 0 -1.1 -.56 -.84 -.56 .2 C -.56 1.14 .56 1.08 .56 .34 C .56 -.34 -.44 -.36 -.56 .26",
  7: "M -.54 -.9 L .56 -.9 L -.16 .9",
  8: "M 0 -.06 C -.66 -.1 -.64 -.9 0 -.9 C .64 -.9 .66 -.1 0 -.06 C -.76 -.02 -.74 .9 0 .9 C .74 .9 .76 -.02 0 -.06",
  9: "M -.42 .74 C 0 1.1 .56 .84 .56 -.2 C .56 -1.14 -.56 -1.08 -.56 -.34 C -.56 .34 .44 .36 .56 -.26",
  "+": "M -.5 0 L .5 0 M 0 -.5 L 0 .5",
};

/** Draws the logo. Its straight edges are snapped to whole pixels, so that small icons stay sharp. */
function mark(size: number, width: number, color: Color): Layer[] {
  // Rounds to whole pixels but never below one, so that the gap and the bar don't vanish in small
  // icons. At 16 pixels and a width of 0.62, the radius becomes 5 pixels and the gap and the bar 1
  // each.
  const snap = (length: number) => Math.max(1, Math.round(length * size)) / size;
  const radius = snap(width / 2);
  const [gap, barHeight] = [snap(0.22 * radius), snap(0.2 * radius)];
  // Centres bowl, gap and bar together. In the same example they are 7 pixels high, and the rim at
  // 4.5 is rounded to 5, which leaves 5 pixels above and 4 below.
  const rim = snap(0.5 - (radius + gap + barHeight) / 2);
  // The larger of two signed distances is the overlap of their shapes: the disc, cut to the part
  // below the rim because y grows downwards.
  const bowl: Shape = (x, y) => Math.max(disc(0.5, rim, radius)(x, y), rim - y);
  const bar = box(0.5, rim + radius + gap + barHeight / 2, radius, barHeight / 2, 0);
  return [bowl, bar].map((shape) => ({ shape, color }));
}

function tile(size: number, { side = 1, color = PINK }: { side?: number; color?: Fill } = {}): Layer[] {
  return [
    { shape: box(0.5, 0.5, side / 2, side / 2, 0.225 * side), color },
    ...mark(size, 0.62 * side, WHITE),
  ];
}

/** Draws a dot with a transparent gap around it, and up to two characters inside. */
function badge(x: number, y: number, radius: number, color: Color, text = ""): Layer[] {
  // Two characters are drawn smaller than one, so that both fit inside the dot.
  const glyphSize = radius * (text.length === 1 ? 0.56 : 0.46);
  const glyphs = [...text].map((character, index) => {
    // Spreads the characters evenly around the centre: a single one gets offset 0, and the two of
    // "9+" get -0.81 and 0.81 times the glyph size.
    const offset = (index - (text.length - 1) / 2) * 1.62 * glyphSize;
    // GLYPHS has only the digits 1 to 9 and the plus sign, and any other character makes stroke
    // throw.
    return { shape: place(stroke(GLYPHS[character]!, 0.2), x + offset, y, glyphSize), color: INK };
  });
  // The first disc has no colour and so erases a ring 0.06 wider than the dot. It has to come
  // before the dot and the glyphs, or it would erase them too.
  return [{ shape: disc(x, y, radius + 0.06) }, { shape: disc(x, y, radius), color }, ...glyphs];
}

/**
 * With radius 0.2 around (0.8, 0.2), the dot just touches the top and right edges of the image.
 */
const withDot = (layers: Layer[], color: Color) => [...layers, ...badge(0.8, 0.2, 0.2, color)];
const unreadTile: Design = (size) => withDot(tile(size), AMBER);
const recordingTile: Design = (size) => withDot(tile(size, { color: GRAPHITE }), RED);
const menuBarMark = (size: number, color: Color) => mark(size, 0.78, color);

function write(name: string, contents: Buffer): void {
  const file = path.join(folder, name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, contents);
}

const png = (size: number, design: Design) => paint(size, design(size));
const ico = (sizes: number[], design: Design) => encodeIco(sizes.map((size) => png(size, design)));

function drawApplicationIcons(): void {
  // 256 is the largest side an .ico entry can state; its single byte holds 0 for it.
  write("icon.ico", ico([16, 20, 24, 32, 40, 48, 64, 256], tile));
  write(
    "icon.png",
    png(512, (size) => tile(size, { side: 0.92 })),
  );
  // macOS expects a margin of a tenth on each side.
  const inDock: Design = (size) => tile(size, { side: 0.805 });
  // encodeIcns knows a block type for these six sizes only, so another size needs an entry in
  // ICNS_TYPES first.
  write("icon.icns", encodeIcns([32, 64, 128, 256, 512, 1024].map((size) => png(size, inDock))));
}

function drawMenuBarIcons(): void {
  // macOS recolours template images by their opacity, and Electron recognises them by the ending
  // Template, so those two are plain black. The red dot needs its own colour, hence a separate
  // recording image for light and for dark menu bars.
  const designs: Record<string, Design> = {
    defaultTemplate: (size) => menuBarMark(size, BLACK),
    notificationTemplate: (size) => withDot(menuBarMark(size, BLACK), BLACK),
    recordingLight: (size) => withDot(menuBarMark(size, BLACK), RED),
    recordingDark: (size) => withDot(menuBarMark(size, WHITE), RED),
  };
  for (const [name, design] of Object.entries(designs)) {
    write(`tray/darwin/${name}.png`, png(18, design));
    // Drawn anew at twice the size instead of enlarged, so that the edges are snapped to the finer
    // pixels.
    write(`tray/darwin/${name}@2x.png`, png(36, design));
  }
}

function drawTrayIcons(): void {
  const designs: Record<string, Design> = {
    default: tile,
    "notification-dot": unreadTile,
    recording: recordingTile,
  };
  for (const [name, design] of Object.entries(designs)) {
    write(`tray/win32/${name}.ico`, ico([16, 20, 24, 32], design));
    write(`tray/linux/${name}.png`, png(96, design));
  }
}

function drawCounts(): void {
  // Spreading the string gives nine separate digits, while "9+" stays one text of two characters.
  for (const text of [..."123456789", "9+"]) {
    const counted: Design = (size) => [...tile(size), ...badge(0.75, 0.25, 0.25, AMBER, text)];
    write(`tray/linux/notification-${text === "9+" ? "plus-9" : text}.png`, png(96, counted));
    // The badge fills the whole image here, with nothing below it to erase. The file for "9+" is
    // called 9-plus in this folder but notification-plus-9 in the Linux one.
    write(`taskbar/${text === "9+" ? "9-plus" : text}.png`, paint(32, badge(0.5, 0.5, 0.5, AMBER, text)));
  }
  write("taskbar/dot.png", paint(32, badge(0.5, 0.5, 0.34, AMBER)));
}

/**
 * Maps the paths' square from -1 to 1 onto the unit square. The pen radius is halved as well: 0.1
 * becomes 0.05, a line about 3 pixels wide in a 32-pixel image.
 */
const drawLine = (commands: string, width = 0.1): Shape => place(stroke(commands, width), 0.5, 0.5, 0.5);

/**
 * The rounding equals the half width, which makes the box a capsule. The parts may overlap,
 * because they are painted in one opaque colour.
 */
const MICROPHONE = [
  box(0.5, 0.34, 0.13, 0.24, 0.13),
  drawLine("M -.52 -.06 C -.52 .66 .52 .66 .52 -.06"),
  drawLine("M 0 .5 L 0 .82"),
  drawLine("M -.3 .84 L .3 .84"),
];
const CAMERA = [box(0.38, 0.5, 0.3, 0.22, 0.08), drawLine("M .58 0 L .86 -.28 L .86 .28 L .58 0", 0.12)];
const HANDSET = [
  drawLine("M -.76 .14 C -.5 -.3 .5 -.3 .76 .14", 0.2),
  drawLine("M -.74 .1 L -.66 .3 M .74 .1 L .66 .3", 0.2),
];

/** Draws a diagonal line with a transparent gap around it. */
const crossOut = (color: Color): Layer[] => [
  { shape: drawLine("M -.8 -.8 L .8 .8", 0.24) },
  { shape: drawLine("M -.8 -.8 L .8 .8"), color },
];

/** The buttons below a window's thumbnail in the Windows taskbar. */
function drawCallButtons(): void {
  for (const [taskbar, ink] of [
    ["dark", WHITE],
    ["light", INK],
  ] as const) {
    const draw = (shapes: Shape[], color = ink) => shapes.map((shape) => ({ shape, color }));
    // The crossing line comes last, so that its transparent gap cuts through the icon below it.
    // Leaving is red on both taskbars, while the other buttons use the taskbar's ink.
    const designs = {
      mic: draw(MICROPHONE),
      "mic-off": [...draw(MICROPHONE), ...crossOut(ink)],
      camera: draw(CAMERA),
      "camera-off": [...draw(CAMERA), ...crossOut(ink)],
      leave: draw(HANDSET, RED),
    };
    for (const [name, layers] of Object.entries(designs)) {
      write(`thumbar/${taskbar}/${name}.png`, paint(32, layers));
    }
  }
}

// Clears out images that no design produces any more, along with anything added by hand; force
// allows for a missing folder. The calls stay at the end of the script because they use constants
// such as CAMERA, which must be initialised first.
rmSync(folder, { recursive: true, force: true });
drawApplicationIcons();
drawMenuBarIcons();
drawTrayIcons();
drawCounts();
drawCallButtons();
