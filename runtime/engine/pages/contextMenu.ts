/*
 * Asks a script in the frame where a menu was requested what lies at the point, checks the word
 * there against the session's spelling suggestions, and emits the combined answer as one vetoable
 * event. A completed request leaves its frame and a misspelling flag in fields. The later commands
 * receive no frame, so they depend on that state. Points inside a frame become page coordinates on
 * the way out, and `copyImageAt` reverses this on the way back.
 */
import type { Point } from "electron";
import { emitVetoable } from "../../shell/shellEvents.ts";
import { ClipboardItem, clipboard } from "../../shell/system/clipboard.ts";
import { fromBrowserUrl } from "../network/schemes.ts";
import { callPageTool } from "../scripting/pageTools.ts";
import type { Page } from "./chromiumPage.ts";
import { findSuggestions, recordLookUp } from "./spelling.ts";
import { WebFrameMain } from "./webFrameMain.ts";

/** Emits 'context-menu', and implements the commands that act on what the menu was opened for. */
export class ContextMenu {
  readonly #page: Page;
  /** The frame of the last request. */
  #frame: WebFrameMain | undefined;
  #hasSelectedMisspelling = false;

  constructor(page: Page) {
    this.#page = page;
  }

  /**
   * Falls back to the main frame before the first request, and when the remembered frame no longer
   * has a document.
   */
  get #targetFrame(): WebFrameMain {
    return this.#frame && WebFrameMain.documentOf(this.#frame) ? this.#frame : this.#page.frames.main;
  }

  async request(frame: WebFrameMain, point: Point, source: "keyboard" | "mouse"): Promise<void> {
    const page = this.#page;
    if (page.contents.listenerCount("context-menu") === 0) return;
    const origin = await this.#findOrigin(frame);
    const description = await callPageTool(page, frame, "describePoint", point.x, point.y);
    if (!description) return;
    const { word, ...found } = description;
    const suggestions = await findSuggestions(page.session, word);
    // Chromium selects a misspelled word when it is right-clicked.
    if (suggestions) await callPageTool(page, frame, "selectWord");
    // Set after the awaits, so a request that finds nothing at its point leaves the previous
    // target in place.
    this.#frame = frame;
    this.#hasSelectedMisspelling = suggestions !== undefined;

    const { zoomFactor } = page.appearance;
    emitVetoable(page.contents, "context-menu", {
      ...found,
      menuSourceType: source,
      x: Math.round((origin.x + point.x) * zoomFactor),
      y: Math.round((origin.y + point.y) * zoomFactor),
      frame,
      linkURL: fromBrowserUrl(found.linkURL),
      srcURL: fromBrowserUrl(found.srcURL),
      selectionText: suggestions ? word : found.selectionText,
      misspelledWord: suggestions ? word : "",
      dictionarySuggestions: suggestions ?? [],
    });
  }

  replaceMisspelling(text: string): void {
    // The text replaces the word that `request` selected. Clearing the flag first makes a second
    // call do nothing, where it would otherwise insert the text again at the caret.
    if (!this.#hasSelectedMisspelling) return;
    this.#hasSelectedMisspelling = false;
    this.#page.devtools.sendAndForget("Input.insertText", { text });
  }

  async showDefinition(): Promise<void> {
    const text = await callPageTool(this.#page, this.#targetFrame, "readSelection");
    if (text) recordLookUp(text);
  }

  async copyImageAt(x: number, y: number): Promise<void> {
    const { appearance, session } = this.#page;
    const frame = this.#targetFrame;
    const origin = await this.#findOrigin(frame);
    // Inverts the conversion in `request`. With a frame at x 100, a point at 50 and zoom 1.5, the
    // event reports 225, and 225 / 1.5 - 100 gives 50 again.
    const [left, top] = [x / appearance.zoomFactor - origin.x, y / appearance.zoomFactor - origin.y];
    const url = await callPageTool(this.#page, frame, "readImage", left, top);
    if (!url) return;
    const image = await (await (url.startsWith("data:") ? fetch(url) : session.fetch(url))).blob();
    await clipboard.write([new ClipboardItem({ [image.type]: image })]);
  }

  /** Returns the frame's position in the main frame, in CSS pixels. */
  async #findOrigin(frame: WebFrameMain): Promise<Point> {
    const { devtools, frames } = this.#page;
    const frameId = WebFrameMain.documentOf(frame)?.frameId;
    if (frameId === undefined || frames.isMain(frameId)) return { x: 0, y: 0 };
    const box = await devtools
      .send("DOM.getFrameOwner", { frameId })
      .then(({ backendNodeId }) => devtools.send("DOM.getBoxModel", { backendNodeId }))
      // The frame was removed in the meantime.
      .catch(() => undefined);
    // The content quad lists its corners as x, y pairs from the top left, so its first two numbers
    // are the position. Without a box, the frame counts as being at 0, 0.
    const [x = 0, y = 0] = box?.model.content ?? [];
    return { x, y };
  }
}
