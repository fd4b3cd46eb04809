/** Returns the record without its undefined properties, or the same object if it has none. */
export function omitUndefined<Fields extends object>(record: Fields): Fields {
  const kept: Partial<Fields> = {};
  let isComplete = true;
  for (const field in record) {
    if (record[field] === undefined) isComplete = false;
    else kept[field] = record[field];
  }
  return isComplete ? record : (kept as Fields);
}

/** Shallow equality: the same keys, with values compared by `Object.is`. */
export function haveSameFields(left: object, right: object): boolean {
  const fields = Object.keys(left) as (keyof typeof left)[];
  return (
    fields.length === Object.keys(right).length &&
    fields.every((field) => Object.hasOwn(right, field) && Object.is(left[field], right[field]))
  );
}

export function haveSameItems(left: readonly unknown[], right: readonly unknown[]): boolean {
  return left.length === right.length && left.every((item, index) => item === right[index]);
}
