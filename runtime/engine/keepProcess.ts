const LONG = 2 ** 30;

/** Events of the browser alone would not keep a unit test's process waiting for them. */
export function keepProcess<T>(until: Promise<T>): Promise<T> {
  const waiting = setInterval(() => {}, LONG);
  const stop = () => clearInterval(waiting);
  until.then(stop, stop);
  return until;
}
