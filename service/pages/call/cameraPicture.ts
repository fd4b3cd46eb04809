/*
 * Produces a moving picture without a camera, by drawing on a canvas at a fixed rate and playing
 * the canvas's stream in a video element. Each frame is computed from the seconds since the start
 * alone, so a late or skipped timer tick changes the smoothness but not the speed. The caller has
 * to stop it, or the timer goes on drawing.
 */
import { element } from "../element.ts";

const WIDTH = 640;
const HEIGHT = 360;
const FRAMES_PER_SECOND = 15;

function fillEllipse(
  context: CanvasRenderingContext2D,
  color: string,
  [x, y, width, height]: readonly [number, number, number, number],
): void {
  context.fillStyle = color;
  context.beginPath();
  context.ellipse(x, y, width, height, 0, 0, 2 * Math.PI);
  context.fill();
}

/** Draws a person at a window, who nods, talks and blinks while clouds pass. */
function drawPerson(context: CanvasRenderingContext2D, seconds: number): void {
  // Later shapes cover earlier ones, so the order runs from the wall to the face.
  const wall = context.createLinearGradient(0, 0, 0, HEIGHT);
  wall.addColorStop(0, "#3d4763");
  wall.addColorStop(1, "#262c40");
  context.fillStyle = wall;
  context.fillRect(0, 0, WIDTH, HEIGHT);
  context.fillStyle = "#8fb8de";
  context.fillRect(400, 50, 180, 150);
  for (const [offset, y] of [
    [0, 90],
    [110, 140],
  ] as const) {
    // A cloud moves 14 pixels a second and wraps after 180. The first is at 470 after 5 s, and the
    // second, 110 ahead, is at 400 again. The limit of 545 keeps the right edge at 579, within the
    // window that ends at 580.
    const x = 400 + ((seconds * 14 + offset) % 180);
    fillEllipse(context, "#dcebf7", [Math.min(x, 545), y, 34, 12]);
  }

  // The body follows the head less the lower it is: when the head is 9 pixels aside, the neck is
  // at 6.3 and the torso at 4.5.
  const sway = Math.sin(seconds * 1.3) * 9;
  const nod = Math.sin(seconds * 2.1) * 5;
  fillEllipse(context, "#d8614e", [280 + sway / 2, 390, 150, 120]);
  context.fillStyle = "#c98d6b";
  context.fillRect(256 + sway * 0.7, 225, 48, 60);
  fillEllipse(context, "#2e2230", [280 + sway, 150 + nod, 76, 84]);
  fillEllipse(context, "#e0a682", [280 + sway, 168 + nod, 62, 74]);
  // The eyes are nearly shut for the first 0.15 s of every 3 s, about two frames.
  const eyes = seconds % 3 < 0.15 ? 1 : 7;
  for (const side of [-24, 24]) fillEllipse(context, "#2e2230", [280 + sway + side, 158 + nod, 6, eyes]);
  // The mouth's vertical radius swings between 3 and 11.
  fillEllipse(context, "#9c3f3a", [280 + sway, 200 + nod, 16, 3 + Math.abs(Math.sin(seconds * 7)) * 8]);
}

/** Returns a video of a drawn person, and a function that stops it. Needs no camera. */
export function showCameraPicture(): { video: HTMLVideoElement; stop(): void } {
  const canvas = element("canvas", { width: `${WIDTH}`, height: `${HEIGHT}` });
  const context = canvas.getContext("2d")!;
  const startedAt = performance.now();
  // Animation frames would stop when the user leaves the tab.
  const timer = setInterval(
    () => drawPerson(context, (performance.now() - startedAt) / 1000),
    1000 / FRAMES_PER_SECOND,
  );
  const stream = canvas.captureStream(FRAMES_PER_SECOND);
  const video = element("video", { autoplay: true, playsinline: true });
  // Browsers let a video start by itself if it is muted.
  video.muted = true;
  video.srcObject = stream;
  return {
    video,
    stop() {
      clearInterval(timer);
      for (const track of stream.getTracks()) track.stop();
    },
  };
}
