/*
 * Creates the row of minimise, maximise and close buttons of a window. One table drives both
 * creation and `update`: the position of an entry links a button to the window property that
 * enables it.
 */
import type { Screen, ShownWindow } from "../../automation/desktop.shared.ts";
import { type Entry, element } from "./dom.ts";

const BUTTONS = [
  { name: "minimize", label: "Minimise", needs: "minimizable" },
  { name: "maximize", label: "Maximise", needs: "maximizable" },
  { name: "close", label: "Close", needs: "closable" },
] as const;

const TRAFFIC_LIGHT_HEIGHT = 14;

export function createWindowButtons({ id }: ShownWindow, screen: Screen): Entry<ShownWindow> {
  const buttons = BUTTONS.map(({ name, label }) => {
    const button = element("button", { type: "button", className: name, ariaLabel: label });
    button.addEventListener("click", () => screen.pressWindowButton(id, name));
    return button;
  });
  const row = element("div", { className: "buttons" }, ...buttons);
  return {
    element: row,
    update(window) {
      for (const [index, { needs }] of BUTTONS.entries()) buttons[index]!.disabled = !window[needs];
      // A missing colour removes the inline style, which lets the stylesheet apply again.
      row.style.backgroundColor = window.buttonColors.color ?? "";
      row.style.color = window.buttonColors.symbolColor ?? "";
      // Each default applies on its own: `{ x: 12, y: 8 }` gives 12, 8 and a height of 14, and no
      // `buttonsAt` at all gives 0, 0 and 14.
      const { x = 0, y = 0, height = TRAFFIC_LIGHT_HEIGHT } = window.buttonsAt ?? {};
      for (const [name, value] of Object.entries({ x, y, height })) {
        row.style.setProperty(`--${name}`, `${value}px`);
      }
    },
  };
}
