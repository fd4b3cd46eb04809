import assert from "node:assert/strict";
import axe from "axe-core";
import type { Page } from "./page.ts";

/** Waits for transitions first, because axe-core would measure the contrast of a half-faded colour. */
const FIND_VIOLATIONS = /* js */ `(async (selector) => {
  const transitions = document.getAnimations().filter((animation) => animation instanceof CSSTransition);
  await Promise.allSettled(transitions.map(({ finished }) => finished));
  const { violations } = await axe.run(selector, { preload: false, resultTypes: ["violations"] });
  return violations.flatMap(({ id, nodes }) =>
    nodes.map(({ target, failureSummary }) => id + " at " + target + ": " + failureSummary));
})`;

/** Fails if axe-core finds a violation in what the page shows now, or in the part that `selector` matches. */
export async function assertAccessible(page: Page, selector = ":root"): Promise<void> {
  if (!(await page.evaluate("'axe' in globalThis"))) await page.evaluate(`${axe.source}; undefined`);
  assert.deepEqual(await page.evaluate(`${FIND_VIOLATIONS}(${JSON.stringify(selector)})`), []);
}

const DESCRIBE_FOCUS = /* js */ `(() => {
  const element = document.activeElement;
  const name = element.ariaLabel || element.labels?.[0]?.innerText || element.innerText;
  return getComputedStyle(element).outlineStyle === "none" ? name + " (no focus ring)" : name;
})()`;

/** Returns the accessible name of the focused control, followed by a remark if its focus is not visible. */
export function readFocus(page: Page): Promise<string> {
  return page.evaluate(DESCRIBE_FOCUS);
}

/** Presses Tab `count` times and returns `readFocus` after each. */
export async function tabThrough(page: Page, count: number): Promise<string[]> {
  const names: string[] = [];
  while (names.length < count) {
    await page.press("Tab");
    names.push(await readFocus(page));
  }
  return names;
}
