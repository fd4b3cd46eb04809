/*
 * Answers history queries from the page's navigation state and passes moves on to it. No copy is
 * kept here, so each query sees the current entries and active index. Going back and forward are
 * offsets of -1 and 1 that share a single bounds check.
 */
import type { NavigationEntry } from "electron";
import { emitterWith, unbuilt } from "../../shell/unbuilt.ts";
import type { Page } from "../pages/chromiumPage.ts";

/** `webContents.navigationHistory` */
export class NavigationHistory extends emitterWith(
  unbuilt("navigationHistory", ["removeEntryAtIndex", "restore"]),
) {
  readonly #page: Page;

  constructor(page: Page) {
    super();
    this.#page = page;
  }

  length(): number {
    return this.#page.navigation.history.entries.length;
  }

  getActiveIndex(): number {
    return this.#page.navigation.history.activeIndex;
  }

  getAllEntries(): NavigationEntry[] {
    return this.#page.navigation.history.entries.map(({ url, title }) => ({ url, title }));
  }

  /**
   * An index outside the list gives null in spite of the declared return type.
   */
  getEntryAtIndex(index: number): NavigationEntry {
    return this.getAllEntries()[index] ?? (null as never);
  }

  /**
   * With 3 entries and active index 2, offset 1 gives 3 and is refused, while offset -2 gives 0
   * and is allowed.
   */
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
    this.#page.navigation.history.goToIndex(index);
  }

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
    this.#page.navigation.history.clear();
  }
}
