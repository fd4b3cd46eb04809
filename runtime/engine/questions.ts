import type { Question } from "./inPage/settings.ts";
import type { Page } from "./page.ts";

/**
 * What a page must know within its call. The page's own world asks by `prompt`, which stops it until the answer is
 * there; no policy of the page forbids it. The mark in front tells such a question from a page's own box.
 */
export class Questions {
  readonly #page: Page;

  constructor(page: Page) {
    this.#page = page;
  }

  /** The answer as text, or nothing when the message is a page's own. */
  answer(message: string): string | undefined {
    const { ask } = this.#page.worldSettings;
    if (!message.startsWith(ask)) return undefined;
    const question = JSON.parse(message.slice(ask.length)) as Question;
    return JSON.stringify(this.#decide(question));
  }

  #decide(question: Question): unknown {
    switch (question.type) {
      case "open":
        return this.#page.popups.decide(question);
    }
  }
}
