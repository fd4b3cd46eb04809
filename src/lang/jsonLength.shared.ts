/**
 * True if `value` can be written as JSON of at most `maxLength` characters. Stops serializing once the limit is
 * exceeded, because a small message with shared references or a typed array can expand to a huge JSON string.
 */
export function isJsonWithin(value: unknown, maxLength: number): boolean {
  let leastLength = 0;
  const count = function (this: unknown, key: string, item: unknown) {
    // Array indices are passed as keys too, but do not appear in the JSON. Nor do keys without a value.
    const hasKey = item !== undefined && !Array.isArray(this);
    leastLength += 1 + (hasKey ? key.length : 0) + getLeastLength(item);
    if (leastLength > maxLength) throw new RangeError("The JSON is too long");
    return item;
  };
  try {
    return JSON.stringify(value, count).length <= maxLength;
  } catch {
    return false;
  }
}

function getLeastLength(value: unknown): number {
  if (typeof value === "string" || value instanceof String) return value.length;
  return ArrayBuffer.isView(value) ? value.byteLength : 0;
}
