/*
 * Saves the state once immediately, then passes each later change of a persisted slice or setting
 * to the debounced save. Both paths report to the same failure counter, which triggers at most one
 * warning per call of `saveEveryChange`.
 */
import { getState, subscribeState } from "../store/store.shared.ts";
import {
  getPersistableSnapshot,
  type PersistableSnapshot,
  selectPersistableValues,
} from "./persistableState.ts";
import { persistValues, persistValuesSoon } from "./persistence.ts";
import { subscribePersistedAtoms } from "./settings/settings.shared.ts";

const PERSIST_FAILURES_BEFORE_WARNING = 3;

/** Saves the state now and after every later change. */
export function saveEveryChange(onRepeatedFailure: () => void): void {
  let consecutiveFailures = 0;
  let hasWarned = false;
  function recordSave(isSaved: boolean): void {
    consecutiveFailures = isSaved ? 0 : consecutiveFailures + 1;
    if (consecutiveFailures < PERSIST_FAILURES_BEFORE_WARNING || hasWarned) return;
    hasWarned = true;
    onRepeatedFailure();
  }
  // A failure of this first save already counts towards the three.
  recordSave(persistValues(getPersistableSnapshot()));
  subscribePersistableSnapshot((snapshot) => persistValuesSoon(snapshot, recordSave));
}

/** Calls the listener only when persisted state changes. Returns an unsubscribe function. */
function subscribePersistableSnapshot(listener: (snapshot: PersistableSnapshot) => void): () => void {
  let slices = selectPersistableValues(getState());
  const undoState = subscribeState(() => {
    const next = selectPersistableValues(getState());
    // Comparing identity is enough, because the selector returns the same object until a persisted
    // field changes.
    if (next === slices) return;
    slices = next;
    listener(getPersistableSnapshot());
  });
  // Settings live in atoms outside the two slices, so they need their own subscription.
  const undoAtoms = subscribePersistedAtoms(() => listener(getPersistableSnapshot()));
  return () => {
    undoState();
    undoAtoms();
  };
}
