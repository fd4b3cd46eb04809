/*
 * Builds the controls laid over a picture-in-picture page and adds them, with their stylesheet, to
 * the document. The elements come without behaviour: the caller gets back the toolbar, the buttons
 * and the resize grip and attaches the listeners. The ids set here are also what the window
 * gestures use to recognise the toolbar and the grip, so they have to change together. The
 * document needs a head before this runs.
 */
import type { PipChromeOptions } from "../../calls/pictureInPicture/pipProtocol.shared.ts";

type PipAction = "minimize" | "layout" | "expand";

interface ChromeElements {
  readonly toolbar: HTMLElement;
  /**
   * `minimize` is missing if the options do not allow it, so callers have to check for it.
   */
  readonly buttons: Readonly<Record<"layout" | "expand", HTMLButtonElement>> & {
    readonly minimize?: HTMLButtonElement;
  };
  readonly resizeGrip: HTMLElement;
}

const ICON_PATHS: Readonly<Record<PipAction, string>> = {
  minimize: "M2.5 7h9",
  // The stylesheet turns it upright for the vertical layout.
  layout: "M3 3.5h8a1 1 0 0 1 1 1v5a1 1 0 0 1-1 1H3a1 1 0 0 1-1-1v-5a1 1 0 0 1 1-1z",
  expand: "M6 8l5.5-5.5M7.5 2.5h4v4M5.5 4H3.5a1 1 0 0 0-1 1v5.5a1 1 0 0 0 1 1H9a1 1 0 0 0 1-1v-2",
};

function createElement<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  attributes: Readonly<Record<string, string>>,
  ...children: Node[]
): HTMLElementTagNameMap[Name] {
  const element = document.createElement(name);
  for (const [attribute, value] of Object.entries(attributes)) element.setAttribute(attribute, value);
  element.append(...children);
  return element;
}

/**
 * SVG elements have to be created in their namespace; plain `createElement` would make unknown
 * HTML elements that draw nothing. The icon is hidden from screen readers because the button
 * carries the label.
 */
function createIcon(action: PipAction): SVGElement {
  const icon = document.createElementNS("http://www.w3.org/2000/svg", "svg");
  icon.setAttribute("viewBox", "0 0 14 14");
  icon.setAttribute("aria-hidden", "true");
  const path = document.createElementNS("http://www.w3.org/2000/svg", "path");
  path.setAttribute("d", ICON_PATHS[action]);
  icon.append(path);
  return icon;
}

/** Adds the elements to the document. They are no children of the body, which the hosted page may empty. */
export function addChromeElements({ styles, canMinimize, labels }: PipChromeOptions): ChromeElements {
  const createButton = (action: PipAction) =>
    createElement(
      "button",
      {
        type: "button",
        class: "__desktop_pip_button__",
        "data-action": action,
        "aria-label": labels[action],
        title: labels[action],
      },
      createIcon(action),
    );
  // Spreading `false` adds no key, so without `canMinimize` the property is undefined and
  // `createGroup` filters it out.
  const buttons = {
    ...(canMinimize && { minimize: createButton("minimize") }),
    layout: createButton("layout"),
    expand: createButton("expand"),
  };
  const createGroup = (...members: (HTMLElement | undefined)[]) =>
    createElement(
      "div",
      { class: "__desktop_pip_button_group__" },
      ...members.filter((member) => member !== undefined),
    );
  const toolbar = createElement(
    "div",
    { id: "__desktop_pip_toolbar__", role: "toolbar", "aria-label": labels.toolbar },
    createGroup(buttons.minimize, buttons.layout),
    createGroup(buttons.expand),
  );
  const resizeGrip = createElement("div", {
    id: "__desktop_pip_resize_handle__",
    title: labels.resize,
    "aria-hidden": "true",
  });
  // The drag region comes first, so that the toolbar and the grip, being later in the document,
  // lie above it where the styles do not set another stacking order.
  const shell = createElement(
    "div",
    { id: "__desktop_pip_shell__" },
    createElement("div", { id: "__desktop_pip_drag_region__", title: labels.drag }),
    toolbar,
    resizeGrip,
  );
  const style = createElement("style", { id: "__desktop_pip_style__" });
  style.textContent = styles;
  document.head.append(style);
  document.documentElement.append(createElement("div", { id: "__desktop_pip_backdrop__" }), shell);
  return { toolbar, buttons, resizeGrip };
}
