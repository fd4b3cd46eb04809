import assert from "node:assert/strict";
import { test } from "node:test";
import { type Calls, createCalls, type Message } from "./rpc.shared.ts";

function connectTwoEnds(offered: object): { near: Calls; sent: Message[] } {
  const sent: Message[] = [];
  const near: Calls = createCalls((message) => {
    sent.push(message);
    queueMicrotask(() => far.receive(message));
  });
  const far: Calls = createCalls((message) => queueMicrotask(() => near.receive(message)), offered);
  return { near, sent };
}

test("values, bytes and functions arrive as they were, in both directions", async () => {
  const offered = {
    echo: (...values: unknown[]) => values,
    counter: {
      count: 0,
      add(amount: number) {
        this.count += amount;
        return { count: this.count, undo: () => this.add(-amount) };
      },
    },
    each: async (items: string[], visit: (item: string, bytes: Uint8Array) => Promise<string>) =>
      Promise.all(items.map((item) => visit(item, Buffer.from(item)))),
  };
  const { near } = connectTwoEnds(offered);
  const { echo, counter, each } = await near.open<typeof offered>();

  const values = [
    undefined,
    null,
    { text: "ä\0", list: [1, undefined, [new Uint8Array([1, 2])]] },
    new Uint8Array(3),
  ];
  assert.deepEqual(await echo(...values), values);

  const { count, undo } = await counter.add(3);
  assert.equal(count, 3);
  assert.equal((await undo()).count, 0);

  const visited = await each(["a", "bc"], async (item, bytes) => `${item}${bytes.length}`);
  assert.deepEqual(visited, ["a1", "bc2"]);
});

test("a failure arrives with its name, message and code, and its stack leads to the caller", async () => {
  const offered = {
    open: () => Promise.reject(Object.assign(new TypeError("No such file"), { code: "ENOENT" })),
    leak: () => new EventTarget(),
  };
  const { near } = connectTwoEnds(offered);
  const automation = await near.open<typeof offered>();
  const callFromHere = () => automation.open();
  await assert.rejects(callFromHere, (error: NodeJS.ErrnoException) => {
    assert.deepEqual([error.name, error.message, error.code], ["TypeError", "No such file", "ENOENT"]);
    assert.match(error.stack ?? "", /callFromHere/);
    return true;
  });
  await assert.rejects(() => automation.leak(), /A EventTarget cannot be sent/);
});

test("when the other end goes, calls under way and later ones fail with the reason", async () => {
  const offered = { never: () => new Promise(() => {}) };
  const { near, sent } = connectTwoEnds(offered);
  const automation = await near.open<typeof offered>();
  const underWay = automation.never();
  near.close("The application has ended");
  await assert.rejects(underWay, /has ended/);
  const count = sent.length;
  await assert.rejects(() => automation.never(), /has ended/);
  assert.equal(sent.length, count);
});
