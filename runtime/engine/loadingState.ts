import { emitSafely } from "../shell/shellEvents.ts";
import type { Page } from "./chromiumPage.ts";

/** A page loads as long as one of its frames does. */
export class LoadingState {
  readonly #page: Page;
  readonly #frames = new Set<string>();

  constructor(page: Page) {
    this.#page = page;
  }

  get isLoading(): boolean {
    return this.#frames.size > 0;
  }

  get isLoadingMainFrame(): boolean {
    return this.#frames.has("");
  }

  start(frameId: string): void {
    const wasLoading = this.isLoading;
    this.#frames.add(this.#name(frameId));
    if (!wasLoading) emitSafely(this.#page.contents, "did-start-loading");
  }

  stop(frameId: string): void {
    const wasLoading = this.isLoading;
    this.#frames.delete(this.#name(frameId));
    if (wasLoading && !this.isLoading) emitSafely(this.#page.contents, "did-stop-loading");
  }

  /** Nothing loads any more, because the page's process is gone. */
  reset(): void {
    for (const frame of [...this.#frames]) this.stop(frame);
  }

  /** The main frame has no id yet when the first page is asked for. */
  #name(frameId: string): string {
    return this.#page.frames.isMain(frameId) ? "" : frameId;
  }
}
