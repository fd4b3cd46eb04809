import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { DownloadItem } from "electron";
import { resumeWhenInterrupted } from "./interruptedDownload.ts";

const TOTAL_BYTES = 100;

/**
 * The getters are fields that read the current values, so a test can replace either a value or a
 * whole method through `Object.assign`.
 */
class Item extends EventEmitter {
  received = 0;
  total = TOTAL_BYTES;
  path = join(tmpdir(), "report.pdf");
  resumes = 0;
  getReceivedBytes = () => this.received;
  getTotalBytes = () => this.total;
  getSavePath = () => this.path;
  canResume = () => true;
  resume = () => {
    this.resumes += 1;
    this.emit("updated", {}, "progressing");
  };

  receive(received: number): void {
    this.received = received;
    this.emit("updated", {}, "progressing");
  }

  /** Repeats the event, as Chromium may. */
  interrupt(): void {
    // The second event arrives while a retry is already being prepared, and must not schedule
    // another.
    for (const _time of ["first", "second"]) this.emit("updated", {}, "interrupted");
  }
}

function watch(t: TestContext, changes: Partial<Item> = {}) {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const item = Object.assign(new Item(), changes);
  // `stop` is assigned only on the next line, which works because `giveUp` is called later, from
  // an event.
  const giveUp = t.mock.fn(() => stop());
  const stop = resumeWhenInterrupted(item as unknown as DownloadItem, giveUp);
  return {
    item,
    countFailures: () => giveUp.mock.callCount(),
    /** Interrupts the download, and returns the seconds until it is resumed or given up. */
    async interrupt(): Promise<number> {
      const countOutcomes = () => item.resumes + giveUp.mock.callCount();
      const before = countOutcomes();
      // Wraps the mocked timer only to learn when the retry has been scheduled. Ticking earlier
      // would advance the clock before the timer exists.
      const set = t.mock.method(globalThis, "setTimeout");
      item.interrupt();
      // The retry is scheduled after a look at the disk, which takes real time.
      while (set.mock.callCount() === 0 && countOutcomes() === before) await nextTurn();
      set.mock.restore();
      let seconds = 0;
      // Ticks one second at a time until the outcome. If the download was given up without a
      // timer, the loop does not run and the result is 0.
      for (; countOutcomes() === before; seconds += 1) t.mock.timers.tick(1000);
      return seconds;
    },
  };
}

test("resumes an interrupted download with backoff, and gives up after an hour without progress", async (t) => {
  const { item, countFailures, interrupt } = watch(t);
  item.receive(40);
  const delays: number[] = [];
  while (countFailures() === 0) {
    delays.push(await interrupt());
    // The server starts over, and the first time gets further than before.
    if (countFailures() === 0) item.receive(item.resumes === 1 ? 50 : 30);
  }
  // The 50 bytes after the first resume beat the earlier 40 and reset the count, hence the second
  // 2. From then on, 30 bytes are no progress: the wait doubles up to 32 seconds, the next 64 are
  // capped at 60, and attempts 6 to 65 give the sixty 60s. The interruption after that gives up at
  // once.
  assert.deepEqual(delays, [2, 2, 4, 8, 16, 32, ...Array(60).fill(60), 0]);
});

test("gives up at once if the download cannot be resumed or the file cannot be written", async (t) => {
  // In turn: the item refuses to resume, the folder does not exist, and more bytes are missing
  // than a disk has free.
  for (const changes of [
    { canResume: () => false },
    { path: join(tmpdir(), "missing folder", "report.pdf") },
    { total: Number.MAX_SAFE_INTEGER },
  ]) {
    const { item, interrupt } = watch(t, changes);
    assert.equal(await interrupt(), 0);
    assert.equal(item.resumes, 0);
    // The timers have to be reset before `watch` can enable them again in the next round.
    t.mock.timers.reset();
  }
});

test("gives up at once on a full disk if the size of the download is unknown", async (t) => {
  // Three blocks of 4096 bytes leave 12,288 free, below the minimum of 1,000,000. With an unknown
  // size, the missing bytes come to -5,000,000, so without that minimum the disk would seem to
  // have room.
  const { mock } = t.mock.method(fs, "statfs", async () => ({ bavail: 3, bsize: 4096 }));
  // Carries the mocked function over to modules that import `statfs` by name. It is needed again
  // after restoring, or they would keep the mock.
  syncBuiltinESMExports();
  t.after(() => {
    mock.restore();
    syncBuiltinESMExports();
  });
  const { item, interrupt } = watch(t, { total: 0, received: 5_000_000 });
  assert.deepEqual([await interrupt(), item.resumes], [0, 0]);
});
