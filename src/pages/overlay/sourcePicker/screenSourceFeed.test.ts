/*
 * Tests the merging of listings and the polling loop without a real main process or real waiting.
 * The polling test collects a promise for each call of `list` and settles it by hand, while mocked
 * timers step through the intervals. Its parts build on each other: a first answer, an equal one,
 * a failure, and an answer after the end.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import type { ScreenSource, ScreenSourceList } from "../../../ipc/contracts/rootWindowContracts.shared.ts";
import {
  INITIAL_SOURCE_STATE,
  mergeScreenSources,
  type ScreenSourceFeed,
  startScreenSourcePolling,
} from "./screenSourceFeed.ts";

const window = (id: string, changes: Partial<ScreenSource> = {}): ScreenSource => ({
  id,
  name: id,
  kind: "window",
  thumbnailDataURL: "",
  ...changes,
});

test("a listing without previews keeps the known ones, and is not drawn again if nothing else changed", () => {
  const known = [window("a", { thumbnailDataURL: "A", appIconDataURL: "icon" }), window("b")];
  // Strict `equal` compares objects by identity, so this demands the known array itself and not a
  // copy.
  assert.equal(mergeScreenSources(known, [window("a"), window("b")]), known);

  const [a, b, ...others] = mergeScreenSources(known, [
    window("a", { name: "new" }),
    window("b"),
    window("c"),
  ]);
  assert.deepEqual(a, { ...known[0], name: "new" });
  assert.equal(b, known[1]);
  assert.deepEqual(others, [window("c")]);
});

test("lists again 5 s after each answer, also after a failure, and ignores answers after the end", async (t) => {
  // Only `setTimeout` is mocked. `settle` uses the real `setImmediate`, which lets the pending
  // promise callbacks run before the assertions.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  t.mock.method(console, "error", () => {});
  const answers: PromiseWithResolvers<ScreenSourceList>[] = [];
  let state: ScreenSourceFeed = INITIAL_SOURCE_STATE;
  const stop = startScreenSourcePolling({
    kind: "window",
    cache: new Map(),
    update: (change) => {
      state = change(state);
    },
    list() {
      const answer = Promise.withResolvers<ScreenSourceList>();
      answers.push(answer);
      return answer.promise;
    },
  });
  const list = {
    hasScreenAccess: true,
    screenAvailability: "unavailable",
    supportsSystemAudio: true,
  } as const;
  answers[0]!.resolve({ ...list, sources: [window("a")] });
  await settle();
  const first = state;
  assert.deepEqual([first.sources.length, first.hasFetched, first.supportsSystemAudio], [1, true, true]);

  t.mock.timers.tick(5000);
  answers[1]!.resolve({ ...list, sources: [window("a")] });
  await settle();
  // An equal listing must hand back the same state object.
  assert.equal(state, first);

  t.mock.timers.tick(5000);
  answers[2]!.reject(new Error("no sources"));
  await settle();
  assert.deepEqual([state.sources, state.sourceLoadFailed], [[], true]);

  // Starts the fourth listing, so that `stop` comes while it is under way. Its answer may neither
  // change the state nor lead to a fifth call.
  t.mock.timers.tick(5000);
  stop();
  answers[3]!.resolve({ ...list, sources: [window("late")] });
  await settle();
  t.mock.timers.tick(5000);
  assert.deepEqual([state.sources, answers.length], [[], 4]);
});
