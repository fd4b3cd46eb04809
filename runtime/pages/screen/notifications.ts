/*
 * Builds the card for one notification and sends clicks, replies and action presses back through
 * `Screen`. The card, its text button, close button and reply field are created once, with
 * listeners bound to the notification's id, while `update` refills the text and the row of
 * answers. Hiding runs on a timer of its own that starts at creation, and an update does not
 * restart it.
 */
import type { Screen, ShownNotification } from "../../automation/desktop.shared.ts";
import { type Entry, element } from "./dom.ts";

const BANNER_MS = 10_000;

/** Hides the banner after a while. Like in an OS, the application does not learn of that. */
function hideLater(card: HTMLElement): void {
  setTimeout(() => {
    // A card in use gets another full interval: one that is hovered at 10 s is checked again at 20
    // s, not when the pointer leaves.
    if (card.matches(":hover, :focus-within")) hideLater(card);
    else card.hidden = true;
  }, BANNER_MS);
}

export function createNotification(first: ShownNotification, screen: Screen): Entry<ShownNotification> {
  const { id } = first;
  const text = element("button", { type: "button", className: "text" });
  text.addEventListener("click", () => screen.clickNotification(id));
  const close = element("button", { type: "button", className: "close", ariaLabel: "Close" });
  close.addEventListener("click", () => screen.closeNotification(id));
  const answers = element("div", { className: "answers" });
  const reply = element("input", { type: "text" });
  reply.addEventListener("keydown", (event) => {
    if (event.key === "Enter" && reply.value) screen.replyToNotification(id, reply.value);
  });
  const card = element("article", { className: "notification" }, close, text, answers);
  if (first.timeoutType !== "never") hideLater(card);

  return {
    element: card,
    update({ title, subtitle, body, icon, actions, replyPlaceholder }) {
      const lines: HTMLElement[] = [element("strong", { textContent: title })];
      if (icon) lines.unshift(element("img", { src: icon, alt: "" }));
      if (subtitle) lines.push(element("span", { textContent: subtitle }));
      if (body) lines.push(element("span", { className: "body", textContent: body }));
      text.replaceChildren(...lines);

      const buttons = actions.map((label, index) => {
        const button = element("button", { type: "button", textContent: label });
        // The position in `actions` identifies the action, so two actions may share a label.
        button.addEventListener("click", () => screen.pressNotificationAction(id, index));
        return button;
      });
      reply.placeholder = replyPlaceholder ?? "";
      // Only `undefined` leaves out the reply field. An empty placeholder still shows it.
      const wanted = replyPlaceholder === undefined ? buttons : [reply, ...buttons];
      // Do not replace the controls while one has focus, so that an update does not interrupt a reply.
      if (!answers.contains(document.activeElement)) answers.replaceChildren(...wanted);
    },
  };
}
