/*
 * Closes each target that is reported to `opened`, by a command over the page's devtools
 * connection that nobody waits for.
 */
import type { Protocol } from "devtools-protocol";
import type { Target } from "./browserProcess.ts";
import type { Page } from "./page.ts";

/** The windows that a page opens. */
export class Popups {
  readonly #page: Page;

  constructor(page: Page) {
    this.#page = page;
  }

  opened(target: Target, _info: Protocol.Target.TargetInfo): void {
    this.#page.devtools.tell("Target.closeTarget", { targetId: target.id });
  }
}
