import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import type { Undo } from "../../../lang/undo.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { listenToWindow } from "../../kit/windowEvents.ts";

const logger = createLogger("ui/Shell");

export const RETRY_BASE_MS = 5000;
const MAX_RETRY_MS = MS_PER_MINUTE;

/** Share one between loops, so that a loop started after a failing one continues its back-off. */
export interface RetryState {
  retryAttempt: number;
}

/**
 * Calls `attempt` now and, with back-off, until it resolves to true. Also makes an attempt on every 'online'
 * event until stopped, even after a success. Makes none while offline.
 */
export function startWorkspaceSyncLoop(
  attempt: () => Promise<boolean>,
  onSuccess: () => void,
  retry: RetryState,
): Undo {
  let isStopped = false;
  let isRunning = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function run(): Promise<void> {
    clearTimeout(timer);
    if (isRunning || !navigator.onLine) return;
    isRunning = true;
    const hasSucceeded = await attempt().catch((error) =>
      logger.warn("Workspace sync attempt failed:", error),
    );
    isRunning = false;
    if (isStopped) return;
    if (hasSucceeded) {
      retry.retryAttempt = 0;
      onSuccess();
    } else {
      timer = setTimeout(run, Math.min(RETRY_BASE_MS * 2 ** retry.retryAttempt, MAX_RETRY_MS));
      retry.retryAttempt += 1;
    }
  }

  const stopListening = listenToWindow("online", () => {
    retry.retryAttempt = 0;
    void run();
  });
  void run();
  return () => {
    isStopped = true;
    stopListening();
    clearTimeout(timer);
  };
}
