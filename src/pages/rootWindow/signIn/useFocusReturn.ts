import { useEffect, useRef } from "react";
import { listenToWindow } from "../../kit/windowEvents.ts";

/**
 * A control loses the focus when it is disabled. Once `isBusy` ends, this gives the focus back to the control
 * that had it last before, unless the user has moved it elsewhere.
 */
export function useFocusReturn(isBusy: boolean): void {
  const lastFocused = useRef<EventTarget>(null);
  useEffect(() => {
    if (isBusy) return;
    const { activeElement, body } = document;
    if (activeElement === body && lastFocused.current instanceof HTMLElement) lastFocused.current.focus();
    return listenToWindow("focusin", ({ target }) => {
      lastFocused.current = target;
    });
  }, [isBusy]);
}
