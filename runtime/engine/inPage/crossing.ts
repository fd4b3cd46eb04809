/*
 * Turns values into a tree that can pass between two worlds, and back. Functions and promises stay
 * where they were made: `pack` gives out an id, and `unpack` on the other side builds a proxy or a
 * pending promise for it. Later "call", "settle" and "release" messages carry that id to the
 * `answer` of the opposite side, so the worlds need one crossing each, linked to the other's.
 */
import type { OtherWorld } from "./joinWorlds.ts";

/**
 * Passes values between the worlds like Electron's `contextBridge`: objects and arrays are copied, functions
 * are proxied, promises settle with their originals, and errors keep only their message.
 */
export interface Crossing {
  pack(value: unknown): Packed;
  unpack(packed: Packed): unknown;
  /** Handles a message from the other world's `Crossing`. Returns undefined for any other message. */
  answer(message: unknown): Packed | undefined;
}

export type Packed =
  | { kind: "value"; value: unknown }
  | { kind: "error"; message: string }
  | { kind: "function" | "promise"; id: number }
  | { kind: "list"; items: Packed[] }
  | { kind: "record"; entries: [string, Packed][] };

type Callable = (...parameters: unknown[]) => unknown;
type CrossingMessage =
  | { type: "call"; id: number; parameters: Packed[] }
  | { type: "settle"; id: number; value?: Packed; error?: Packed }
  | { type: "release"; id: number };

const MAX_DEPTH = 1000;

export function createCrossing(otherWorld: () => OtherWorld): Crossing {
  // Keyed by ids given out here, whereas `promises` is keyed by ids that the other world gave out.
  // Both worlds count from 1, so the two must not be mixed.
  const functions = new Map<number, Callable>();
  const promises = new Map<number, { resolve(value: unknown): void; reject(error: unknown): void }>();
  let lastId = 0;

  const send = (message: CrossingMessage) => otherWorld().call(message) as Packed;
  // The registry holds the id and not the proxy, which could otherwise not be collected. Until the
  // release arrives, the original stays in the other world's `functions`.
  const released = new FinalizationRegistry((id: number) => send({ type: "release", id }));

  // A function gets a new id each time it is passed, so that each proxy can be released separately.
  function packFunction(callable: Callable): number {
    lastId += 1;
    functions.set(lastId, callable);
    return lastId;
  }

  function packPromise(promise: Promise<unknown>): number {
    lastId += 1;
    // Copied, because `lastId` may have moved on when the promise settles.
    const id = lastId;
    promise.then(
      (value) => send({ type: "settle", id, value: pack(value) }),
      (error) => send({ type: "settle", id, error: pack(error) }),
    );
    return id;
  }

  function pack(value: unknown, depth = 0): Packed {
    // The outermost value has depth 0, so depth 1000 still passes and 1001 throws. A list that
    // contains itself also ends here.
    if (depth > MAX_DEPTH) {
      throw new Error(
        "Electron contextBridge recursion depth exceeded.  Nested objects deeper than 1000 are not supported.",
      );
    }
    if (typeof value === "function") return { kind: "function", id: packFunction(value as Callable) };
    if (typeof value === "symbol") throw new Error("An object could not be cloned.");
    if (typeof value !== "object" || value === null) return { kind: "value", value };
    // Promises, errors and arrays must be picked out before the tag check, which would pass them
    // on as plain values.
    if (value instanceof Promise) return { kind: "promise", id: packPromise(value) };
    if (value instanceof Error) return { kind: "error", message: value.message };
    if (Array.isArray(value)) return { kind: "list", items: value.map((item) => pack(item, depth + 1)) };
    // Built-in types (binary data, dates, maps, files) are left to Chromium's structured clone.
    if (Object.prototype.toString.call(value) !== "[object Object]") return { kind: "value", value };
    // Own enumerable members with string keys cross; an instance of a class loses the methods of
    // its prototype, and a getter is read once.
    const entries = Object.entries(value).map(([key, member]): [string, Packed] => [
      key,
      pack(member, depth + 1),
    ]);
    return { kind: "record", entries };
  }

  function unpack(packed: Packed): unknown {
    switch (packed.kind) {
      case "value":
        return packed.value;
      case "error":
        return new Error(packed.message);
      case "list":
        return packed.items.map(unpack);
      case "record":
        return Object.fromEntries(packed.entries.map(([key, member]) => [key, unpack(member)]));
      case "promise":
        return new Promise((resolve, reject) => promises.set(packed.id, { resolve, reject }));
      case "function": {
        const { id } = packed;
        const callable = (...parameters: unknown[]) =>
          unpack(send({ type: "call", id, parameters: parameters.map((parameter) => pack(parameter)) }));
        released.register(callable, id);
        return callable;
      }
    }
  }

  return {
    // Hides `depth`: with `args.map(crossing.pack)` the index would otherwise arrive as the depth.
    pack: (value) => pack(value),
    unpack,
    answer(message) {
      const request = message as CrossingMessage;
      switch (request.type) {
        case "call": {
          const callable = functions.get(request.id);
          if (!callable) throw new Error("The proxied function has been released");
          // Called without a receiver, so a method that relies on `this` does not find its object.
          return pack(callable(...request.parameters.map(unpack)));
        }
        case "settle": {
          const promise = promises.get(request.id);
          promises.delete(request.id);
          // A packed error is an object and thus truthy, even for a rejection with undefined.
          if (request.error) promise?.reject(unpack(request.error));
          else promise?.resolve(request.value && unpack(request.value));
          // Not a bare undefined, which would mean that the message was not for this crossing.
          return { kind: "value", value: undefined };
        }
        case "release":
          functions.delete(request.id);
          return { kind: "value", value: undefined };
        default:
          return undefined;
      }
    },
  };
}
