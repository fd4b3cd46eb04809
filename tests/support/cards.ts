import { isDeepStrictEqual } from "node:util";
import type { Application } from "./application.ts";
import type { Page } from "./page.ts";

const PAGE = "native-card.html";
const READ_TEXTS = `[...document.querySelectorAll(".card")].map((card) =>
  card.querySelector(".title").textContent + ": " + card.querySelector(".subtitle").textContent)`;

/** Drives the always-on-top cards, such as those of incoming calls. Keeps working after a restart. */
export function createCardDriver(application: Application) {
  /** Finds the page of the cards anew, because one that starts too slowly is replaced. */
  const findCardPage = async () =>
    (await application.automation.pages.list()).find(({ url }) => url.includes(PAGE));

  /** Returns "title: subtitle" of each card that the user sees, oldest first. */
  async function readCards(): Promise<string[]> {
    const page = await findCardPage();
    if (page?.window === undefined) return [];
    const texts = application.automation.pages.evaluate(page.id, READ_TEXTS);
    return texts.catch(() => []) as Promise<string[]>;
  }

  async function waitUntil(description: string, isMet: (cards: string[]) => boolean): Promise<void> {
    let cards: string[] = [];
    await application.waitFor(
      () => `${description}, not ${JSON.stringify(cards)}`,
      async () => {
        cards = await readCards();
        return isMet(cards);
      },
    );
  }

  /** Waits until one card shows all of these texts, and returns the page of the cards. */
  async function waitForCard(...texts: string[]): Promise<Page> {
    await waitUntil(`a card with ${JSON.stringify(texts)}`, (cards) =>
      cards.some((card) => texts.every((text) => card.includes(text))),
    );
    return application.shownPage(PAGE);
  }

  return {
    findCardPage,
    readCards,
    waitForCard,

    /** Waits until the user sees exactly these cards, given as "title: subtitle". */
    waitForCards: (...expected: string[]) =>
      waitUntil(`the cards ${JSON.stringify(expected)}`, (cards) => isDeepStrictEqual(cards, expected)),

    /** Waits for a card with this text, and clicks one of its buttons. */
    async answerCard(text: string, button: string): Promise<void> {
      await (await waitForCard(text)).click(".action", { text: button });
    },
  };
}
