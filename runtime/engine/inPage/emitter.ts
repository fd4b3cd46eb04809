/**
 * Keeps listeners by event name and calls them synchronously, in list order. Registration and
 * removal do not change a stored array but put a new one in the private map, so an `emit` in
 * progress finishes over the list it started with. Methods that change the list return `this` for
 * chaining.
 */
type Listener = (...parameters: unknown[]) => void;

interface Entry {
  listener: Listener;
  once: boolean;
}

/** A minimal version of Node's `EventEmitter` for sandboxed bridge scripts. */
export class Emitter {
  readonly #entries = new Map<string | symbol, Entry[]>();

  #add(name: string | symbol, entry: Entry, first = false): this {
    const present = this.#entries.get(name) ?? [];
    this.#entries.set(name, first ? [entry, ...present] : [...present, entry]);
    return this;
  }

  on(name: string | symbol, listener: Listener): this {
    return this.#add(name, { listener, once: false });
  }

  addListener(name: string | symbol, listener: Listener): this {
    return this.on(name, listener);
  }

  prependListener(name: string | symbol, listener: Listener): this {
    return this.#add(name, { listener, once: false }, true);
  }

  once(name: string | symbol, listener: Listener): this {
    return this.#add(name, { listener, once: true });
  }

  off(name: string | symbol, listener: Listener): this {
    const present = this.#entries.get(name) ?? [];
    // Only the latest registration goes: after adding a, b, a, removing a leaves a, b. An unknown
    // listener changes nothing.
    const index = present.findLastIndex((entry) => entry.listener === listener);
    if (index !== -1) this.#entries.set(name, present.toSpliced(index, 1));
    return this;
  }

  removeListener(name: string | symbol, listener: Listener): this {
    return this.off(name, listener);
  }

  removeAllListeners(name?: string | symbol): this {
    if (name === undefined) this.#entries.clear();
    else this.#entries.delete(name);
    return this;
  }

  emit(name: string | symbol, ...parameters: unknown[]): boolean {
    const entries = this.#entries.get(name) ?? [];
    for (const { listener, once } of entries) {
      // Removal comes before the call, so that an `emit` from inside the listener does not find
      // this entry again.
      if (once) this.off(name, listener);
      listener.apply(this, parameters);
    }
    return entries.length > 0;
  }

  listeners(name: string | symbol): Listener[] {
    return (this.#entries.get(name) ?? []).map(({ listener }) => listener);
  }

  listenerCount(name: string | symbol): number {
    return this.listeners(name).length;
  }

  eventNames(): (string | symbol)[] {
    // `off` can leave an empty array under a name, so names without entries are filtered out.
    return [...this.#entries].filter(([, entries]) => entries.length > 0).map(([name]) => name);
  }

  /** No-op: this emitter has no listener limit. */
  setMaxListeners(_count: number): this {
    return this;
  }
}
