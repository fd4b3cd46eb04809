import { type RefObject, useLayoutEffect } from "react";

/**
 * When a list item is removed with the focus in it, moves the focus to the same button of the next item, or to
 * the button after the list. Otherwise a keyboard user would have to start again at the top of the window.
 */
export function useFocusHandover(item: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const removed = item.current!;
    return () => {
      const index = listButtons(removed).findIndex((button) => button.matches(":focus-visible"));
      if (index === -1) return;
      const neighbour = removed.nextElementSibling ?? removed.previousElementSibling;
      const buttonAfterList = removed.parentElement!.nextElementSibling as HTMLElement;
      (neighbour ? listButtons(neighbour)[index] : buttonAfterList)?.focus();
    };
  }, [item]);
}

const listButtons = (item: Element) => [...item.querySelectorAll("button")];
