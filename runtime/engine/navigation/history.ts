import { setImmediate } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { Target } from "../browser/browserProcess.ts";
import { type DevtoolsSession, ProtocolError } from "../browser/connection.ts";
import { fromBrowserUrl, toBrowserUrl } from "../network/schemes.ts";
import type { Page } from "../pages/chromiumPage.ts";

const TIMEOUT_MS = 1000;
const LOADED = `document.readyState === "complete" || new Promise((resolve) => addEventListener("load", resolve))`;

type ChromiumHistory = Protocol.Page.GetNavigationHistoryResponse;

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
  #hasTarget = false;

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
    const isRead = (current?: Entry) =>
      current?.url === this.#latestUrl || !this.#page.frames.isMain(frameId);
    const history = await this.#poll(devtools, isRead);
    if (!history) return;
    this.#copy(history);
    this.#dropInitialEntry();
  }

  /** Resolves to undefined if Chromium's current entry does not become the expected one in time. */
  async #poll(
    devtools: DevtoolsSession,
    isExpected: (current?: Entry) => boolean,
  ): Promise<ChromiumHistory | undefined> {
    const deadline = Date.now() + TIMEOUT_MS;
    while (!this.#page.isClosed && Date.now() < deadline) {
      const history = await devtools.send("Page.getNavigationHistory").catch(() => undefined);
      if (history && isExpected(history.entries[history.currentIndex])) return history;
      await setImmediate();
    }
    return undefined;
  }

  #copy({ currentIndex, entries }: ChromiumHistory): void {
    this.activeIndex = currentIndex;
    this.entries = entries.map(({ id, url, title }) => ({ id, url: fromBrowserUrl(url), title }));
  }

  /** Must be called in the task that created the page, because `fill` needs a target that is not in use. */
  restore(entries: readonly Omit<Entry, "id">[], index: number): void {
    if (this.#hasTarget) throw new Error("Restoring a page's history later is not part of the stand-in");
    this.entries = entries.map(({ url, title }) => ({ id: -1, url, title }));
    this.activeIndex = index;
  }

  /** Gives a new target the restored entries. */
  async fill(target: Target): Promise<void> {
    this.#hasTarget = true;
    if (this.entries.length === 0) return;
    this.#hasDroppedInitialEntry = true;
    const { emptyFrames } = target.browser;
    emptyFrames.add(target.id);
    try {
      await Promise.race([this.#visitEntries(target), target.crashed]);
    } catch (error) {
      // The page was closed, which its set-up notices.
      if (!(error instanceof ProtocolError)) throw error;
    } finally {
      emptyFrames.delete(target.id);
    }
  }

  /**
   * DevTools can only add an entry by visiting it, so each gets an empty document, which Chromium replaces with the
   * real one when the page goes there.
   */
  async #visitEntries({ devtools }: Target): Promise<void> {
    const urls = this.entries.map(({ url }) => toBrowserUrl(url));
    devtools.sendAndForget("Runtime.runIfWaitingForDebugger");
    devtools.sendAndForget("Network.enable", {});
    devtools.sendAndForget("Network.setBypassServiceWorker", { bypass: true });
    let history: ChromiumHistory | undefined;
    const awaitEntry = async (isExpected: (current?: Entry) => boolean) => {
      history = await this.#poll(devtools, isExpected);
      await devtools.send("Runtime.evaluate", { expression: LOADED, awaitPromise: true });
    };
    for (const [index, url] of urls.entries()) {
      const last = history?.entries.at(-1);
      // Chromium would only reload the document if it has the same URL.
      if (url !== urls[index - 1]) await devtools.send("Page.navigate", { url });
      else await devtools.send("Runtime.evaluate", { expression: `history.pushState(null, "")` });
      await awaitEntry((current) => current?.url === url && current.id !== last?.id);
      // Removes "about:blank", on which every target starts.
      if (index === 0) await devtools.send("Page.resetNavigationHistory");
    }
    const active = history?.entries[this.activeIndex];
    if (active && active !== history?.entries.at(-1)) {
      await devtools.send("Page.navigateToHistoryEntry", { entryId: active.id });
      await awaitEntry((current) => current?.id === active.id);
    }
    if (history) this.#copy(history);
    await devtools.send("Network.setBypassServiceWorker", { bypass: false });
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
