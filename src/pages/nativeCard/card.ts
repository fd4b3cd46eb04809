/*
 * Builds the DOM of one notification card from its view data. `createCard` assembles the parts
 * with small helpers, and the buttons report presses through `nativeCard` with the card's id.
 * Nothing here inserts or removes the card: the caller has to place the returned element.
 */
import type { NativeCardView } from "../../notifications/cards/nativeCardProtocol.shared.ts";
import { drawLineIcon, drawShape, LOGO_MARK } from "../kit/drawShape.ts";

const CROSS = "m6.5 6.5 7 7M13.5 6.5l-7 7";
const CHEVRON_DOWN = "m6.5 8.5 3.5 3.5 3.5-3.5";

const MENU_GAP = 6;

/**
 * Allowing false and undefined lets callers write optional parts inline as `condition && element`.
 */
type Child = Node | string | false | undefined;

function create(tag: string, className: string, ...children: Child[]): HTMLElement {
  const element = document.createElement(tag);
  element.className = className;
  // `append` would turn false or undefined into visible text, so they are filtered out. Strings
  // become text nodes, so markup in a title is shown literally and not parsed.
  element.append(...children.filter((child) => child !== undefined && child !== false));
  return element;
}

function createButton(className: string, content: Child, onClick: (button: HTMLElement) => void) {
  const button = create("button", className, content);
  button.addEventListener("click", (event) => {
    // Keeps a button press from also counting as a click on the card or anything around it.
    event.stopPropagation();
    onClick(button);
  });
  return button;
}

function createIconButton(
  className: string,
  shape: string,
  label: string,
  onClick: (button: HTMLElement) => void,
) {
  const button = createButton(className, drawLineIcon(shape), onClick);
  // The button contains only a drawing, so this label is its accessible name.
  button.ariaLabel = label;
  return button;
}

function createActions({ id, primaryLabel, secondaryLabel, hasMenu, menuLabel }: NativeCardView) {
  const openMenu = (button: HTMLElement) => {
    // These are viewport coordinates, taken at the time of the click. A button whose lower edge is
    // at 40 opens its menu at y 46.
    const { left, bottom } = button.getBoundingClientRect();
    nativeCard.openMenu(id, { x: left, y: bottom + MENU_GAP });
  };
  return create(
    "div",
    "actions",
    secondaryLabel && createButton("action", secondaryLabel, () => nativeCard.action(id, "secondary")),
    create(
      "span",
      "split",
      createButton("action", primaryLabel, () => nativeCard.action(id, "primary")),
      hasMenu && createIconButton("action menu", CHEVRON_DOWN, menuLabel, openMenu),
    ),
  );
}

/** Draws a bar that shrinks until the card expires. */
function createExpiryBar(expiresAt: number): HTMLElement {
  const bar = create("i", "expiry");
  // The bar starts full whenever the card is built and shrinks over the time left, for example 5
  // s. An expiry already past gives a duration of 0, and the forwards fill keeps the bar empty.
  // Only the `::after` part is scaled.
  bar.animate(
    { transform: ["scaleX(1)", "scaleX(0)"] },
    { duration: Math.max(0, expiresAt - Date.now()), fill: "forwards", pseudoElement: "::after" },
  );
  return bar;
}

export function createCard(card: NativeCardView): HTMLElement {
  const { id, kind, title, subtitle, shortcutHint, initials, expiresAt, dismissLabel } = card;
  const heading = create("h2", "title own-direction", title);
  const body = create(
    "div",
    "body",
    heading,
    create("p", "subtitle own-direction", subtitle),
    shortcutHint && create("p", "hint", shortcutHint),
  );
  // Both element ids derive from the card's id, so that must be unique in the document for the
  // ARIA references below to find the right text.
  heading.id = `${id}-title`;
  // For a title that is too long for its line.
  heading.title = title;
  body.id = `${id}-body`;

  // A card without initials shows the logo instead, and one without an expiry time gets no bar.
  const element = create(
    "section",
    "card",
    initials ? create("span", "avatar", initials) : create("span", "avatar logo", drawShape("", LOGO_MARK)),
    body,
    createIconButton("close", CROSS, dismissLabel, () => nativeCard.action(id, "dismiss")),
    createActions(card),
    expiresAt ? createExpiryBar(expiresAt) : undefined,
  );
  element.dataset.kind = kind;
  // A call is announced as an alert that expects an answer; other kinds are plain groups.
  element.role = kind === "call" ? "alertdialog" : "group";
  element.setAttribute("aria-labelledby", heading.id);
  element.setAttribute("aria-describedby", body.id);
  return element;
}
