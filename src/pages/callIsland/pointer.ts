import type { PointerKind } from "../../calls/island/islandProtocol.shared.ts";

/**
 * Turns the pointer reports of the main process into hovers and clicks. While a native panel lies over the
 * window, the page receives no mouse events.
 */
export function createPointerReceiver(root: HTMLElement): (kind: PointerKind, x: number, y: number) => void {
  const mark = (name: "hot" | "pressed", target: HTMLElement | undefined) => {
    for (const button of root.querySelectorAll<HTMLElement>("button")) {
      button.toggleAttribute(`data-${name}`, button === target);
    }
  };
  const findButton = (x: number, y: number) =>
    document.elementFromPoint(x, y)?.closest<HTMLElement>("button:enabled") ?? undefined;

  return (kind, x, y) => {
    const target = kind === "leave" ? undefined : findButton(x, y);
    const pressed = root.querySelector<HTMLElement>("[data-pressed]");
    if (kind !== "up") mark("hot", target);
    if (kind !== "move") mark("pressed", kind === "down" ? target : undefined);
    if (kind === "up" && pressed && pressed === target) pressed.click();
  };
}
