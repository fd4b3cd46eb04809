const LONG = 2 ** 30;

/** Keeps the process alive until the promise settles. In unit tests, Chromium's pipes are unref'd. */
export function keepProcess<T>(until: Promise<T>): Promise<T> {
  const waiting = setInterval(() => {}, LONG);
  const stop = () => clearInterval(waiting);
  until.then(stop, stop);
  return until;
}
