import type { Protocol } from "devtools-protocol";
import { emitVetoable } from "../../shell/shellEvents.ts";
import { getApplication, type PageDialog } from "../applicationHooks.ts";
import type { DevtoolsSession } from "../browser/connection.ts";
import type { Page } from "./chromiumPage.ts";
import { heartbeat } from "./heartbeat.ts";
import type { WebFrameMain } from "./webFrameMain.ts";

type Opening = Protocol.Page.JavascriptDialogOpeningEvent & { readonly type: PageDialog["type"] | "prompt" };

/** Handles the JavaScript dialogs that block a page: `alert`, `confirm`, `prompt` and `beforeunload`. */
export class Dialogs {
  readonly #page: Page;
  #unloading: PromiseWithResolvers<boolean> | undefined;
  #refusal: Promise<unknown> = Promise.resolve();
  #open = 0;
  /** The number of dialogs that each origin has shown. Infinity once the user has suppressed them. */
  readonly #shownByOrigin = new Map<string, number>();

  constructor(page: Page) {
    this.#page = page;
  }

  get isOpen(): boolean {
    return this.#open > 0;
  }

  /** Resolves once the page has processed its last cancelled unload. It cannot be unloaded again earlier. */
  get refusal(): Promise<unknown> {
    return this.#refusal;
  }

  follow(devtools: DevtoolsSession): void {
    devtools.watch("Page.javascriptDialogOpening", ({ type, ...opening }) => {
      if (type !== "beforeunload") void this.#show({ type, ...opening }, devtools);
    });
    // Use `on`, not `watch`: 'will-prevent-unload' must not overtake IPC messages that are still queued.
    devtools.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type === "beforeunload") this.#handleBeforeUnload(devtools);
    });
  }

  /** Runs `beforeunload` and closes the page. Resolves to false if the page prevented the unload. */
  async runBeforeUnload(): Promise<boolean> {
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
      // Chromium honours `beforeunload` only after a user gesture. Electron always does, so fake one.
      devtools.sendAndForget("Runtime.evaluate", { expression: "0", userGesture: true });
      devtools.sendAndForget("Page.close");
    });
    // Chromium normally force-closes a hung page, but not while DevTools is attached.
    const timeout = setTimeout(() => {
      if (!this.isOpen) this.#page.destroy();
    }, heartbeat.timeout);
    const unloading = Promise.withResolvers<boolean>();
    void unloading.promise.then(() => clearTimeout(timeout));
    return unloading;
  }

  /** Resolves a pending `runBeforeUnload`. Called when the page has closed. */
  settle(): void {
    this.#finishUnloading(true);
  }

  #finishUnloading(isGone: boolean): void {
    this.#unloading?.resolve(isGone);
    this.#unloading = undefined;
  }

  #handleBeforeUnload(devtools: DevtoolsSession): void {
    // `preventDefault()` on 'will-prevent-unload' overrides the page and lets it unload.
    const accept = emitVetoable(this.#page.contents, "will-prevent-unload");
    devtools.sendAndForget("Page.handleJavaScriptDialog", { accept });
    if (accept) return;
    this.#refusal = devtools.send("Runtime.evaluate", { expression: "0" }).catch(() => {});
    this.#finishUnloading(false);
    this.#page.navigation.cancelUnload();
  }

  async #show(opening: Opening, devtools: DevtoolsSession): Promise<void> {
    this.#open += 1;
    const answer = await this.#answer(opening);
    this.#open -= 1;
    devtools.sendAndForget("Page.handleJavaScriptDialog", answer);
  }

  async #answer(opening: Opening): Promise<Protocol.Page.HandleJavaScriptDialogRequest> {
    const { syncRequests, frames, isClosed } = this.#page;
    if (isClosed) return { accept: false };
    const frame = frames.find(opening.frameId) ?? frames.main;
    const reply = await syncRequests.answer(frame, opening.message);
    if (reply !== undefined) return { accept: true, promptText: reply };
    return { accept: await this.#askUser(frame, opening) };
  }

  /** Electron does not support `prompt()`, so it is cancelled immediately. */
  async #askUser({ origin }: WebFrameMain, { type, message }: Opening): Promise<boolean> {
    const shown = this.#shownByOrigin.get(origin) ?? 0;
    if (type === "prompt" || shown === Number.POSITIVE_INFINITY) return false;
    this.#shownByOrigin.set(origin, shown + 1);
    const { contents, preferences } = this.#page;
    const label = preferences.safeDialogsMessage ?? "Prevent this app from creating additional dialogs";
    const checkboxLabel = preferences.safeDialogs && shown > 0 ? label : undefined;
    const answer = await getApplication().showPageDialog(contents, { type, message, checkboxLabel });
    if (answer.checkboxChecked) this.#shownByOrigin.set(origin, Number.POSITIVE_INFINITY);
    return answer.accept;
  }
}
