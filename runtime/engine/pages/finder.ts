/*
 * Searches the frames of a page separately and presents their matches as one numbered list. A
 * search records the match count of its frames in tree order, and one active index runs across
 * them. Repeating the same text moves that index, and anything else starts a new search. `find`
 * and `stop` append to one promise chain, so a step sees the state that the previous one left.
 */
import type { FindInPageOptions } from "electron";
import { emitSafely } from "../../shell/shellEvents.ts";
import { callPageTool } from "../scripting/pageTools.ts";
import type { Page } from "./chromiumPage.ts";
import { WebFrameMain } from "./webFrameMain.ts";

interface Search {
  readonly text: string;
  /**
   * Parents come before their children. This order decides which numbers a frame's matches get.
   */
  readonly frames: readonly { readonly frame: WebFrameMain; readonly count: number }[];
  readonly matches: number;
  /** The index of the active match among those of all frames. */
  active: number;
}

/** Implements `findInPage` and `stopFindInPage`. Requests run one at a time, in order. */
export class Finder {
  readonly #page: Page;
  #queue = Promise.resolve();
  #lastRequestId = 0;
  #search: Search | undefined;

  constructor(page: Page) {
    this.#page = page;
  }

  find(text: string, { forward = true, findNext = false, matchCase = false }: FindInPageOptions): number {
    if (text === "") throw new Error("Must provide a non-empty search content");
    // The id is returned before the search has run, so the caller can match it to the later event.
    const requestId = ++this.#lastRequestId;
    this.#queue = this.#queue.then(async () => {
      // As in Electron, `findNext: true` begins a new search, and false continues the current one
      // if the text is the same.
      const previous = findNext || this.#search?.text !== text ? undefined : this.#search;
      const search = previous ?? (await this.#start(text, matchCase));
      this.#search = search;
      const { matches } = search;
      // Stepping back adds `matches - 1` to avoid a negative remainder: with 5 matches, index 0
      // becomes 4.
      if (previous && matches > 0) search.active = (search.active + (forward ? 1 : matches - 1)) % matches;
      await this.#activate(search);
      const activeMatchOrdinal = matches > 0 ? search.active + 1 : 0;
      const result = { requestId, activeMatchOrdinal, matches, finalUpdate: true };
      emitSafely(this.#page.contents, "found-in-page", {}, result);
    });
    return requestId;
  }

  stop(keepSelection: boolean): void {
    this.#queue = this.#queue.then(async () => {
      const { frames = [] } = this.#search ?? {};
      this.#search = undefined;
      for (const { frame } of frames) await callPageTool(this.#page, frame, "stopSearch", keepSelection);
    });
  }

  async #start(text: string, matchCase: boolean): Promise<Search> {
    const frames = await Promise.all(
      this.#listFrames(this.#page.frames.main).map(async (frame) => ({
        frame,
        count: (await callPageTool(this.#page, frame, "search", text, matchCase)) ?? 0,
      })),
    );
    return { text, frames, matches: frames.reduce((sum, { count }) => sum + count, 0), active: 0 };
  }

  async #activate({ frames, active }: Search): Promise<void> {
    let index = active;
    for (const { frame, count } of frames) {
      // With counts 2, 0 and 3 and active index 3, the first frame gets -1, the second is skipped,
      // and the third gets 3 - 2 = 1. Frames after the active one see a negative index, which is
      // raised to -1.
      if (count > 0)
        await callPageTool(this.#page, frame, "activateMatch", index < count ? Math.max(index, -1) : -1);
      index -= count;
    }
  }

  #listFrames(frame: WebFrameMain): WebFrameMain[] {
    const frameId = WebFrameMain.documentOf(frame)?.frameId;
    if (frameId === undefined) return [];
    return [frame, ...this.#page.frames.childrenOf(frameId).flatMap((child) => this.#listFrames(child))];
  }
}
