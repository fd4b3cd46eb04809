import type { DevtoolsSession } from "./connection.ts";
import type { Page } from "./page.ts";
import { fromBrowserUrl } from "./schemes.ts";

const ATTEMPTS = 50;

interface Entry {
  readonly id: number;
  readonly url: string;
  readonly title: string;
}

/** The addresses between which a page can step, as the browser has them. */
export class History {
  readonly #page: Page;
  entries: readonly Entry[] = [];
  activeIndex = -1;

  constructor(page: Page) {
    this.#page = page;
  }

  /**
   * The page's process tells of a new document before the browser process has entered it here, and for a
   * moment the browser may know no history at all.
   */
  async read(devtools: DevtoolsSession, frameId: string, address: string): Promise<void> {
    for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
      const history = await devtools.send("Page.getNavigationHistory").catch(() => undefined);
      if (!history) continue;
      const { currentIndex, entries } = history;
      this.activeIndex = currentIndex;
      this.entries = entries.map(({ id, url, title }) => ({ id, url: fromBrowserUrl(url), title }));
      if (!this.#page.frames.isMain(frameId) || entries[currentIndex]?.url === address) return;
    }
  }

  goToIndex(index: number): void {
    const entry = this.entries[index];
    if (entry) this.#page.devtools.tell("Page.navigateToHistoryEntry", { entryId: entry.id });
  }

  /** Only the present entry stays. */
  clear(): void {
    this.entries = this.entries.slice(this.activeIndex, this.activeIndex + 1);
    this.activeIndex = this.entries.length - 1;
    this.#page.devtools.tell("Page.resetNavigationHistory");
  }
}
