/** Faults that the clip recorder can simulate, to see how the desktop application copes. */
export type Misbehaviour = "ignore-stop" | "save-for-ever" | "fail-upload";

const active = new Set<Misbehaviour>();

export const isMisbehaving = (kind: Misbehaviour) => active.has(kind);

/** Returns whether it is on now. */
export function toggleMisbehaviour(kind: Misbehaviour): boolean {
  if (!active.delete(kind)) active.add(kind);
  return active.has(kind);
}
