import { MAX_TIMEOUT_MS } from "./time.shared.ts";

/**
 * Calls `run` at `time`, in epoch milliseconds, or in the next turn if that has passed. The timer does not keep
 * the process alive.
 */
export function callAt(time: number, run: () => void): NodeJS.Timeout {
  const delay = Math.min(Math.max(0, time - Date.now()), MAX_TIMEOUT_MS);
  return setTimeout(run, delay).unref();
}
