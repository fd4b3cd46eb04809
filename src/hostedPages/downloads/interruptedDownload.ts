import { dirname } from "node:path";
import type { DownloadItem } from "electron";
import { listenTo } from "../../lang/listenTo.ts";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { freeDiskBytes } from "../../platform/files/diskSpace.ts";

/** About an hour of attempts. In a hotel, every request fails until the user has signed in to the network. */
const MAX_ATTEMPTS = 65;
const FIRST_RETRY_DELAY_MS = 2000;
const MAX_RETRY_DELAY_MS = MS_PER_MINUTE;
/** With less than this, the disk counts as full. */
const MIN_FREE_BYTES = 1_000_000;

/**
 * Resumes a download after its connection broke. Chromium closes all connections when the computer goes to sleep
 * or changes networks, and leaves it to the application to resume. Calls `giveUp`, which may delete the partial
 * file, after an hour of attempts that brought nothing new.
 */
export function resumeWhenInterrupted(item: DownloadItem, giveUp: () => void): Undo {
  let attempts = 0;
  let furthestByte = 0;
  let isWaiting = false;
  let isStopped = false;
  let retryTimer: NodeJS.Timeout | undefined;

  async function prepareRetry(): Promise<void> {
    const canRetry = attempts < MAX_ATTEMPTS && item.canResume() && (await canStillSave(item));
    if (isStopped) return;
    if (!canRetry) {
      giveUp();
      return;
    }
    const delay = Math.min(FIRST_RETRY_DELAY_MS * 2 ** attempts, MAX_RETRY_DELAY_MS);
    retryTimer = setTimeout(retry, delay).unref();
  }

  function retry(): void {
    isWaiting = false;
    attempts += 1;
    item.resume();
  }

  const events = listenTo(item);
  events.on("updated", (_event, state) => {
    // A server without range support sends the file from its start again. That alone is no progress.
    if (item.getReceivedBytes() > furthestByte) {
      furthestByte = item.getReceivedBytes();
      attempts = 0;
    }
    if (state !== "interrupted" || isWaiting) return;
    isWaiting = true;
    void prepareRetry();
  });
  return () => {
    isStopped = true;
    clearTimeout(retryTimer);
    events.stop();
  };
}

/**
 * Electron does not say whether the network or the disk interrupted a download. The folder's write permission tells
 * nothing: on macOS, a save dialog may give the app access to the file alone.
 */
async function canStillSave(item: DownloadItem): Promise<boolean> {
  // `getTotalBytes()` returns 0 if the server did not send the size.
  const missingBytes = item.getTotalBytes() - item.getReceivedBytes();
  const freeBytes = await freeDiskBytes(dirname(item.getSavePath()));
  return freeBytes !== undefined && freeBytes > Math.max(missingBytes, MIN_FREE_BYTES);
}
