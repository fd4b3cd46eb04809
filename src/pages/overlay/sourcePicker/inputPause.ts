import { useLayoutEffect } from "react";
import { combineUndos, type Undo } from "../../../lang/undo.shared.ts";
import { listenToWindow } from "../../kit/windowEvents.ts";

const INPUT_PAUSE_MS = 500;

const INPUT_EVENTS = ["pointerdown", "mousedown", "click", "dblclick", "keydown"] as const;

/** Ignores clicks and keys for half a second. Each one starts the time again, so that a series is ignored as a whole. */
function pauseInput(): Undo {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const start = () => {
    clearTimeout(timer);
    timer = setTimeout(stop, INPUT_PAUSE_MS);
  };
  const ignore = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    start();
  };
  const stop = combineUndos(
    () => clearTimeout(timer),
    ...INPUT_EVENTS.map((name) => listenToWindow(name, ignore, { capture: true })),
  );
  start();
  return stop;
}

/**
 * Pauses input when the picker opens, and again when it has preselected a source, which enables "Share". The user may
 * have meant the click or key for the page behind the picker.
 */
export function useInputPause(hasPreselection: boolean): void {
  useLayoutEffect(pauseInput, []);
  useLayoutEffect(() => (hasPreselection ? pauseInput() : undefined), [hasPreselection]);
}
