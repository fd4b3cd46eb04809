/**
 * Sets the entry and moves it to the map's end. If the map then has more than `limit` entries, deletes the first one
 * and returns its key.
 */
export function setWithLimit<Key, Value>(
  map: Map<Key, Value>,
  key: Key,
  value: Value,
  limit: number,
): Key | undefined {
  map.delete(key);
  map.set(key, value);
  if (map.size <= limit) return undefined;
  const oldest = map.keys().next().value!;
  map.delete(oldest);
  return oldest;
}
