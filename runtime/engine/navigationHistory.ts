/*
 * Reads the entry list and active index straight from the page's navigation on each call, and
 * forwards moves and clearing to it. Relative moves are turned into an absolute index, after a
 * bounds check that `canGoBack` and `canGoForward` use too.
 */
import type { NavigationEntry } from "electron";
import { emitterWithUnbuilt } from "../shell/unbuilt.ts";
import type { Page } from "./page.ts";

/** `webContents.navigationHistory` */
export class NavigationHistory extends emitterWithUnbuilt("navigationHistory", [
  "removeEntryAtIndex",
  "restore",
]) {
  readonly #page: Page;

  constructor(page: Page) {
    super();
    this.#page = page;
  }

  length(): number {
    return this.#page.navigation.entries.length;
  }

  getActiveIndex(): number {
    return this.#page.navigation.activeIndex;
  }

  /**
   * Builds new objects with just `url` and `title`, so changing a result leaves the page's entries
   * alone.
   */
  getAllEntries(): NavigationEntry[] {
    return this.#page.navigation.entries.map(({ url, title }) => ({ url, title }));
  }

  getEntryAtIndex(index: number): NavigationEntry {
    return this.getAllEntries()[index] ?? (null as never);
  }

  canGoToOffset(offset: number): boolean {
    const index = this.getActiveIndex() + offset;
    return index >= 0 && index < this.length();
  }

  canGoBack(): boolean {
    return this.canGoToOffset(-1);
  }

  canGoForward(): boolean {
    return this.canGoToOffset(1);
  }

  goToIndex(index: number): void {
    this.#page.navigation.goToIndex(index);
  }

  /**
   * An offset that leaves the list does nothing: at index 0, `goBack` computes -1 and returns
   * without navigating.
   */
  goToOffset(offset: number): void {
    if (this.canGoToOffset(offset)) this.goToIndex(this.getActiveIndex() + offset);
  }

  goBack(): void {
    this.goToOffset(-1);
  }

  goForward(): void {
    this.goToOffset(1);
  }

  clear(): void {
    this.#page.navigation.clearHistory();
  }
}
