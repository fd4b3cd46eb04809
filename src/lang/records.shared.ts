/** Returns the record without its undefined properties, or the same object if it has none. */
export function omitUndefined<Fields extends object>(record: Fields): Fields {
  const values = Object.values(record);
  if (!values.includes(undefined)) return record;
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as Fields;
}

/** Shallow equality: the same keys, with values compared by `Object.is`. */
export function haveSameFields(left: object, right: object): boolean {
  const leftFields = Object.entries(left);
  return (
    leftFields.length === Object.keys(right).length &&
    leftFields.every(
      ([field, value]) => Object.hasOwn(right, field) && Object.is(value, right[field as keyof typeof right]),
    )
  );
}

export function haveSameItems(left: readonly unknown[], right: readonly unknown[]): boolean {
  return left.length === right.length && left.every((item, index) => item === right[index]);
}
