/**
 * Runs `request` with a signal that aborts after `timeoutMs`. The signal also aborts once `request` has settled,
 * to release the connection of a response that was not read to its end.
 */
export async function withAbortDeadline<Result>(
  timeoutMs: number,
  request: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const controller = new AbortController();
  const deadline = setTimeout(() => controller.abort(), timeoutMs).unref();
  try {
    return await request(controller.signal);
  } finally {
    clearTimeout(deadline);
    controller.abort();
  }
}
