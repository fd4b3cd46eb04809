import type { WebContents } from "electron";
import { BackgroundTimer } from "../../lang/backgroundTimer.ts";
import { listenTo } from "../../lang/listenTo.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { onDocumentGone } from "../../workspaceContents/documentLifetimes.ts";
import { getPageFailure, showsWebApp } from "../../workspaceContents/pageState.ts";
import { listWebContentsByServerReference } from "../../workspaceContents/workspaceContents.ts";

/** A page needs this long after its load to connect and to show its own notifications. */
const PAGE_SETTLE_MS = 6000;

/** Knows which workspaces have a page that delivers their notifications itself. */
export class SettledPages {
  readonly #onChange: () => void;
  readonly #stopping = new AbortController();
  readonly #watchedPages = new Map<WebContents, WatchedPage>();

  /** `onChange` is called when a page has settled, and when a settled one reloads, fails or is gone. */
  constructor(onChange: () => void) {
    this.#onChange = onChange;
  }

  /** Also starts to watch the workspace's pages. */
  hasSettledPage(serverId: string): boolean {
    // Watches all of them, even after one is known to be settled.
    const pages = listWebContentsByServerReference(serverId).map((contents) => this.#watch(contents));
    return pages.some((page) => page.isSettled());
  }

  stop(): void {
    this.#stopping.abort();
    for (const page of this.#watchedPages.values()) page.stop();
    this.#watchedPages.clear();
  }

  #watch(contents: WebContents): WatchedPage {
    const known = this.#watchedPages.get(contents);
    if (known) return known;
    const page = new WatchedPage(contents, this.#stopping.signal, this.#onChange);
    this.#watchedPages.set(contents, page);
    contents.once("destroyed", () => {
      if (!this.#watchedPages.delete(contents)) return;
      page.stop();
      this.#onChange();
    });
    return page;
  }
}

class WatchedPage {
  readonly #contents: WebContents;
  readonly #settling: BackgroundTimer;
  readonly #onChange: () => void;
  readonly #stopListening: Undo;
  #state: "loading" | "settling" | "settled" = "loading";

  constructor(contents: WebContents, stopped: AbortSignal, onChange: () => void) {
    this.#contents = contents;
    this.#settling = new BackgroundTimer(stopped);
    this.#onChange = onChange;
    const page = listenTo(contents);
    // A click on a download or an external link starts a navigation too, but the document stays and goes on
    // notifying.
    const stopWatching = onDocumentGone(contents, () => this.#forgetLoad());
    page.on("did-finish-load", () => this.#markLoaded());
    this.#stopListening = combineUndos(stopWatching, page.stop);
  }

  isSettled(): boolean {
    if (getPageFailure(this.#contents) || !showsWebApp(this.#contents)) return false;
    if (this.#state === "loading" && !this.#contents.isLoadingMainFrame()) this.#markLoaded();
    return this.#state === "settled";
  }

  stop(): void {
    this.#stopListening();
    this.#settling.cancel();
  }

  #forgetLoad(): void {
    const wasSettled = this.#state === "settled";
    this.#state = "loading";
    this.#settling.cancel();
    if (wasSettled) this.#onChange();
  }

  /** Also called for a page that had loaded before it was watched. */
  #markLoaded(): void {
    if (this.#state !== "loading") return;
    this.#state = "settling";
    this.#settling.arm(PAGE_SETTLE_MS, () => {
      this.#state = "settled";
      this.#onChange();
    });
  }
}
