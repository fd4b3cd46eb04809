/*
 * Turns a message box description into a dialog on a backdrop and sends the answer, or the
 * dismissal, back through the screen. Text and buttons are built once; updates affect only where
 * the backdrop lies.
 */
import type { Screen, ShownMessageBox } from "../../automation/desktop.shared.ts";
import { type Entry, element, place } from "./dom.ts";
import { withoutAccessKey } from "./menus.ts";

/** Draws a native message box, which stays open until it is answered. */
export function createMessageBox(box: ShownMessageBox, screen: Screen): Entry<ShownMessageBox> {
  const checkbox = element("input", { type: "checkbox", checked: box.checkbox?.checked ?? false });
  const buttons = box.buttons.map((label, index) => {
    const button = element("button", { type: "button", textContent: withoutAccessKey(label) });
    button.classList.toggle("default", index === box.defaultButton);
    // Answers with the button's position in `box.buttons` and the checkbox state at the moment of
    // the click.
    button.addEventListener("click", () => screen.answerMessageBox(box.id, index, checkbox.checked));
    return button;
  });
  // Keyboard forwarding looks for the `message-box` class to avoid taking the focus after a click
  // in here.
  const dialog = element(
    "div",
    { className: `message-box ${box.type}`, role: "alertdialog", ariaLabel: box.title || box.message },
    element("strong", { textContent: box.message }),
    element("p", { textContent: box.detail }),
  );
  if (box.checkbox) dialog.append(element("label", {}, checkbox, box.checkbox.label));
  dialog.append(element("div", { className: "answers" }, ...buttons));
  dialog.addEventListener("keydown", (event) => event.key === "Escape" && screen.dismissMessageBox(box.id));

  const backdrop = element("div", { className: "backdrop" }, dialog);
  // Delayed until the caller has put the backdrop into the document, since focusing a detached
  // button has no effect.
  queueMicrotask(() => (buttons[box.defaultButton] ?? buttons[0])?.focus());
  return {
    element: backdrop,
    update({ over }) {
      backdrop.classList.toggle("over-window", over !== undefined);
      if (over) place(backdrop, over);
    },
  };
}
