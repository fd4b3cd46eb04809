import type { Undo } from "../../lang/undo.shared.ts";

export function listenToWindow<Name extends keyof WindowEventMap>(
  name: Name,
  listener: (event: WindowEventMap[Name]) => void,
): Undo {
  addEventListener(name, listener);
  return () => removeEventListener(name, listener);
}
