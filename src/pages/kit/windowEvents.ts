/*
 * Adds a window listener and returns the function that removes it, using the same options because
 * removal must match `capture`.
 */
import type { Undo } from "../../lang/undo.shared.ts";

export function listenToWindow<Name extends keyof WindowEventMap>(
  name: Name,
  listener: (event: WindowEventMap[Name]) => void,
  options?: EventListenerOptions,
): Undo {
  addEventListener(name, listener, options);
  return () => removeEventListener(name, listener, options);
}
