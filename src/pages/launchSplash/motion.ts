/*
 * The splash timeline: a drop falls, the bowl is revealed from the point of impact, the bar grows, and the
 * liquid swells until it is settled. Times are in seconds from the start, lengths in logo units.
 */

export const BOWL_RADIUS = 100;

const IMPACT = 0.34;
const DROP_GONE = 0.36;
const SWELL_START = 0.95;
const SWELL_RAMP = 1.3;
const SWELL_PERIOD = 5.2;
export const INTRO_END = SWELL_START + SWELL_RAMP;

const HIGHEST_FILL = 0.92;
const LOWEST_FILL = 0.42;

export interface Wave {
  /** Distance of the surface below the rim. */
  readonly level: number;
  readonly frequency: number;
  readonly amplitude: number;
  readonly tilt: number;
  readonly phase: number;
  readonly ripplePhase: number;
}

export interface Scene {
  readonly drop?: { readonly height: number; readonly stretch: number; readonly opacity: number };
  readonly ring?: { readonly radius: number; readonly opacity: number };
  /** Radius of the visible part of the bowl, measured from the centre of its rim. */
  readonly revealRadius: number;
  /** The bar's width as a fraction of its full width. */
  readonly barShare: number;
  /** Undefined when the bowl is full to the rim. */
  readonly waves?: { readonly back: Wave; readonly front: Wave };
}

export interface Settle {
  readonly start: number;
  readonly duration: number;
}

const progress = (time: number, start: number, duration: number) =>
  Math.min(1, Math.max(0, (time - start) / duration));
const easeOutQuint = (x: number) => 1 - (1 - x) ** 5;
const easeOutExpo = (x: number) => (x === 1 ? 1 : 1 - 2 ** (-10 * x));
const smootherstep = (x: number) => x ** 3 * (6 * x ** 2 - 15 * x + 10);

const swellAngle = (time: number) => (2 * Math.PI * time) / SWELL_PERIOD;
const fillFactor = (time: number) => 0.67 + 0.25 * Math.cos(swellAngle(time));
const rampIntensity = (time: number) => smootherstep(progress(time, SWELL_START, SWELL_RAMP));

export function getScene(time: number, settle?: Settle): Scene {
  const settled = settle ? smootherstep(progress(time, settle.start, settle.duration)) : 0;
  const intensity = rampIntensity(time) * (1 - settled);
  return {
    drop: time < DROP_GONE ? getDrop(time) : undefined,
    ring: time >= IMPACT ? getRing(time) : undefined,
    revealRadius: 104 * easeOutExpo(progress(time, IMPACT, 0.62)),
    barShare: easeOutQuint(progress(time, 0.46, 0.6)),
    waves: intensity > 0 ? getWaves(time, intensity) : undefined,
  };
}

/** The static logo that the animation ends on. */
export const FINAL_SCENE = getScene(INTRO_END, { start: 0, duration: INTRO_END });

function getDrop(time: number): Scene["drop"] {
  const fallen = progress(time, 0, IMPACT);
  return { height: 115 * (1 - fallen ** 2), stretch: 1 + 0.45 * fallen, opacity: progress(time, 0, 0.1) };
}

function getRing(time: number): Scene["ring"] {
  const spread = progress(time, IMPACT, 1.15);
  const opacity = 0.5 * (1 - spread) ** 2;
  return opacity < 0.002 ? undefined : { radius: 8 + 175 * easeOutQuint(spread), opacity };
}

function getWaves(time: number, intensity: number): Scene["waves"] {
  const angle = swellAngle(time);
  const fill = fillFactor(time);
  const front: Wave = {
    level: (1 - fill) * intensity * BOWL_RADIUS,
    frequency: 0.046,
    amplitude: (2.2 + 5 * (HIGHEST_FILL - fill)) * intensity,
    tilt: 0.045 * Math.sin(angle) * intensity,
    phase: 2 * angle,
    ripplePhase: -3 * angle,
  };
  const back: Wave = {
    level: front.level - 3.5 * intensity,
    frequency: 0.052,
    amplitude: 1.1 * front.amplitude,
    tilt: 0.7 * front.tilt,
    phase: 1.7 - front.phase,
    ripplePhase: 0.6 - 0.8 * front.ripplePhase,
  };
  return { back, front };
}

/** The lower the liquid level, the longer settling takes. Returns undefined well before the bowl appears. */
export function planSettle(time: number): Settle | undefined {
  if (time < 0.8 * IMPACT) return undefined;
  const start = Math.max(time, SWELL_START);
  const displacement = (1 - fillFactor(start)) * rampIntensity(start);
  return { start, duration: 0.12 + (0.6 * displacement) / (1 - LOWEST_FILL) };
}
