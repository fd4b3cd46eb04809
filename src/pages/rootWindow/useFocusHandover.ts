import { type RefObject, useLayoutEffect } from "react";

/**
 * When a list item is removed with the focus in it, moves the focus to the same control of the next item, or to
 * the button after the list. Otherwise a keyboard user would have to start again at the top of the window.
 */
export function useFocusHandover(item: RefObject<HTMLElement | null>, control: string): void {
  useLayoutEffect(() => {
    const removed = item.current!;
    return () => {
      if (!removed.querySelector(":focus-visible")) return;
      const neighbour = removed.nextElementSibling ?? removed.previousElementSibling;
      const buttonAfterList = removed.parentElement!.nextElementSibling as HTMLElement;
      (neighbour?.querySelector<HTMLElement>(control) ?? buttonAfterList).focus();
    };
  }, [item, control]);
}
