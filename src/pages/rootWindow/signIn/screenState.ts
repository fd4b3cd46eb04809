import { type Atom, atom } from "jotai/vanilla";
import { desktopStore } from "../../../store/store.shared.ts";

export interface ScreenState<State> {
  /** For `useAtomValue`. */
  readonly atom: Atom<State>;
  get(): State;
  update(changes: Partial<State>): void;
}

/** State that lives outside React, so that code after an `await` reads the current values. */
export function createScreenState<State extends object>(initial: State): ScreenState<State> {
  const stateAtom = atom(initial);
  return {
    atom: stateAtom,
    get: () => desktopStore.get(stateAtom),
    update: (changes) => desktopStore.set(stateAtom, { ...desktopStore.get(stateAtom), ...changes }),
  };
}
