import { waitAtMost } from "../../lang/waitAtMost.ts";
import { buildAccountRefreshLineageKey } from "../../palvixProtocol/refreshTokens.shared.ts";

/** Accounts that share a refresh token share a key. Never log it: it may contain the token. */
export function getAccountRefreshLockKey(refreshToken: string | null | undefined, userHash: string): string {
  return refreshToken ? buildAccountRefreshLineageKey(refreshToken) : `account:${userHash}`;
}

/** A refresh token is spent by its first use, so each lineage may have only one rotation at a time. */
export function createRefreshLocks() {
  const lineageRefreshTails = new Map<string, Promise<void>>();

  async function waitUntilIdle(): Promise<void> {
    while (lineageRefreshTails.size > 0) await Promise.all(lineageRefreshTails.values());
  }

  return {
    /** Runs `task` once all earlier tasks with the same key have succeeded or failed. */
    runExclusiveAccountRefresh<Result>(
      lockKey: string,
      task: () => Result | Promise<Result>,
    ): Promise<Result> {
      const result = (lineageRefreshTails.get(lockKey) ?? Promise.resolve()).then(task);
      const release = () => {
        if (lineageRefreshTails.get(lockKey) === tail) lineageRefreshTails.delete(lockKey);
      };
      const tail = result.then(release, release);
      lineageRefreshTails.set(lockKey, tail);
      return result;
    },

    /** Resolves when no task is left, including those added meanwhile, or after the timeout. */
    waitForInFlightAccountRefreshes(timeoutMs: number): Promise<void> {
      return waitAtMost(waitUntilIdle(), timeoutMs);
    },
  };
}

export const { runExclusiveAccountRefresh, waitForInFlightAccountRefreshes } = createRefreshLocks();
