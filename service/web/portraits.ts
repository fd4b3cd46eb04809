/*
 * Draws a PNG portrait for a person's asset path, with a background colour derived from the hash
 * in the path.
 */
import { box, type Color, disc, paint } from "../../scripts/drawImages/painting.ts";

const BACKGROUNDS: readonly Color[] = [
  [109, 79, 224],
  [11, 127, 140],
  [196, 80, 27],
  [176, 53, 122],
  [60, 125, 53],
];
const PORTRAIT_SIZE = 128;
/**
 * The hash is one segment of letters, digits, underscores and hyphens, so a nested path does not
 * match.
 */
const PATH = /^\/assets\/people\/([\w-]+)\.png$/;

/** Draws a head and shoulders on the person's colour. A PNG, because native notifications show no SVG. */
export function drawPortrait(path: string): Buffer<ArrayBuffer> | undefined {
  const userHash = PATH.exec(path)?.[1];
  if (userHash === undefined) return undefined;
  // The same hash gives the same colour each time: "ab" sums to 97 + 98 = 195, and 195 % 5 = 0
  // picks the first background.
  const seed = [...userHash].reduce((sum, letter) => sum + letter.charCodeAt(0), 0);
  const white: Color = [255, 255, 255];
  return Buffer.from(
    paint(PORTRAIT_SIZE, [
      { shape: box(0.5, 0.5, 0.5, 0.5, 0.24), color: BACKGROUNDS[seed % BACKGROUNDS.length]! },
      { shape: disc(0.5, 0.4, 0.16), color: white },
      { shape: box(0.5, 0.82, 0.29, 0.18, 0.18), color: white },
    ]),
  );
}
