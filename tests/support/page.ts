import { writeFile } from "node:fs/promises";
import type { Automation } from "../../runtime/automation/automation.ts";
import type { Remote } from "../../runtime/automation/rpc.shared.ts";
import type { Modifier, PageInput, PressInput } from "../../runtime/engine/pages/pageHost.ts";
import type { WaitFor, WaitOptions } from "./waiting.ts";

interface Point {
  readonly x: number;
  readonly y: number;
}

type Found = Point | { readonly problem: string };

export interface Page {
  readonly id: number;
  /** Evaluates code in the page and awaits the result if it is a promise. */
  evaluate<T>(code: string): Promise<T>;
  /** Resolves with the expression's value as soon as that is truthy. */
  waitFor<T>(expression: string, options?: WaitOptions): Promise<T>;
  text(): Promise<string>;
  /** Waits until the element is clickable, then clicks its centre. */
  click(selector: string, options?: ClickOptions): Promise<void>;
  hover(selector: string, options?: TargetOptions): Promise<void>;
  drag(from: string, to: string, options?: WaitOptions): Promise<void>;
  /** Types into the focused element, one key at a time. */
  type(text: string): Promise<void>;
  /** Presses a key or combination, named as in `KeyboardEvent.key`: "Enter", "Control+Shift+K". */
  press(keys: string): Promise<void>;
  /** Saves a screenshot of this page only, without the views above it. */
  picture(file: string): Promise<void>;
}

interface TargetOptions extends WaitOptions {
  /** Filters the selector's matches by text. A string must equal the whole text; a pattern may match part. */
  readonly text?: string | RegExp;
}

export interface ClickOptions extends TargetOptions {
  readonly button?: "left" | "middle" | "right" | "back" | "forward";
  /** Presses without a mouse. */
  readonly by?: PressInput["by"];
  readonly clickCount?: number;
}

const DRAG_STEPS = 5;

/** Splits a combination such as "Control+Shift+K" into its key and modifiers. */
export function readKeys(keys: string): { key: string; modifiers: Modifier[] } {
  const names = keys.split(/\+(?=.)/);
  const key = names.pop()!;
  return { key, modifiers: names.map((name) => name.toLowerCase() as Modifier) };
}

/** The splash covers the whole window at every launch, so it would intercept clicks. */
export async function waitForLaunchSplashToLeave(
  automation: Remote<Automation>,
  waitFor: WaitFor,
): Promise<void> {
  const isGone = async () =>
    !(await automation.pages.list()).some(({ url }) => url.includes("launch-splash"));
  await waitFor("the launch splash to close", isGone);
}

export function createPage(id: number, automation: Remote<Automation>, waitFor: WaitFor): Page {
  const input = (event: PageInput) => automation.pages.input(id, event);
  const evaluate = <T>(code: string) => automation.pages.evaluate(id, code) as Promise<T>;

  async function locate(selector: string, { text, ...options }: TargetOptions = {}): Promise<Point> {
    await waitForLaunchSplashToLeave(automation, waitFor);
    let problem = "";
    async function probe(): Promise<Point | undefined> {
      const found = await evaluate<Found>(findInPage(selector, text));
      if ("problem" in found) ({ problem } = found);
      else if ((await automation.pages.findPageAt(id, found.x, found.y)) === id) return found;
      else problem = "covered by another page";
      return undefined;
    }
    const name = text === undefined ? selector : `${selector} ${JSON.stringify(String(text))}`;
    const point = await waitFor(() => `${name} (${problem})`, probe, options);
    await input({ type: "mouseMove", ...point });
    return point;
  }

  async function pressKey(key: string, modifiers: Modifier[] = []): Promise<void> {
    await input({ type: "keyDown", key, modifiers });
    await input({ type: "keyUp", key, modifiers });
  }

  return {
    id,
    evaluate,
    waitFor: (expression, options) => waitFor(expression, () => evaluate(expression), options),
    text: () => evaluate("document.body.innerText"),
    async click(selector, { button = "left", by, clickCount = 1, ...options } = {}) {
      const point = await locate(selector, options);
      if (by) return input({ type: "press", by, ...point });
      for (let count = 1; count <= clickCount; count += 1) {
        await input({ type: "mouseDown", ...point, button, clickCount: count });
        await input({ type: "mouseUp", ...point, button, clickCount: count });
      }
    },
    async hover(selector, options) {
      await locate(selector, options);
    },
    async drag(from, to, options) {
      const end = await locate(to, options);
      const start = await locate(from, options);
      await input({ type: "mouseDown", ...start, button: "left", clickCount: 1 });
      for (let step = 1; step <= DRAG_STEPS; step += 1) {
        const part = step / DRAG_STEPS;
        const x = start.x + (end.x - start.x) * part;
        const y = start.y + (end.y - start.y) * part;
        await input({ type: "mouseMove", x, y, button: "left" });
      }
      await input({ type: "mouseUp", ...end, button: "left", clickCount: 1 });
    },
    async type(text) {
      for (const character of text) await pressKey(character === "\n" ? "Enter" : character);
    },
    async press(keys) {
      const { key, modifiers } = readKeys(keys);
      await pressKey(key, modifiers);
    },
    async picture(file) {
      await writeFile(file, await automation.pages.picture(id));
    },
  };
}

/**
 * Returns a script that finds the element's centre, or reports why it cannot be clicked: it is missing,
 * hidden, disabled, unstyled, moving or covered.
 */
function findInPage(selector: string, text: string | RegExp | undefined): string {
  const pattern = text instanceof RegExp ? String(text) : "undefined";
  return /* js */ `(async () => {
    const pattern = ${pattern};
    const text = ${typeof text === "string" ? JSON.stringify(text) : "undefined"};
    const hasText = (element) => {
      const shown = (element.innerText || element.ariaLabel || "").trim();
      return pattern ? pattern.test(shown) : text === undefined || shown === text;
    };
    const elements = [...document.querySelectorAll(${JSON.stringify(selector)})].filter(hasText);
    const element = elements.find((candidate) => candidate.checkVisibility({ visibilityProperty: true }));
    if (!element) return { problem: elements.length > 0 ? "hidden" : "no matching element" };
    if (element.matches(":disabled, [aria-disabled=true]")) return { problem: "disabled" };
    const lacksStyles = [...document.querySelectorAll("link[rel=stylesheet]")].some(({ sheet }) => !sheet);
    if (lacksStyles && document.readyState !== "complete") return { problem: "not styled yet" };
    element.scrollIntoView({ block: "nearest", inline: "nearest", behavior: "instant" });

    const before = element.getBoundingClientRect();
    await new Promise((resolve) => setTimeout(resolve, 16));
    const { left, top, width, height } = element.getBoundingClientRect();
    if (left !== before.left || top !== before.top) return { problem: "still moving" };
    const [x, y] = [left + width / 2, top + height / 2];
    let hit = document.elementFromPoint(x, y);
    while (hit?.shadowRoot) {
      const inner = hit.shadowRoot.elementFromPoint(x, y);
      if (!inner || inner === hit) break;
      hit = inner;
    }
    const reached = element.contains(hit) || hit?.closest("label")?.control === element;
    return reached ? { x, y } : { problem: "covered by " + hit?.outerHTML.slice(0, 80) };
  })()`;
}
