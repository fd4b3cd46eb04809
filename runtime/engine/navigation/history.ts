import { setImmediate } from "node:timers/promises";
import type { DevtoolsSession } from "../browser/connection.ts";
import { fromBrowserUrl } from "../network/schemes.ts";
import type { Page } from "../pages/chromiumPage.ts";

const TIMEOUT_MS = 1000;

interface Entry {
  readonly id: number;
  readonly url: string;
  readonly title: string;
}

/** A copy of Chromium's navigation history for one page, so that it can be read synchronously. */
export class History {
  readonly #page: Page;
  entries: readonly Entry[] = [];
  activeIndex = -1;
  /** The URL of the latest navigation, whose events may still be held. */
  #latestUrl = "";
  #hasDroppedInitialEntry = false;

  constructor(page: Page) {
    this.#page = page;
  }

  /** Call as soon as Chromium reports a navigation, even while events are held. */
  expect(frameId: string, url: string): void {
    if (this.#page.frames.isMain(frameId)) this.#latestUrl = url;
  }

  /**
   * Polls until Chromium's current entry is that of the latest navigation, which can be a later one than the
   * caller's. The renderer reports a navigation before the browser process has recorded it, and
   * `Page.getNavigationHistory` can fail briefly in between.
   */
  async read(devtools: DevtoolsSession, frameId: string): Promise<void> {
    const deadline = Date.now() + TIMEOUT_MS;
    while (!this.#page.isClosed && Date.now() < deadline) {
      const history = await devtools.send("Page.getNavigationHistory").catch(() => undefined);
      const { currentIndex = -1, entries = [] } = history ?? {};
      if (history && (entries[currentIndex]?.url === this.#latestUrl || !this.#page.frames.isMain(frameId))) {
        this.activeIndex = currentIndex;
        this.entries = entries.map(({ id, url, title }) => ({ id, url: fromBrowserUrl(url), title }));
        this.#dropInitialEntry();
        return;
      }
      await setImmediate();
    }
  }

  /** Chromium starts every page on about:blank, which must not be reachable by going back. */
  #dropInitialEntry(): void {
    if (this.#hasDroppedInitialEntry) return;
    this.#hasDroppedInitialEntry = true;
    if (this.entries.length > 1) this.clear();
  }

  goToIndex(index: number): void {
    const entry = this.entries[index];
    if (!entry) return;
    const { dialogs, devtools } = this.#page;
    void dialogs.refusal.then(() =>
      devtools.sendAndForget("Page.navigateToHistoryEntry", { entryId: entry.id }),
    );
  }

  /** Removes every entry except the current one. */
  clear(): void {
    this.entries = this.entries.slice(this.activeIndex, this.activeIndex + 1);
    this.activeIndex = this.entries.length - 1;
    this.#page.devtools.sendAndForget("Page.resetNavigationHistory");
  }
}
