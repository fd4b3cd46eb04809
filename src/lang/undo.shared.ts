/** Reverses a registration. Every function that registers something returns one. */
export type Undo = () => void;

/** Combines several undos into one that runs them in reverse order. */
export function combineUndos(...undos: readonly Undo[]): Undo {
  return () => {
    for (const undo of undos.toReversed()) undo();
  };
}
