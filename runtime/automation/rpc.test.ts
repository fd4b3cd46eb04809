/*
 * Tests `createCalls` with two instances in one process, where each one's messages are handed to
 * the other. Every test gets such a pair from `connectPair`, opens the server's API through the
 * client and checks what arrives there. Together they cover round trips of values and functions,
 * failures on the remote side, and closing.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type Calls, createCalls, type Message } from "./rpc.shared.ts";

function connectPair(api: object): { client: Calls; sent: Message[] } {
  const sent: Message[] = [];
  const client: Calls = createCalls((message) => {
    sent.push(message);
    // `server` is declared further down, which works because this runs only once a message is
    // sent. The microtask makes delivery asynchronous, as on a real channel, and keeps the order.
    queueMicrotask(() => server.receive(message));
  });
  const server: Calls = createCalls((message) => queueMicrotask(() => client.receive(message)), api);
  return { client, sent };
}

test("passes values, bytes and functions in both directions", async () => {
  const api = {
    echo: (...values: unknown[]) => values,
    counter: {
      count: 0,
      // `this` is the counter only because `pack` applies a function to the object that it was
      // found in. `undo` is itself sent as a function, so calling it is a second remote call: 0 +
      // 3 - 3 = 0.
      add(amount: number) {
        this.count += amount;
        return { count: this.count, undo: () => this.add(-amount) };
      },
    },
    each: async (items: string[], visit: (item: string, bytes: Uint8Array) => Promise<string>) =>
      Promise.all(items.map((item) => visit(item, Buffer.from(item)))),
  };
  const { client } = connectPair(api);
  const { echo, counter, each } = await client.open<typeof api>();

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

test("rejects with the remote error's name, message and code, and with the caller's stack", async () => {
  const api = {
    open: () => Promise.reject(Object.assign(new TypeError("No such file"), { code: "ENOENT" })),
    // An `EventTarget` is neither a plain object nor an array, so packing the reply throws. The
    // caller must then get that error instead of waiting forever.
    leak: () => new EventTarget(),
  };
  const { client } = connectPair(api);
  const automation = await client.open<typeof api>();
  // The name of this function is what the test looks for in the stack.
  const callFromHere = () => automation.open();
  await assert.rejects(callFromHere, (error: NodeJS.ErrnoException) => {
    assert.deepEqual([error.name, error.message, error.code], ["TypeError", "No such file", "ENOENT"]);
    assert.match(error.stack ?? "", /callFromHere/);
    return true;
  });
  await assert.rejects(() => automation.leak(), /A EventTarget cannot be sent/);
});

test("close rejects pending and later calls with the reason", async () => {
  const api = { never: () => new Promise(() => {}) };
  const { client, sent } = connectPair(api);
  const automation = await client.open<typeof api>();
  const pending = automation.never();
  client.close("The application has exited");
  await assert.rejects(pending, /has exited/);
  // The client has sent two messages by now, for `open` and `never`. A call after `close` must
  // fail without sending a third.
  const count = sent.length;
  await assert.rejects(() => automation.never(), /has exited/);
  assert.equal(sent.length, count);
});
