import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { type Display, screen } from "electron";
import * as z from "zod/mini";
import { createListeners } from "../../lang/listeners.shared.ts";
import { isRecent, MS_PER_MINUTE } from "../../lang/time.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { resolveNativeHelper } from "./macHelper.ts";

const logger = createLogger("call-island/notch");

const NOTCH_PROBE_TIMEOUT_MS = 3000;
const NOTCH_PROBE_MAX_OUTPUT_BYTES = 65_536;
const PROBE_RETRY_COOLDOWN_MS = 5 * MS_PER_MINUTE;
/** Other menu bars are lower. */
const NOTCHED_MENU_BAR_MIN_HEIGHT = 32;
const DEFAULT_NOTCH_WIDTH = 185;

export interface NotchedDisplay {
  readonly display: Display;
  readonly notch: { readonly width: number; readonly height: number };
  /** Relative to the display's left edge. */
  readonly centerX: number;
}

const rectangle = z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() });
const optionalRectangle = z.catch(z.nullable(rectangle), null);
const probedScreen = z.object({
  /** The id that Electron gives the display. */
  id: z.catch(z.nullable(z.number()), null),
  frame: rectangle,
  safeAreaTop: z.number(),
  /** The parts of the top edge beside the notch. */
  leftArea: optionalRectangle,
  rightArea: optionalRectangle,
});
const probeAnswer = z.object({ status: z.literal("ok"), screens: z.array(probedScreen) });
type ProbedScreen = z.output<typeof probedScreen>;

async function probeScreens(): Promise<readonly ProbedScreen[]> {
  const binary = await resolveNativeHelper("notch-probe", "notchProbe");
  const { stdout } = await promisify(execFile)(binary, [], {
    timeout: NOTCH_PROBE_TIMEOUT_MS,
    killSignal: "SIGKILL",
    maxBuffer: NOTCH_PROBE_MAX_OUTPUT_BYTES,
  });
  const answer = probeAnswer.safeParse(JSON.parse(stdout));
  if (!answer.success) throw new Error("notch-probe returned an invalid response");
  return answer.data.screens;
}

/** Changes whenever a display does. */
function getLayoutKey(): string {
  const describe = ({ id, bounds: { x, y, width, height }, scaleFactor }: Display) =>
    `${id}:${x},${y},${width},${height}@${scaleFactor}`;
  return screen.getAllDisplays().map(describe).sort().join("|");
}

type Probe = { readonly layoutKey: string } & (
  | { readonly status: "pending" }
  | { readonly status: "ready"; readonly screens: readonly ProbedScreen[] }
  | { readonly status: "failed"; readonly failedAt: number }
);

export interface NotchFinder {
  /** Returns null if no display has a notch, and undefined while the probe is running. */
  findNotchedDisplay(): NotchedDisplay | null | undefined;
  /** Calls `listener` whenever a probe has ended. */
  onNotchProbeSettled(listener: () => void): Undo;
}

/** Finds the notch of a Mac's display. Guesses from the height of the menu bar if the probe fails. */
export function createNotchFinder(): NotchFinder {
  const probeListeners = createListeners((error) => logger.warn("A notch listener failed", error));
  let probeState: Probe | undefined;

  async function startProbe(layoutKey: string): Promise<void> {
    const pending: Probe = { status: "pending", layoutKey };
    probeState = pending;
    let outcome: Probe;
    try {
      outcome = { status: "ready", layoutKey, screens: await probeScreens() };
    } catch (error) {
      if (probeState === pending) logger.warn("Notch probe failed; using the menu-bar heuristic", error);
      outcome = { status: "failed", layoutKey, failedAt: Date.now() };
    }
    if (probeState === pending) probeState = outcome;
    probeListeners.notify();
  }

  return {
    findNotchedDisplay() {
      const layoutKey = getLayoutKey();
      const mayRetry =
        probeState?.status === "failed" && !isRecent(probeState.failedAt, PROBE_RETRY_COOLDOWN_MS);
      if (probeState?.layoutKey !== layoutKey || mayRetry) void startProbe(layoutKey);
      if (probeState?.status === "ready") return findProbedNotchedDisplay(probeState.screens);
      return probeState?.status === "failed" ? findHeuristicNotchedDisplay() : undefined;
    },
    onNotchProbeSettled: probeListeners.add,
  };
}

function findProbedNotchedDisplay(screens: readonly ProbedScreen[]): NotchedDisplay | null {
  for (const display of screen.getAllDisplays()) {
    const { width, height } = display.bounds;
    const sameSize = screens.filter(({ frame }) => frame.width === width && frame.height === height);
    const probed =
      screens.find(({ id }) => id === display.id) ?? (sameSize.length === 1 ? sameSize[0] : undefined);
    const { leftArea, rightArea, safeAreaTop = 0 } = probed ?? {};
    if (!leftArea || !rightArea || safeAreaTop <= 0) continue;
    const notchWidth = rightArea.x - leftArea.x - leftArea.width;
    if (notchWidth <= 0) continue;
    const notch = { width: notchWidth, height: safeAreaTop };
    return { display, notch, centerX: leftArea.width + notchWidth / 2 };
  }
  return null;
}

function findHeuristicNotchedDisplay(): NotchedDisplay | null {
  const getMenuBarHeight = ({ workArea, bounds }: Display) => workArea.y - bounds.y;
  const display = screen
    .getAllDisplays()
    .find((one) => one.internal && getMenuBarHeight(one) >= NOTCHED_MENU_BAR_MIN_HEIGHT);
  if (!display) return null;
  const notch = { width: DEFAULT_NOTCH_WIDTH, height: Math.round(getMenuBarHeight(display)) };
  return { display, notch, centerX: display.bounds.width / 2 };
}
