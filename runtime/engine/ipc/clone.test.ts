/*
 * Packs and unpacks values within one process to check what the cloner preserves, changes and
 * refuses. No page is involved, so failures here point to the format itself.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createCloner } from "./clone.shared.ts";

const cloner = createCloner({
  encode: (bytes) => Buffer.from(bytes).toString("base64"),
  decode: (text) => new Uint8Array(Buffer.from(text, "base64")),
});

const clone = (value: unknown) => cloner.unpack(cloner.pack(value));

test("preserves circular and shared references", () => {
  const shared = { a: 1 };
  const value: Record<string, unknown> = {
    first: shared,
    list: [shared, new Date(3), undefined],
    second: shared,
  };
  // The cycle exceeds the JSON depth limit, so the value takes the tagged path.
  value.itself = value;
  const copy = clone(value) as { itself: unknown; first: object; second: object; list: unknown[] };
  assert.equal(copy.itself, copy);
  assert.equal(copy.first, copy.second);
  assert.equal(copy.list[0], copy.first);
  assert.deepEqual(copy.list[1], new Date(3));
});

test("drops class prototypes, keeps an error's type and message, and rejects functions", () => {
  class Point {
    x = 1;
  }
  // The instance comes back as a plain object with its own fields.
  assert.deepEqual(clone([new Point(), undefined]), [{ x: 1 }, undefined]);
  const error = clone(new TypeError("wrong")) as Error;
  assert.deepEqual([error instanceof TypeError, error.message], [true, "wrong"]);
  assert.throws(() => cloner.pack({ deep: [() => 1] }), /could not be cloned/);
});

test("treats __proto__ as an ordinary property", () => {
  // `JSON.parse` creates an own property named `__proto__`, whereas an object literal would set
  // the prototype.
  const value = JSON.parse('{ "__proto__": { "a": 1 } }');
  // An undefined member rules out the JSON fast path, so `untag` has to rebuild the property.
  value.gone = undefined;
  const copy = clone(value) as object;
  assert.deepEqual(Object.keys(copy), ["__proto__", "gone"]);
  assert.equal(Object.getPrototypeOf(copy), Object.prototype);
});
