/**
 * Serialises IPC values to text with `structuredClone` semantics: binary data, dates, maps, undefined
 * properties, errors and circular references survive, and functions throw. Plain JSON takes a fast path.
 */
export interface Cloner {
  /**
   * Throws if any part of the value cannot be cloned.
   */
  pack(value: unknown): string;
  /**
   * Accepts only text made by `pack`, whose first character tells the two formats apart.
   */
  unpack(text: string): unknown;
}

/** Injected because Node and Chromium have different native base64 APIs. */
export interface Base64 {
  encode(bytes: Uint8Array): string;
  /**
   * The array must span its whole `buffer`, because `untag` takes the buffer and ignores the
   * offset.
   */
  decode(text: string): Uint8Array<ArrayBuffer>;
}

const JSON_MARK = "j";
const TAGGED_MARK = "t";
/**
 * Data nested deeper than this is still sent, but in the tagged format.
 */
const MAX_JSON_DEPTH = 100;
const REFUSED = "An object could not be cloned.";

/**
 * `tag` finds a view's name here and `untag` finds the constructor by that name, so both sides
 * need the same entries.
 */
const VIEWS = {
  Int8Array,
  Uint8Array,
  Uint8ClampedArray,
  Int16Array,
  Uint16Array,
  Int32Array,
  Uint32Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
  DataView,
} as const;

/**
 * An error with a name outside this list is rebuilt as a plain `Error`.
 */
const ERRORS = { Error, EvalError, RangeError, ReferenceError, SyntaxError, TypeError, URIError } as const;

export function createCloner(base64: Base64): Cloner {
  return {
    pack(value) {
      // Taken only if JSON loses nothing: `{ a: 1 }` becomes `j{"a":1}`.
      if (isJson(value, 0)) return JSON_MARK + JSON.stringify(value);
      let clone: unknown;
      try {
        // Cloning first rejects functions and strips class prototypes, so `tag` sees only built-in
        // types and plain objects.
        clone = structuredClone(value);
      } catch {
        throw new Error(REFUSED);
      }
      return TAGGED_MARK + JSON.stringify(tag(clone, new Map(), base64));
    },
    unpack(text) {
      const value = JSON.parse(text.slice(1));
      return text.startsWith(JSON_MARK) ? value : untag(value, [], base64);
    },
  };
}

function isJson(value: unknown, depth: number): boolean {
  if (value === null || typeof value === "string" || typeof value === "boolean") return true;
  // JSON would turn NaN and the infinities into null, and -0 into 0.
  if (typeof value === "number") return Number.isFinite(value) && !Object.is(value, -0);
  // The depth limit also catches circular references.
  if (typeof value !== "object" || depth > MAX_JSON_DEPTH) return false;
  if (Array.isArray(value)) {
    // An index loop also visits holes, which read as undefined and fail the test. `every` would
    // skip them, and JSON would turn them into null.
    for (let index = 0; index < value.length; index += 1) {
      if (!isJson(value[index], depth + 1)) return false;
    }
    return true;
  }
  // Sends dates, maps, class instances and objects without a prototype down the tagged path.
  if (Object.getPrototypeOf(value) !== Object.prototype) return false;
  return Object.values(value).every((member) => isJson(member, depth + 1));
}

/** A JSON primitive, or an array whose first item names the value's type. */
type Tagged = null | string | boolean | number | [kind: string, ...rest: unknown[]];

/**
 * Real arrays get a "list" tag, so an array in the output is always a tagged value: `[undefined,
 * 1]` becomes `["list", ["undefined"], 1]`.
 */
