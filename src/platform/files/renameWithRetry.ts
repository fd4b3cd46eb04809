import fs from "node:fs";
import { sleep } from "../../lang/time.shared.ts";
import { getErrorCode } from "../../lang/values.shared.ts";

const RETRY_DELAYS_MS = [20, 50, 100, 200, 400];
const TRANSIENT_LOCK_CODES = ["EACCES", "EBUSY", "EPERM"];

const isTransientLock = (error: unknown) => TRANSIENT_LOCK_CODES.includes(getErrorCode(error) ?? "");

/** Retries on Windows, where virus scanners and indexers briefly lock files. */
export function renameSyncWithRetry(fromPath: string, toPath: string): void {
  if (process.platform === "win32") {
    for (const delay of RETRY_DELAYS_MS) {
      try {
        fs.renameSync(fromPath, toPath);
        return;
      } catch (error) {
        if (!isTransientLock(error)) throw error;
        sleepSync(delay);
      }
    }
  }
  fs.renameSync(fromPath, toPath);
}

/** Like `renameSyncWithRetry`, without blocking. A folder is locked while any of its files is open. */
export async function renameWithRetry(fromPath: string, toPath: string): Promise<void> {
  for (const delay of process.platform === "win32" ? RETRY_DELAYS_MS : []) {
    try {
      return await fs.promises.rename(fromPath, toPath);
    } catch (error) {
      if (!isTransientLock(error)) throw error;
      await sleep(delay);
    }
  }
  await fs.promises.rename(fromPath, toPath);
}

function sleepSync(milliseconds: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
}
