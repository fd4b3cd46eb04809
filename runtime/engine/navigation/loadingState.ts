import { emitSafely } from "../../shell/shellEvents.ts";
import type { Page } from "../pages/chromiumPage.ts";

/** Emits 'did-start-loading' and 'did-stop-loading'. A page is loading while any of its frames is. */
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

  /** Stops all loading. Called when the renderer has crashed. */
  reset(): void {
    for (const frame of [...this.#frames]) this.stop(frame);
  }

  /** The main frame is keyed as "", because it has no id yet when the first load starts. */
  #name(frameId: string): string {
    return this.#page.frames.isMain(frameId) ? "" : frameId;
  }
}
