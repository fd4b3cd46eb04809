import type { WebContents } from "electron";
import type { Undo } from "../../lang/undo.shared.ts";
import { onDocumentGone } from "../../workspaceContents/documentLifetimes.ts";
import type { ActiveCallState } from "./islandProtocol.shared.ts";

export interface LiveCall {
  readonly page: WebContents;
  readonly state: ActiveCallState;
}

interface Entry {
  state: ActiveCallState;
  readonly unwatch: Undo;
}

/**
 * The calls that hosted pages take part in, in the order in which they began. The native controls act on the
 * latest, and return to the one before when it ends.
 */
export class LiveCalls {
  readonly #entries = new Map<WebContents, Entry>();
  readonly #onChange: (isOtherCall: boolean) => void;

  /** `onChange` is called when the latest call changes. */
  constructor(onChange: (isOtherCall: boolean) => void) {
    this.#onChange = onChange;
  }

  get latest(): LiveCall | undefined {
    const last = [...this.#entries].at(-1);
    return last && { page: last[0], state: last[1].state };
  }

  set(page: WebContents, state: ActiveCallState): void {
    this.#change(page, () => {
      const entry = this.#entries.get(page);
      if (entry) entry.state = state;
      else this.#entries.set(page, { state, unwatch: onDocumentGone(page, () => this.end(page)) });
    });
  }

  end(page: WebContents): void {
    this.#change(page, () => {
      this.#entries.get(page)?.unwatch();
      this.#entries.delete(page);
    });
  }

  clear(): void {
    for (const { unwatch } of this.#entries.values()) unwatch();
    this.#entries.clear();
  }

  #change(page: WebContents, change: () => void): void {
    const before = this.latest;
    change();
    const after = this.latest;
    if (before?.page !== page && after?.page !== page) return;
    this.#onChange(before?.page !== after?.page || before?.state.meetingHash !== after?.state.meetingHash);
  }
}
