import { BOWL_RADIUS, type Scene, type Wave } from "./motion.ts";

type Context = CanvasRenderingContext2D;

const BAR_TOP = BOWL_RADIUS + 22;
const BAR_WIDTH = 200;
const BAR_HEIGHT = 20;
const MARK_HEIGHT = BAR_TOP + BAR_HEIGHT;
/** Half the side of the square that is redrawn. Larger than the ring's maximum radius. */
const SCENE_REACH = 190;

/** The x coordinate of the bowl's centre in the waves' own coordinate system. */
const WAVE_CENTER = 195;

const LABEL_TOP_ABOVE_BOTTOM = 66;
const LABEL_MARGIN = 16;

const white = (opacity: number) => `rgb(255 255 255 / ${opacity})`;

function measure({ clientWidth: width, clientHeight: height }: HTMLCanvasElement) {
  const scale = Math.min(1.15, 0.54 * 1.3 * Math.min(width / 380, height / 800));
  return { width, height, scale, rim: 0.54 * height - (MARK_HEIGHT / 2) * scale };
}

/** Replaces the previous frame. Clears only the square around the logo, so the rest need not be repainted. */
export function drawScene(context: Context, scene: Scene): void {
  const { width, scale, rim } = measure(context.canvas);
  context.save();
  // Move the origin to the centre of the bowl's rim.
  context.translate(width / 2, rim);
  context.scale(scale, scale);
  context.clearRect(-SCENE_REACH, -SCENE_REACH, 2 * SCENE_REACH, 2 * SCENE_REACH);
  drawRing(context, scene);
  drawBowl(context, scene);
  drawBar(context, scene);
  drawDrop(context, scene);
  context.restore();
}

export function drawLabel(context: Context, label: string): void {
  const { width, height, scale, rim } = measure(context.canvas);
  const top = height - LABEL_TOP_ABOVE_BOTTOM;
  if (top < rim + MARK_HEIGHT * scale + LABEL_MARGIN) return;
  context.font = 'bold 15px system-ui, "Segoe UI", "Noto Sans", sans-serif';
  context.fillStyle = "#131318";
  context.textAlign = "center";
  context.textBaseline = "top";
  context.fillText(label, width / 2, top, width - 2 * LABEL_MARGIN);
}

function drawRing(context: Context, { ring }: Scene): void {
  if (!ring) return;
  context.beginPath();
  context.arc(0, 0, ring.radius, 0, 2 * Math.PI);
  context.lineWidth = 1.5;
  context.strokeStyle = white(ring.opacity);
  context.stroke();
}

function drawBowl(context: Context, { revealRadius, waves }: Scene): void {
  context.save();
  // The bowl and the reveal circle are concentric, so the visible part is the smaller of the two.
  context.beginPath();
  context.arc(0, 0, Math.min(BOWL_RADIUS, revealRadius), 0, Math.PI);
  context.fillStyle = white(waves ? 0.26 : 1);
  context.fill();
  if (waves) {
    context.clip();
    drawWave(context, waves.back, 0.5);
    drawWave(context, waves.front, 1);
  }
  context.restore();
}

function drawWave(context: Context, wave: Wave, opacity: number): void {
  const { level, frequency, amplitude, tilt, phase, ripplePhase } = wave;
  const bottom = 1.1 * BOWL_RADIUS;
  context.beginPath();
  context.moveTo(70 - WAVE_CENTER, bottom);
  for (let x = 80; x <= 310; x += 6) {
    const swell = Math.sin(x * frequency + phase) + 0.45 * Math.sin(x * frequency * 2.3 + ripplePhase);
    context.lineTo(x - WAVE_CENTER, level + amplitude * swell + tilt * (x - WAVE_CENTER));
  }
  context.lineTo(320 - WAVE_CENTER, bottom);
  context.fillStyle = white(opacity);
  context.fill();
}

function drawBar(context: Context, { barShare }: Scene): void {
  const width = BAR_WIDTH * barShare;
  context.fillStyle = white(1);
  context.fillRect(-width / 2, BAR_TOP, width, BAR_HEIGHT);
}

function drawDrop(context: Context, { drop }: Scene): void {
  if (!drop) return;
  context.save();
  context.translate(0, -drop.height);
  context.scale(1 / Math.sqrt(drop.stretch), drop.stretch);
  context.fillStyle = white(drop.opacity);
  context.fill(new Path2D("M0-19C3-12 10-7 10 0A10 10 0 0 1-10 0C-10-7-3-12 0-19Z"));
  context.restore();
}
