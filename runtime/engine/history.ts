import { setImmediate } from "node:timers/promises";
import type { Page } from "./chromiumPage.ts";
import type { DevtoolsSession } from "./connection.ts";
import { fromBrowserUrl } from "./schemes.ts";

const PATIENCE = 1000;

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
  #hasBegun = false;

  constructor(page: Page) {
    this.#page = page;
  }

  /**
   * The page's process tells of a new document before the browser process has entered it here, and for a
   * moment the browser may know no history at all.
   */
  async read(devtools: DevtoolsSession, frameId: string, address: string): Promise<void> {
    const deadline = Date.now() + PATIENCE;
    while (!this.#page.isClosed && Date.now() < deadline) {
      const history = await devtools.send("Page.getNavigationHistory").catch(() => undefined);
      const { currentIndex = -1, entries = [] } = history ?? {};
      if (history && (entries[currentIndex]?.url === address || !this.#page.frames.isMain(frameId))) {
        this.activeIndex = currentIndex;
        this.entries = entries.map(({ id, url, title }) => ({ id, url: fromBrowserUrl(url), title }));
        this.#forgetBeginning();
        return;
      }
      await setImmediate();
    }
  }

  /** The browser begins every page with an empty document, to which nobody shall step back. */
  #forgetBeginning(): void {
    if (this.#hasBegun) return;
    this.#hasBegun = true;
    if (this.entries.length > 1) this.clear();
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
