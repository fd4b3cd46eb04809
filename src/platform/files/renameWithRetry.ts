import fs from "node:fs";
import { getErrorCode } from "../../lang/values.shared.ts";

const RETRY_DELAYS_MS = [20, 50, 100, 200, 400];
const TRANSIENT_LOCK_CODES = ["EACCES", "EBUSY", "EPERM"];

/** Retries on Windows, where virus scanners and indexers briefly lock files. */
export function renameSyncWithRetry(fromPath: string, toPath: string): void {
  if (process.platform === "win32") {
    for (const delay of RETRY_DELAYS_MS) {
      try {
        fs.renameSync(fromPath, toPath);
        return;
      } catch (error) {
        if (!TRANSIENT_LOCK_CODES.includes(getErrorCode(error) ?? "")) throw error;
        sleepSync(delay);
      }
    }
  }
  fs.renameSync(fromPath, toPath);
}

function sleepSync(milliseconds: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
}
