import { tryParseJson } from "../lang/values.shared.ts";
import { isSensitiveObjectFieldName } from "./sensitiveNames.shared.ts";
import { scrubString } from "./textScrubbing.shared.ts";

const MAX_DEPTH = 6;
const MAX_STACK_FRAME_DEPTH = 10;
const MAX_ELEMENTS = 100;
const MAX_INHERITANCE_LEVELS = 10;

/** Path to the stack frames in an error report, which may nest deeper than other values. */
const STACK_FRAME_PATH = ["exception", "values", Number, "stacktrace", "frames", Number];

interface Walk {
  readonly seen: Set<object>;
  /** Keep scalar fields such as `tokenCount` and `sessionStatus`, whose names only look sensitive. */
  readonly keepsDiagnostics: boolean;
}

const SAFE_DIAGNOSTIC_FIELD_SUFFIX = /(?:count|length|status|type)$/i;

/** Returns how many segments of `STACK_FRAME_PATH` match after `segment`. A full match is never reset. */
function advanceOnStackFramePath(matched: number, segment: string | number): number {
  if (matched === STACK_FRAME_PATH.length) return matched;
  const expected = STACK_FRAME_PATH[matched];
  if (expected === Number ? typeof segment === "number" : segment === expected) return matched + 1;
  return segment === STACK_FRAME_PATH[0] ? 1 : 0;
}

function scrubValue(value: unknown, depth: number, walk: Walk, framePath = 0): unknown {
  if (depth > (framePath === STACK_FRAME_PATH.length ? MAX_STACK_FRAME_DEPTH : MAX_DEPTH)) {
    return "[truncated]";
  }
  if (typeof value === "string") return scrubString(value);
  if (typeof value === "function") return "[function]";
  if (typeof value !== "object" || value === null) return value;

  if (walk.seen.has(value)) return "[circular]";
  walk.seen.add(value);
  try {
    return Array.isArray(value)
      ? scrubArray(value, depth, walk, framePath)
      : scrubInspectableValue(value, depth, walk, framePath);
  } catch {
    return "[uninspectable]";
  }
}

function scrubArray(array: unknown[], depth: number, walk: Walk, framePath: number): unknown[] {
  const length = Math.min(array.length, MAX_ELEMENTS);
  const scrubbed = new Array<unknown>(length);
  for (let index = 0; index < length; index += 1) {
    const property = Object.getOwnPropertyDescriptor(array, index);
    if (!property) continue;
    scrubbed[index] = scrubValue(
      dataOf(property),
      depth + 1,
      walk,
      advanceOnStackFramePath(framePath, index),
    );
  }
  return scrubbed;
}

function scrubInspectableValue(record: object, depth: number, walk: Walk, framePath: number): object {
  const entries: [string, unknown][] = [];
  for (const key of firstKeys(record)) {
    const value = readDataProperty(record, key);
    entries.push([key, scrubField(key, value, depth + 1, walk, framePath)]);
  }
  // Unlike assignment, `Object.fromEntries` treats a "__proto__" key as an ordinary property.
  return Object.fromEntries(entries);
}

function scrubField(key: string, value: unknown, depth: number, walk: Walk, framePath: number): unknown {
  const isScalar = typeof value !== "object" || value === null;
  if (walk.keepsDiagnostics && isScalar && SAFE_DIAGNOSTIC_FIELD_SUFFIX.test(key)) {
    return scrubValue(value, 0, walk);
  }
  if (isSensitiveObjectFieldName(key)) return "[redacted]";
  return scrubValue(value, depth, walk, advanceOnStackFramePath(framePath, key));
}

/** Avoids `Object.keys` on typed arrays, where it would create a string for every index. */
function firstKeys(record: object): string[] {
  if (ArrayBuffer.isView(record) && "length" in record) {
    return Array.from({ length: Math.min(Number(record.length), MAX_ELEMENTS) }, (_, index) => String(index));
  }
  return Object.keys(record).slice(0, MAX_ELEMENTS);
}

let builtInGetters: Set<unknown> | undefined;

/**
 * True for built-in getters that are safe to call because they run no app or page code. Newer V8 versions
 * expose an error's `stack` as an accessor, and a `DOMException`'s name, message and code are accessors too.
 */
function isBuiltInGetter(getter: () => unknown): boolean {
  // Found on first use: the first `Error` of a bridge script makes V8 parse the whole script again.
  builtInGetters ??= new Set(
    [
      Object.getOwnPropertyDescriptor(new Error(), "stack"),
      ...["name", "message", "code"].map((key) =>
        Object.getOwnPropertyDescriptor(DOMException.prototype, key),
      ),
    ].flatMap((property) => property?.get ?? []),
  );
  return builtInGetters.has(getter);
}

function dataOf(property: PropertyDescriptor): unknown {
  return "value" in property ? property.value : "[accessor]";
}

function readDataProperty(value: object, key: string, { inherited = false } = {}): unknown {
  let holder: object | null = value;
  for (let level = 0; holder && level < (inherited ? MAX_INHERITANCE_LEVELS : 1); level += 1) {
    const property = Object.getOwnPropertyDescriptor(holder, key);
    if (property?.get && inherited && isBuiltInGetter(property.get)) return property.get.call(value);
    if (property) return dataOf(property);
    holder = Object.getPrototypeOf(holder);
  }
  return undefined;
}

export function sanitizeValueForLog(value: unknown): unknown {
  return scrubValue(value, 1, { seen: new Set(), keepsDiagnostics: false });
}

export function sanitizeUrlForLog(url: unknown): unknown {
  return sanitizeValueForLog(url);
}

/** Like `sanitizeValueForLog`, but keeps count and status fields. A JSON string stays valid JSON. */
export function sanitizeValueForConsole(value: unknown): unknown {
  const parsed = typeof value === "string" ? parseJsonText(value) : undefined;
  const scrubbed = scrubValue(parsed ?? value, 1, { seen: new Set(), keepsDiagnostics: true });
  return parsed === undefined ? scrubbed : JSON.stringify(scrubbed);
}

/** Checks the shape before parsing, because most strings that start with "[" are "[scope] message". */
function parseJsonText(text: string): unknown {
  const mayBeJson =
    /^\s*(?:\{\s*["}]|\[\s*[\][{"\dtfn-])/.test(text) && /[\]}]/.test(text.trimEnd().slice(-1));
  return mayBeJson ? tryParseJson(text) : undefined;
}

/** Returns an error's scrubbed name, message, stack and codes. Drops `cause` and all other fields. */
export function sanitizeErrorForLog(error: unknown): unknown {
  try {
    if (!(error instanceof Error)) return sanitizeValueForLog(error);
    const fields = ["name", "message", "stack", "code", "errno"];
    return sanitizeErrorReportEvent(
      Object.fromEntries(fields.map((key) => [key, readDataProperty(error, key, { inherited: true })])),
    );
  } catch {
    return "[uninspectable]";
  }
}

export function sanitizeErrorReportEvent(event: unknown): object {
  const scrubbed = scrubValue(event, 0, { seen: new Set(), keepsDiagnostics: false });
  return typeof scrubbed === "object" && scrubbed !== null ? scrubbed : {};
}
