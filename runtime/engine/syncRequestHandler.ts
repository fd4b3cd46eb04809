import type { Page } from "./chromiumPage.ts";
import type { Question } from "./inPage/worldSettings.ts";
import { nextRequestId } from "./sessionFetch.ts";
import type { WebFrameMain } from "./webFrameMain.ts";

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
  async answer(frame: WebFrameMain, message: string): Promise<string | undefined> {
    const { ask } = this.#page.worlds.settings;
    if (!message.startsWith(ask)) return undefined;
    const question = JSON.parse(message.slice(ask.length)) as Question;
    try {
      return JSON.stringify(await this.#decide(frame, question));
    } catch (error) {
      // The page stands still until it has an answer.
      console.error("A question of a page could not be answered:", error);
      return "null";
    }
  }

  #decide(frame: WebFrameMain, question: Question): unknown {
    switch (question.type) {
      case "open":
        return this.#page.popups.decide(question);
      case "socket":
        return this.#allowSocket(frame, question.url);
      case "zoom":
        return this.#page.appearance.zoomFactor;
      case "check":
        return this.#page.permissions.check(frame, question.permission, question.details);
    }
  }
  async #allowSocket(frame: WebFrameMain, url: string): Promise<boolean> {
    const { contents, session } = this.#page;
    const { cancel } = await session.webRequest.ask("onBeforeRequest", {
      id: nextRequestId(),
      url,
      method: "GET",
      resourceType: "webSocket",
      referrer: frame.url,
      timestamp: Date.now(),
      webContentsId: contents.id,
      webContents: contents,
      frame,
    });
    return !cancel;
  }
}
