import type { Protocol } from "devtools-protocol";
import { emitVetoable } from "../shell/shellEvents.ts";
import { getApplication, type PageDialog } from "./applicationHooks.ts";
import type { Page } from "./chromiumPage.ts";
import type { DevtoolsSession } from "./connection.ts";
import { heartbeat } from "./heartbeat.ts";

type Opening = Protocol.Page.JavascriptDialogOpeningEvent & { readonly type: PageDialog["type"] };

/** The boxes that hold a page up until they are answered: its own, and the question whether it may be left. */
export class Dialogs {
  readonly #page: Page;
  #unloading: PromiseWithResolvers<boolean> | undefined;
  #refusal: Promise<unknown> = Promise.resolve();
  #open = 0;

  constructor(page: Page) {
    this.#page = page;
  }

  get isOpen(): boolean {
    return this.#open > 0;
  }

  /** Until the page has heard that it may stay, it cannot be asked again to go. */
  get refusal(): Promise<unknown> {
    return this.#refusal;
  }

  follow(devtools: DevtoolsSession): void {
    devtools.watch("Page.javascriptDialogOpening", ({ type, ...opening }) => {
      if (type !== "beforeunload") void this.#show({ type, ...opening }, devtools);
    });
    // In its turn: what the page sent before may still be held.
    devtools.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type === "beforeunload") this.#hearRefusal(devtools);
    });
  }

  /** Runs the page's unload handlers; the page is gone afterwards unless they refuse. */
  async askToUnload(): Promise<boolean> {
    if (!this.#page.hasScripts) {
      this.#page.destroy();
      return true;
    }
    this.#unloading ??= this.#startUnloading();
    return this.#unloading.promise;
  }

  #startUnloading(): PromiseWithResolvers<boolean> {
    const { devtools } = this.#page;
    void this.#refusal.then(() => {
      // Without a person's touch Chromium does not ask a page whether it may be left. Electron always asks.
      devtools.tell("Runtime.evaluate", { expression: "0", userGesture: true });
      devtools.tell("Page.close");
    });
    // A page that hangs has nothing to say. Chromium gives up on it by itself, but not while DevTools looks on.
    const patience = setTimeout(() => {
      if (!this.isOpen) this.#page.destroy();
    }, heartbeat.patience);
    const unloading = Promise.withResolvers<boolean>();
    void unloading.promise.then(() => clearTimeout(patience));
    return unloading;
  }

  /** The page has gone, and with it every question to it. */
  settle(): void {
    this.#finishUnloading(true);
  }

  #finishUnloading(isGone: boolean): void {
    this.#unloading?.resolve(isGone);
    this.#unloading = undefined;
  }

  #hearRefusal(devtools: DevtoolsSession): void {
    // Whoever prevents the prevention lets the page go.
    const accept = emitVetoable(this.#page.contents, "will-prevent-unload");
    devtools.tell("Page.handleJavaScriptDialog", { accept });
    if (accept) return;
    this.#refusal = devtools.send("Runtime.evaluate", { expression: "0" }).catch(() => {});
    this.#finishUnloading(false);
  }

  async #show(opening: Opening, devtools: DevtoolsSession): Promise<void> {
    this.#open += 1;
    const answer = await this.#answer(opening);
    this.#open -= 1;
    devtools.tell("Page.handleJavaScriptDialog", answer);
  }

  async #answer({
    type,
    frameId,
    message,
    defaultPrompt = "",
  }: Opening): Promise<Protocol.Page.HandleJavaScriptDialogRequest> {
    const { contents, questions, frames } = this.#page;
    const reply = await questions.answer(frames.find(frameId) ?? frames.main, message);
    if (reply !== undefined) return { accept: true, promptText: reply };
    return getApplication().showPageDialog(contents, { type, message, defaultText: defaultPrompt });
  }
}
