/**
 * Resolves when `work` has succeeded or failed, or when the time is up. The work is not cancelled, and the
 * timer does not keep the process alive.
 */
export function waitAtMost(work: Promise<unknown>, milliseconds: number): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, Math.max(0, milliseconds)).unref();
    const finish = () => {
      clearTimeout(timer);
      resolve();
    };
    work.then(finish, finish);
  });
}
