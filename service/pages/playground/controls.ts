import { element } from "../element.ts";

/** Shows a line of text as the control's result. */
export type Report = (result: string) => void;

interface Described {
  /** The id of the control's element. Its result is in `output[for=id]`. */
  readonly id: string;
  readonly label: string;
  readonly expected: string;
}

interface Link extends Described {
  readonly link: Readonly<Record<string, string>>;
}

interface Action extends Described {
  /** A returned string, or the error, becomes the result. */
  run(report: Report): unknown;
}

export type Control = Link | Action;

export interface Section {
  readonly title: string;
  readonly controls: readonly Control[];
}

/** Longer than a click counts as a user gesture, and long enough to switch tabs or open a dialog. */
const SCRIPTED_CLICK_DELAY_SECONDS = 6;

/** The last result of each control. Kept here so that results survive in-page navigation. */
export const results = new Map<string, string>();

export function showResult(id: string, result: string): void {
  results.set(id, result);
  document.querySelector(`output[for="${id}"]`)?.replaceChildren(result);
}

async function runAction({ id, run }: Action): Promise<void> {
  showResult(id, "");
  try {
    const result = await run((text) => showResult(id, text));
    if (typeof result === "string") showResult(id, result);
  } catch (error) {
    showResult(id, error instanceof DOMException ? `Refused: ${error.name}` : `Failed: ${error}`);
  }
}

function clickLater(id: string): void {
  showResult(id, `A script clicks in ${SCRIPTED_CLICK_DELAY_SECONDS} seconds…`);
  setTimeout(() => {
    showResult(id, "Clicked by a script");
    document.getElementById(id)?.click();
  }, SCRIPTED_CLICK_DELAY_SECONDS * 1000);
}

function row(control: Control): HTMLElement {
  const { id, label, expected } = control;
  return element(
    "li",
    {},
    "link" in control
      ? element("a", { id, ...control.link }, label)
      : element("button", { id, onclick: () => void runAction(control) }, label),
    element("span", {}, element("small", {}, expected), element("output", { for: id }, results.get(id))),
    element(
      "button",
      { class: "later", "aria-label": `${label}, by script`, onclick: () => clickLater(id) },
      "By script",
    ),
  );
}

export function renderSections(sections: readonly Section[]): HTMLElement[] {
  return sections.flatMap(({ title, controls }) => [
    element("h2", {}, title),
    element("ul", { class: "card" }, ...controls.map(row)),
  ]);
}
