/** Remembers the latest ids, so that an item that arrives twice is handled once. */
export class RecentIds<Id> {
  readonly #limit: number;
  readonly #ids = new Set<Id>();

  constructor(limit: number) {
    this.#limit = limit;
  }

  /** Returns false if the id was claimed before. */
  claim(id: Id): boolean {
    if (this.#ids.has(id)) return false;
    this.#ids.add(id);
    if (this.#ids.size > this.#limit) this.#ids.delete(this.#ids.values().next().value!);
    return true;
  }

  clear(): void {
    this.#ids.clear();
  }
}