function tag(value: unknown, seen: Map<object, number>, base64: Base64): Tagged {
  if (value === undefined) return ["undefined"];
  if (value === null || typeof value === "string" || typeof value === "boolean") return value;
  if (typeof value === "number") {
    // -0 needs its own case because a template string prints it as "0". `Number("-0")` restores
    // the sign.
    return Number.isFinite(value) && !Object.is(value, -0)
      ? value
      : ["number", Object.is(value, -0) ? "-0" : `${value}`];
  }
  if (typeof value === "bigint") return ["bigint", String(value)];
  if (typeof value !== "object") throw new Error(REFUSED);

  // Objects are numbered in the order they are met. An object whose property `itself` points back
  // to it becomes `["record", "itself", ["seen", 0]]`.
  const earlier = seen.get(value);
  if (earlier !== undefined) return ["seen", earlier];
  // Must happen before the members are visited, or a circular reference would recurse without end.
  // The size is read before the insertion, so numbering starts at 0.
  seen.set(value, seen.size);
  const inner = (member: unknown) => tag(member, seen, base64);

  if (Array.isArray(value)) return ["list", ...Array.from(value, inner)];
  if (value instanceof Date) return ["date", value.getTime()];
  if (value instanceof RegExp) return ["pattern", value.source, value.flags];
  // Flattening one level alternates keys and values: a map from 1 to `{ a: 2 }` becomes `["map",
  // 1, ["record", "a", 2]]`.
  if (value instanceof Map) return ["map", ...Array.from(value).flat().map(inner)];
  if (value instanceof Set) return ["set", ...Array.from(value, inner)];
  if (value instanceof ArrayBuffer) return ["buffer", base64.encode(new Uint8Array(value))];
  if (ArrayBuffer.isView(value)) {
    const kind = Object.keys(VIEWS).find((name) => value instanceof VIEWS[name as keyof typeof VIEWS]);
    if (!kind) throw new Error(REFUSED);
    // Encodes only the bytes that the view covers, not the rest of its buffer.
    return ["view", kind, base64.encode(new Uint8Array(value.buffer, value.byteOffset, value.byteLength))];
  }
  if (value instanceof Error) return ["error", value.name, value.message, value.stack ?? ""];
  if (value instanceof Number || value instanceof String || value instanceof Boolean) {
    // The wrapped primitive takes no number of its own, so both sides keep counting alike.
    return ["boxed", inner(value.valueOf())];
  }
  // Other cloneable objects, such as files, images and streams, cannot be sent to another process.
  if (Object.prototype.toString.call(value) !== "[object Object]") throw new Error(REFUSED);
  // Keys stay plain strings and only the members are tagged, so `untag` reads the items in pairs.
  return ["record", ...Object.entries(value).flatMap(([key, member]) => [key, inner(member)])];
}

/**
 * Reverses `tag`. `seen` must grow in the same order as the numbers given there, so each new
 * object kind has to call `enter` exactly once, and before its members are decoded.
 */
function untag(tagged: unknown, seen: object[], base64: Base64): unknown {
  if (!Array.isArray(tagged)) return tagged;
  const [kind, ...rest] = tagged;
  const inner = (member: unknown) => untag(member, seen, base64);
  // Register a container before decoding its members, so that they can refer back to it.
  const enter = <T extends object>(value: T): T => {
    seen.push(value);
    return value;
  };
  switch (kind) {
    case "undefined":
      return undefined;
    case "number":
      return Number(rest[0]);
    case "bigint":
      return BigInt(rest[0]);
    case "seen":
      // May return a container that is still being filled, which is how a cycle closes.
      return seen[rest[0]];
    case "list": {
      const list = enter([] as unknown[]);
      for (const item of rest) list.push(inner(item));
      return list;
    }
    case "record": {
      const record = enter({} as Record<string, unknown>);
      for (let index = 0; index < rest.length; index += 2) {
        // Define instead of assigning, so that "__proto__" becomes an ordinary property.
        const member = {
          value: inner(rest[index + 1]),
          enumerable: true,
          writable: true,
          configurable: true,
        };
        Object.defineProperty(record, rest[index], member);
      }
      return record;
    }
    case "map": {
      const map = enter(new Map());
      for (let index = 0; index < rest.length; index += 2)
        map.set(inner(rest[index]), inner(rest[index + 1]));
      return map;
    }
    case "set": {
      const set = enter(new Set());
      for (const item of rest) set.add(inner(item));
      return set;
    }
    case "date":
      // An invalid date has the time NaN, which JSON writes as null. Passing null to `Date` would
      // give the epoch instead.
      return enter(new Date(rest[0] ?? Number.NaN));
    case "pattern":
      return enter(new RegExp(rest[0], rest[1]));
    case "buffer":
      return enter(base64.decode(rest[0]).buffer);
    case "view": {
      // The decoded buffer holds just the view's bytes, so the new view starts at offset 0 and
      // covers all of it.
      const View = VIEWS[rest[0] as keyof typeof VIEWS] as new (buffer: ArrayBuffer) => ArrayBufferView;
      return enter(new View(base64.decode(rest[1]).buffer));
    }
    case "error": {
      const [name, message, stack] = rest;
      // The constructor restores the prototype, so `instanceof TypeError` holds on the receiving
      // side.
      const error = new (ERRORS[name as keyof typeof ERRORS] ?? Error)(message);
      // Replaces the stack captured here with the sender's.
      return enter(
        Object.defineProperty(error, "stack", { value: stack, writable: true, configurable: true }),
      );
    }
    case "boxed":
      // `Object(5)` creates a `Number` object, and strings and booleans are wrapped likewise.
      return enter(Object(inner(rest[0])));
    default:
      throw new Error(`Unknown kind of value: ${kind}`);
  }
}
