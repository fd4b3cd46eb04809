import { useLayoutEffect } from "react";
import { combineUndos, type Undo } from "../../../lang/undo.shared.ts";
import { listenToWindow } from "../../kit/windowEvents.ts";

const INPUT_PAUSE_MS = 500;

const INPUT_EVENTS = ["pointerdown", "mousedown", "click", "dblclick", "keydown"] as const;

function ignoreInput(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

function pauseInput(): Undo {
  const resume = combineUndos(
    ...INPUT_EVENTS.map((name) => listenToWindow(name, ignoreInput, { capture: true })),
  );
  const timer = setTimeout(resume, INPUT_PAUSE_MS);
  return combineUndos(resume, () => clearTimeout(timer));
}

/**
 * Ignores clicks and keys for a moment when the picker opens, and again when it has preselected a source, which
 * enables "Share". The user may have meant them for the page behind the picker.
 */
export function useInputPause(hasPreselection: boolean): void {
  useLayoutEffect(pauseInput, []);
  useLayoutEffect(() => (hasPreselection ? pauseInput() : undefined), [hasPreselection]);
}
