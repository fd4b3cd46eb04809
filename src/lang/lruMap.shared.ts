/** A map that drops its least recently used entry when it exceeds `capacity`. Iterates from oldest to newest. */
export class LruMap<Key, Value> {
  readonly #entries = new Map<Key, Value>();
  readonly #capacity: number;

  constructor(capacity: number) {
    this.#capacity = capacity;
  }

  /** Does not count as a use. */
  get(key: Key): Value | undefined {
    return this.#entries.get(key);
  }

  /** Marks the entry as the most recently used. Returns the key of the entry that it displaced, if any. */
  set(key: Key, value: Value): Key | undefined {
    this.#entries.delete(key);
    this.#entries.set(key, value);
    if (this.#entries.size <= this.#capacity) return undefined;
    const oldest = this.#entries.keys().next().value!;
    this.#entries.delete(oldest);
    return oldest;
  }

  delete(key: Key): void {
    this.#entries.delete(key);
  }

  clear(): void {
    this.#entries.clear();
  }
}
