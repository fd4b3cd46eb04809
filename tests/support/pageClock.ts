import type { Page } from "./page.ts";

export const TAKE_OVER_TIMEOUTS = /* js */ `(() => {
  const [start, stop] = [setTimeout.bind(window), clearTimeout.bind(window)];
  const waiting = new Map();
  const arm = (timeout) => start(timeout.fire, timeout.due - performance.now());
  globalThis.setTimeout = (callback, delay = 0, ...values) => {
    const timeout = { due: performance.now() + delay, fire: () => (waiting.delete(id), callback(...values)) };
    const id = (timeout.timer = arm(timeout));
    waiting.set(id, timeout);
    return id;
  };
  globalThis.clearTimeout = (id) => {
    stop(waiting.get(id)?.timer ?? id);
    waiting.delete(id);
  };
  globalThis.advanceTimers = (milliseconds) => {
    for (const timeout of waiting.values()) {
      stop(timeout.timer);
      timeout.due -= milliseconds;
      timeout.timer = arm(timeout);
    }
  };
})()`;

/**
 * Patches the page's `setTimeout` and returns a function that fast-forwards the timers set from now on. The
 * timers also keep running in real time.
 */
export async function takeOverClock(page: Page): Promise<(milliseconds: number) => Promise<void>> {
  await page.evaluate(TAKE_OVER_TIMEOUTS);
  return (milliseconds) => page.evaluate(`advanceTimers(${milliseconds})`);
}
