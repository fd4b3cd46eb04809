/*
 * Drives the cookie flush with a mocked clock and with `flushStore` replaced by a recorder, so
 * each test reads which partitions were flushed in a given stretch of time. Changes are simulated
 * by emitting Electron's `changed` event on `persist:a`. Each test gets its own flush instance,
 * which is stopped afterwards.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { session } from "electron";
import { desktopStore, INITIAL_STATE, rootStateAtom } from "../../../store/store.shared.ts";
import { mockClock, recordLog } from "../../../testing/accounts/testPartitions.ts";
import { createPartitionCookieFlush } from "./partitionCookieFlush.ts";

const REFRESH = "zorbel_refresh_token";

function startFlushing(t: TestContext) {
  recordLog(t);
  const advanceTime = mockClock(t);
  const flushed: string[] = [];
  // Only the mock of `persist:a` is kept, for tests that make its flush fail or hang. `memory`
  // lacks the `persist:` prefix, so it must never show up among the flushed.
  const [store] = ["persist:a", "persist:b", "persist:c", "memory"].map(
    (name) =>
      t.mock.method(session.fromPartition(name).cookies, "flushStore", async () => void flushed.push(name))
        .mock,
  );
  const flush = createPartitionCookieFlush();
  flush.startPersistPartitionCookieFlush(["persist:a", "persist:b", "memory"]);
  t.after(flush.stopPersistPartitionCookieFlush);
  return {
    ...flush,
    store: store!,
    change: (name: string, isRemoved = false) =>
      session.fromPartition("persist:a").cookies.emit("changed", {}, { name }, "explicit", isRemoved),
    /** Returns the partitions flushed since the last call. */
    async after(milliseconds: number) {
      await advanceTime(milliseconds);
      return flushed.splice(0);
    },
  };
}

test("flushes 15 seconds after the first change, or 250 ms after a new refresh cookie", async (t) => {
  const { change, after } = startFlushing(t);
  change("theme");
  assert.deepEqual(await after(14_000), []);
  // A removal counts as an ordinary change. Its deadline of 29 seconds is later than the pending
  // 15, so the timer stays.
  change(REFRESH, true);
  assert.deepEqual([await after(999), await after(1)], [[], ["persist:a"]]);
  change("theme");
  // The deadline of 250 ms replaces the one of 15 seconds, and nothing is left to flush
  // afterwards.
  change(REFRESH);
  assert.deepEqual([await after(249), await after(1), await after(20_000)], [[], ["persist:a"], []]);
});

test("flushes again after a failure, and soon after a refresh cookie written during a flush", async (t) => {
  const { change, after, store } = startFlushing(t);
  store.mockImplementationOnce(() => Promise.reject(new Error("locked")));
  change(REFRESH);
  // The flush at 250 ms fails and leaves the partition dirty. No refresh cookie was written
  // meanwhile, so the retry comes 15,000 ms later, at 15,250.
  assert.deepEqual([await after(15_249), await after(1)], [[], ["persist:a"]]);

  const slow = Promise.withResolvers<undefined>();
  store.mockImplementationOnce(() => slow.promise);
  change(REFRESH);
  await after(250);
  // The timer of this change fires while the flush is still running and starts no second one. The
  // end of the running flush schedules the next, 250 ms later.
  change(REFRESH);
  assert.deepEqual(await after(1000), []);
  slow.resolve(undefined);
  assert.deepEqual(await after(250), ["persist:a"]);
});

test("forced flushes wait for a running one, then share one flush of all, even after a stop", async (t) => {
  const { change, after, store, ...flush } = startFlushing(t);
  const slow = Promise.withResolvers<undefined>();
  store.mockImplementationOnce(() => slow.promise);
  change(REFRESH);
  await after(250);
  flush.stopPersistPartitionCookieFlush();
  // The unforced call in the middle only waits for the running flush. The two forced ones share
  // the next, so each partition appears once, including the unchanged `persist:b`.
  for (const force of [true, false, true]) void flush.flushActivePersistPartitionCookies({ force });
  assert.deepEqual(await after(0), []);
  slow.resolve(undefined);
  assert.deepEqual(await after(0), ["persist:a", "persist:b"]);
  change(REFRESH);
  assert.deepEqual(await after(20_000), []);
});

test("follows the workspaces in the store", async (t) => {
  const { change, after, watchPersistPartitionChanges } = startFlushing(t);
  const store = (...partitions: string[]) =>
    desktopStore.set(rootStateAtom, {
      ...INITIAL_STATE,
      servers: partitions.map((partition) => ({ url: "https://a.example/", partition })),
    });
  store("persist:a", "persist:b");
  t.after(watchPersistPartitionChanges());
  change(REFRESH);
  // Drops the pending change of `persist:a` and marks `persist:c` dirty. The second change below
  // must go unheard.
  store("persist:b", "persist:c");
  change(REFRESH);
  assert.deepEqual(await after(15_000), ["persist:c"]);
});
