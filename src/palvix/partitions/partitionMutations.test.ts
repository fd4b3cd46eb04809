import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { createPartitionMutationQueue } from "./partitionMutations.ts";

test("orders mutations per partition and around all-partitions ones, even after a failure", async () => {
  const queue = createPartitionMutationQueue();
  const running = new Map<string, PromiseWithResolvers<void>>();
  const hold = (name: string) => () => running.set(name, Promise.withResolvers()).get(name)!.promise;
  const failure = assert.rejects(queue.runWorkspacePartitionMutation("p", hold("p1")), /p1/);
  void queue.runWorkspacePartitionMutation("p", hold("p2"));
  void queue.runWorkspacePartitionMutation("q", hold("q"));
  void queue.runAllWorkspacePartitionsMutation(hold("all"));
  void queue.runWorkspacePartitionMutation("r", hold("r"));

  for (const expected of [["p1", "q"], ["q", "p2"], ["p2"], ["all"], ["r"]]) {
    await settle();
    assert.deepEqual([...running.keys()], expected);
    const [name] = expected as [string];
    if (name === "p1") running.get(name)!.reject(new Error(name));
    else running.get(name)!.resolve();
    running.delete(name);
  }
  await failure;
});

test("a partition stays admitted until a later all-partitions mutation has succeeded", async () => {
  const queue = createPartitionMutationQueue();
  const touch = (partition: string) => queue.runWorkspacePartitionMutation(partition, async () => {});
  const listAdmitted = () => queue.runAllWorkspacePartitionsMutation(async (admitted) => admitted);
  await touch("before");
  await assert.rejects(queue.runAllWorkspacePartitionsMutation(() => Promise.reject(new Error())));
  const first = listAdmitted();
  await touch("behind");
  assert.deepEqual(await first, ["before", "behind"]);
  assert.deepEqual(await listAdmitted(), ["behind"]);
  assert.deepEqual(await listAdmitted(), []);
});
