/*
 * Builds the DOM for a message box and reports the user's choice to the screen by box id. The
 * contents are fixed at creation; later updates only move the shade over a window or release it
 * from one.
 */
import type { Screen, ShownBox } from "../../automation/desktop.shared.ts";
import { type Entry, element, place } from "./dom.ts";
import { withoutAccessKey } from "./menus.ts";

/** A native message box. It stays until somebody answers it, whatever happens behind it. */
export function createBox(box: ShownBox, screen: Screen): Entry<ShownBox> {
  // Created even when the box has no checkbox, so that an answer can read `checked`, which is then
  // false.
  const checkbox = element("input", { type: "checkbox", checked: box.checkbox?.checked ?? false });
  const buttons = box.buttons.map((label, index) => {
    const button = element("button", { type: "button", textContent: withoutAccessKey(label) });
    button.classList.toggle("default", index === box.defaultButton);
    button.addEventListener("click", () => screen.answerBox(box.id, index, checkbox.checked));
    return button;
  });
  const dialog = element(
    "div",
    { className: `box ${box.type}`, role: "alertdialog", ariaLabel: box.title || box.message },
    element("strong", { textContent: box.message }),
    element("p", { textContent: box.detail }),
  );
  if (box.checkbox) dialog.append(element("label", {}, checkbox, box.checkbox.label));
  dialog.append(element("div", { className: "answers" }, ...buttons));
  dialog.addEventListener("keydown", (event) => event.key === "Escape" && screen.dismissBox(box.id));

  const shade = element("div", { className: "shade" }, dialog);
  // The caller attaches the element after this function returns, and a detached button cannot take
  // focus. If `defaultButton` is no valid index, such as -1, the first button gets it.
  queueMicrotask(() => (buttons[box.defaultButton] ?? buttons[0])?.focus());
  return {
    element: shade,
    update({ over }) {
      shade.classList.toggle("over-window", over !== undefined);
      if (over) place(shade, over);
    },
  };
}
