export const MS_PER_SECOND = 1000;
export const MS_PER_MINUTE = 60_000;
export const MS_PER_HOUR = 3_600_000;
export const MS_PER_DAY = 86_400_000;
export const SECONDS_PER_DAY = 86_400;
/** `setTimeout` fires a longer delay at once. */
export const MAX_TIMEOUT_MS = 2 ** 31 - 1;

/** False for a time in the future, which means that the clock was set back. */
export function isRecent(time: number, maxAgeMs: number): boolean {
  return getElapsedMs(time) < maxAgeMs;
}

/**
 * Returns Infinity if the clock was set back, because a waiting period would otherwise last longer by that much.
 */
export function getElapsedMs(since: number): number {
  const elapsed = Date.now() - since;
  return elapsed < 0 ? Number.POSITIVE_INFINITY : elapsed;
}

export function sleep(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}

/** Settles like `promise`, or rejects with `message` if the timeout expires first. */
export function withPromiseTimeout<T>(
  promise: Promise<T>,
  milliseconds: number,
  message: string,
): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(message)), milliseconds);
    promise.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

const AWAKE_CHECK_INTERVAL_MS = 1000;

/** Like `withPromiseTimeout`, but does not count the time for which the machine sleeps. */
export async function withAwakeTimeout<T>(
  promise: Promise<T>,
  milliseconds: number,
  message: string,
): Promise<T> {
  const expired = Promise.withResolvers<never>();
  let remaining = milliseconds;
  // After a sleep, an interval fires only once, however long the sleep was.
  const timer = setInterval(() => {
    remaining -= AWAKE_CHECK_INTERVAL_MS;
    if (remaining <= 0) expired.reject(new Error(message));
  }, AWAKE_CHECK_INTERVAL_MS);
  try {
    return await Promise.race([promise, expired.promise]);
  } finally {
    clearInterval(timer);
  }
}
