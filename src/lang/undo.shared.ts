/** What every registration returns. */
export type Undo = () => void;

/** One undo for several registrations. The last one made is undone first. */
export function combineUndos(...undos: readonly Undo[]): Undo {
  return () => {
    for (const undo of undos.toReversed()) undo();
  };
}
