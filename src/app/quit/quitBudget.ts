/** The time budget for a quit, and the runner that enforces it on each step. All times are monotonic. */
import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("main");

const QUIT_FLUSH_TIMEOUT_MS = 45_000;
const FINAL_FLUSH_RESERVE_MS = 5000;
export const SYSTEM_SESSION_FLUSH_TIMEOUT_MS = 8000;
const SYSTEM_SESSION_RESERVE_MS = 2000;

const TIME_UP = Symbol("time is up");

interface QuitBudget {
  readonly totalMs: number;
  /** The part of `totalMs` reserved for the final flushes. */
  readonly reserveMs: number;
}

export interface QuitStep {
  readonly name: string;
  run(): unknown;
}

type Limit = number | ((budget: QuitBudget) => number);

/** A step with neither limit is started but not awaited. */
export interface DrainStep extends QuitStep {
  /** Timeout for in-flight work. Shortened if it would run into the reserve. */
  readonly drainsWithinMs?: Limit;
  /** Timeout for a final flush. Not shortened by the time that the drains took. */
  readonly flushesWithinMs?: Limit;
}

let systemSessionFlushDeadline: number | undefined;
let rearmCurrentWait: (() => void) | undefined;

export function isSystemSessionEnding(): boolean {
  return systemSessionFlushDeadline !== undefined;
}

/**
 * Starts the short deadline for an OS shutdown, counted from the first call. It caps every wait, including
 * the one in progress.
 */
export function startSystemSessionDeadline(): void {
  systemSessionFlushDeadline ??= performance.now() + SYSTEM_SESSION_FLUSH_TIMEOUT_MS;
  rearmCurrentWait?.();
}

/** Runs the steps in order. A step that fails or times out is logged by name, and the next one still runs. */
export async function runDrainSteps(steps: readonly DrainStep[]): Promise<void> {
  const budget: QuitBudget = isSystemSessionEnding()
    ? { totalMs: SYSTEM_SESSION_FLUSH_TIMEOUT_MS, reserveMs: SYSTEM_SESSION_RESERVE_MS }
    : { totalMs: QUIT_FLUSH_TIMEOUT_MS, reserveMs: FINAL_FLUSH_RESERVE_MS };
  const drainDeadline = performance.now() + budget.totalMs - budget.reserveMs;
  const toMs = (limit: Limit) => (typeof limit === "number" ? limit : limit(budget));

  for (const { name, run, drainsWithinMs, flushesWithinMs } of steps) {
    const startedAt = performance.now();
    if (drainsWithinMs !== undefined) {
      const timeoutMs = Math.min(toMs(drainsWithinMs), drainDeadline - startedAt);
      await waitBounded(Promise.try(run), timeoutMs, name, SYSTEM_SESSION_RESERVE_MS);
    } else if (flushesWithinMs !== undefined) {
      await waitBounded(Promise.try(run), toMs(flushesWithinMs), name);
    } else {
      runIsolatedStep(name, run);
    }
    logger.debug(`[Main before-quit] "${name}" took ${Math.round(performance.now() - startedAt)} ms`);
  }
}

export function runIsolatedStep(label: string, action: () => unknown): void {
  try {
    action();
  } catch (error) {
    logFailure(label, error);
  }
}

async function waitBounded(
  work: Promise<unknown>,
  timeoutMs: number,
  label: string,
  sessionReserveMs = 0,
): Promise<void> {
  const deadline = performance.now() + timeoutMs;
  const timeUp = Promise.withResolvers<typeof TIME_UP>();
  let timer: NodeJS.Timeout | undefined;
  rearmCurrentWait = () => {
    const sessionDeadline = (systemSessionFlushDeadline ?? Number.POSITIVE_INFINITY) - sessionReserveMs;
    const delay = Math.max(0, Math.min(deadline, sessionDeadline) - performance.now());
    clearTimeout(timer);
    timer = setTimeout(() => timeUp.resolve(TIME_UP), delay);
  };
  rearmCurrentWait();
  try {
    if ((await Promise.race([work, timeUp.promise])) === TIME_UP) {
      logger.warn(`[Main before-quit] ${label} reached its shutdown deadline; continuing shutdown`);
    }
  } catch (error) {
    logFailure(label, error);
  } finally {
    clearTimeout(timer);
    rearmCurrentWait = undefined;
  }
}

function logFailure(label: string, error: unknown): void {
  logger.error(`[Main before-quit] ${label} failed:`, error);
}
