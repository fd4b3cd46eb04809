import { writeFile } from "node:fs/promises";
import type { Automation } from "../../runtime/automation/automation.ts";
import type { Sent } from "../../runtime/automation/rpc.shared.ts";
import type { Modifier, PageInput } from "../../runtime/engine/pageHost.ts";
import type { WaitFor, WaitOptions } from "./waiting.ts";

interface Point {
  readonly x: number;
  readonly y: number;
}

type Found = Point | { readonly problem: string };

export interface Page {
  readonly id: number;
  /** Runs code in the page; a promise is waited for. */
  evaluate<T>(code: string): Promise<T>;
  /** Resolves with the expression's value as soon as that is truthy. */
  waitFor<T>(expression: string, options?: WaitOptions): Promise<T>;
  text(): Promise<string>;
  /** Clicks the middle of the element, once a click there would reach it. */
  click(selector: string, options?: ClickOptions): Promise<void>;
  hover(selector: string, options?: TargetOptions): Promise<void>;
  drag(from: string, to: string, options?: WaitOptions): Promise<void>;
  /** Into whatever has the focus, key by key. */
  type(text: string): Promise<void>;
  /** "Enter", "Control+Shift+K": named as in a key event. */
  press(keys: string): Promise<void>;
  /** The page alone, without what lies above it. */
  picture(file: string): Promise<void>;
}

export interface TargetOptions extends WaitOptions {
  /** What the element says, where the selector fits several: all of it, or a pattern for a part. */
  readonly text?: string | RegExp;
}

export interface ClickOptions extends TargetOptions {
  readonly button?: "left" | "middle" | "right";
  readonly clickCount?: number;
}

const DRAG_STEPS = 5;

/** "Control+Shift+K": a key, and what is held down with it. */
export function readKeys(keys: string): { key: string; modifiers: Modifier[] } {
  const names = keys.split(/\+(?=.)/);
  const key = names.pop()!;
  return { key, modifiers: names.map((name) => name.toLowerCase() as Modifier) };
}

/** It lies over everything in the window at each start. */
export async function waitForLaunchSplashToLeave(
  automation: Sent<Automation>,
  waitFor: WaitFor,
): Promise<void> {
  const isGone = async () =>
    !(await automation.pages.list()).some(({ url }) => url.includes("launch-splash"));
  await waitFor("the launch splash to leave", isGone);
}

export function createPage(id: number, automation: Sent<Automation>, waitFor: WaitFor): Page {
  const input = (event: PageInput) => automation.pages.input(id, event);
  const evaluate = <T>(code: string) => automation.pages.evaluate(id, code) as Promise<T>;

  async function locate(selector: string, { text, ...options }: TargetOptions = {}): Promise<Point> {
    await waitForLaunchSplashToLeave(automation, waitFor);
    let problem = "";
    async function look(): Promise<Point | undefined> {
      const found = await evaluate<Found>(findInPage(selector, text));
      if ("problem" in found) ({ problem } = found);
      else if ((await automation.pages.findReached(id, found.x, found.y)) === id) return found;
      else problem = "another page lies above it";
      return undefined;
    }
    const name = text === undefined ? selector : `${selector} ${JSON.stringify(String(text))}`;
    const place = await waitFor(() => `${name} (${problem})`, look, options);
    await input({ type: "mouseMove", ...place });
    return place;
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
    async click(selector, { button = "left", clickCount = 1, ...options } = {}) {
      const place = await locate(selector, options);
      for (let count = 1; count <= clickCount; count += 1) {
        await input({ type: "mouseDown", ...place, button, clickCount: count });
        await input({ type: "mouseUp", ...place, button, clickCount: count });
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

/** The middle of the element, once it is there, enabled, at rest and not covered by another. */
function findInPage(selector: string, text: string | RegExp | undefined): string {
  const pattern = text instanceof RegExp ? String(text) : "undefined";
  return /* js */ `(async () => {
    const pattern = ${pattern};
    const text = ${typeof text === "string" ? JSON.stringify(text) : "undefined"};
    const fits = (element) => {
      const shown = (element.innerText || element.ariaLabel || "").trim();
      return pattern ? pattern.test(shown) : text === undefined || shown === text;
    };
    const elements = [...document.querySelectorAll(${JSON.stringify(selector)})].filter(fits);
    const element = elements.find((candidate) => candidate.checkVisibility({ visibilityProperty: true }));
    if (!element) return { problem: elements.length > 0 ? "it is hidden" : "nothing fits" };
    if (element.matches(":disabled, [aria-disabled=true]")) return { problem: "it is disabled" };
    element.scrollIntoView({ block: "nearest", inline: "nearest", behavior: "instant" });

    const before = element.getBoundingClientRect();
    await new Promise((resolve) => setTimeout(resolve, 16));
    const { left, top, width, height } = element.getBoundingClientRect();
    if (left !== before.left || top !== before.top) return { problem: "it moves" };
    const [x, y] = [left + width / 2, top + height / 2];
    let hit = document.elementFromPoint(x, y);
    while (hit?.shadowRoot) {
      const inner = hit.shadowRoot.elementFromPoint(x, y);
      if (!inner || inner === hit) break;
      hit = inner;
    }
    const reached = element.contains(hit) || hit?.closest("label")?.control === element;
    return reached ? { x, y } : { problem: "it is covered by " + hit?.outerHTML.slice(0, 80) };
  })()`;
}
