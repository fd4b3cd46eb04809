/*
 * Runs the splash's drawing loop on a canvas. Each frame turns the elapsed seconds into a scene
 * and draws it; `settle` only stores a plan that later frames read. The loop goes on after
 * settling, until `stop` is called. With reduced motion there is no loop, just the final scene.
 */
import { MS_PER_SECOND, sleep } from "../../lang/time.shared.ts";
import { drawLabel, drawScene } from "./drawScene.ts";
import { FINAL_SCENE, getScene, INTRO_END, planSettle, type Settle } from "./motion.ts";

/** Limits the slow wave animation to about 30 fps, leaving CPU time for the loading workspace. */
const SWELL_FRAME_INTERVAL_MS = 32.3;

interface SplashAnimation {
  /** Settles the liquid. Resolves on a timer, because a hidden page gets no animation frames. */
  settle(): Promise<void>;
  stop(): void;
}

export function startAnimation(canvas: HTMLCanvasElement, label: string | undefined): SplashAnimation {
  const context = canvas.getContext("2d")!;
  const isStill = matchMedia("(prefers-reduced-motion: reduce)").matches;
  const startedAt = performance.now();
  const getTime = () => (performance.now() - startedAt) / MS_PER_SECOND;
  let settle: Settle | undefined;
  let frame = 0;
  let drawnAt = 0;

  function draw(): void {
    drawScene(context, isStill ? FINAL_SCENE : getScene(getTime(), settle));
  }

  // Setting the canvas size clears it and resets its transform, so the scale has to be applied
  // again and everything redrawn. The label is drawn only here, as frames clear no more than the
  // logo's square.
  function fit(): void {
    const ratio = Math.min(3, Math.max(1, devicePixelRatio));
    canvas.width = Math.round(canvas.clientWidth * ratio);
    canvas.height = Math.round(canvas.clientHeight * ratio);
    context.scale(ratio, ratio);
    draw();
    if (label) drawLabel(context, label);
  }

  function animate(now: number): void {
    // Requested before the early return, so that a skipped frame does not end the loop.
    frame = requestAnimationFrame(animate);
    // At 60 Hz, frames come about 16.7 ms apart, so every second one is drawn.
    if (getTime() > INTRO_END && now - drawnAt < SWELL_FRAME_INTERVAL_MS) return;
    drawnAt = now;
    draw();
  }

  fit();
  addEventListener("resize", fit);
  if (!isStill) frame = requestAnimationFrame(animate);

  return {
    async settle() {
      if (isStill || settle) return;
      settle = planSettle(getTime());
      // There is no plan if the drop has barely fallen, and then nothing to wait for. The wait
      // includes any time left before the plan's start.
      if (settle) await sleep((settle.start + settle.duration - getTime()) * MS_PER_SECOND);
    },
    stop() {
      cancelAnimationFrame(frame);
      removeEventListener("resize", fit);
    },
  };
}
