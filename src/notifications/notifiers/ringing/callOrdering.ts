const MAX_RETIRED_GENERATIONS = 4;

/**
 * The service numbers the call events of a workspace. `revision` counts within a `generation`, which changes
 * when the service starts over.
 */
export interface CallOrdering {
  readonly generation?: string;
  readonly revision?: number;
}

export interface OrderingVerdict {
  /** False if a newer event has been seen. */
  readonly apply: boolean;
  /** True if everything known from earlier events is void. */
  readonly reset: boolean;
}

const APPLY: OrderingVerdict = { apply: true, reset: false };
const RESET: OrderingVerdict = { apply: true, reset: true };
const IGNORE: OrderingVerdict = { apply: false, reset: false };

/** Recognises call events that arrive late or twice. */
export class CallOrderingTracker {
  #generation: string | undefined;
  #revision = -1;
  #retiredGenerations: string[] = [];

  /** `allowEqual` is for snapshots, which describe the state after an event that may have been seen. */
  advance({ generation, revision }: CallOrdering, allowEqual = false): OrderingVerdict {
    if (generation === undefined || revision === undefined) return APPLY;
    if (this.#retiredGenerations.includes(generation)) return IGNORE;
    if (generation !== this.#generation) {
      const previous = this.#generation;
      if (previous !== undefined) {
        this.#retiredGenerations = [...this.#retiredGenerations, previous].slice(-MAX_RETIRED_GENERATIONS);
      }
      this.#generation = generation;
      this.#revision = revision;
      return previous === undefined ? APPLY : RESET;
    }
    if (revision < this.#revision || (revision === this.#revision && !allowEqual)) return IGNORE;
    this.#revision = revision;
    return APPLY;
  }

  reset(): void {
    this.#generation = undefined;
    this.#revision = -1;
    this.#retiredGenerations = [];
  }
}
