import type { NavigationEntry, RestoreOptions } from "electron";
import { emitterWith, unbuilt } from "../../shell/unbuilt.ts";
import type { Page } from "../pages/chromiumPage.ts";

/** `webContents.navigationHistory` */
export class NavigationHistory extends emitterWith(unbuilt("navigationHistory", ["removeEntryAtIndex"])) {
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

  /** Restores the URLs only. Loads the active one as `loadURL` does, while Electron prefers the HTTP cache. */
  restore({ entries, index = entries.length - 1 }: RestoreOptions): Promise<void> {
    const entry = entries[index];
    if (!entry) throw new Error("Invalid index. Index must be within the bounds of the entries length.");
    const { contents, navigation } = this.#page;
    if (navigation.url !== "") {
      return Promise.reject(new Error("Cannot restore history on webContents that have loaded a page."));
    }
    navigation.history.restore(entries, index);
    return contents.loadURL(entry.url);
  }

  clear(): void {
    this.#page.navigation.history.clear();
  }
}
