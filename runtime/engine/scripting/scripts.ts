/*
 * Evaluates source text in a frame's page world or in a numbered isolated world, over the page's
 * DevTools session. Both routes first look up an execution context id and then share one
 * evaluation step, which waits for a returned promise and passes the result back by value. What
 * the script throws or rejects with becomes the rejection of the returned promise.
 */
import type { Protocol } from "devtools-protocol";
import type { Page } from "../pages/chromiumPage.ts";
import { WebFrameMain } from "../pages/webFrameMain.ts";

/** Implements `executeJavaScript` and `executeJavaScriptInIsolatedWorld`. */
export class Scripts {
  readonly #page: Page;

  constructor(page: Page) {
    this.#page = page;
  }

  run(frame: WebFrameMain, code: string, userGesture: boolean): Promise<unknown> {
    const contextId = this.#page.frames.contextOf(frame, "page");
    return this.#evaluate(contextId, code, userGesture);
  }

  async runInWorld(
    frame: WebFrameMain,
    worldId: number,
    codes: string[],
    userGesture: boolean,
  ): Promise<unknown> {
    const contextId = await this.#enterWorld(frame, `world ${worldId}`);
    let result: unknown;
    // The scripts run strictly in order, each one settled before the next starts. The first that
    // throws stops the rest, and an empty list gives undefined.
    for (const code of codes) result = await this.#evaluate(contextId, code, userGesture);
    return result;
  }

  async #enterWorld(frame: WebFrameMain, worldName: string): Promise<number> {
    const known = this.#page.frames.contextOf(frame, "other", worldName);
    if (known !== undefined) return known;
    const { frameId } = WebFrameMain.documentOf(frame)!;
    const { executionContextId } = await this.#page.devtools.send("Page.createIsolatedWorld", {
      frameId,
      worldName,
    });
    return executionContextId;
  }

  async #evaluate(contextId: number | undefined, expression: string, userGesture: boolean): Promise<unknown> {
    let answer: Protocol.Runtime.EvaluateResponse;
    try {
      answer = await this.#page.devtools.send("Runtime.evaluate", {
        expression,
        contextId,
        userGesture,
        awaitPromise: true,
        returnByValue: true,
      });
    } catch {
      // The document is gone. Electron's promise never settles in that case, so neither does this one.
      return new Promise(() => {});
    }
    if (answer.exceptionDetails) throw await this.#readException(answer.exceptionDetails);
    return answer.result.value;
  }

  async #readException({ exception, text }: Protocol.Runtime.ExceptionDetails): Promise<unknown> {
    // A thrown 42 rejects with 42 itself. An Error arrives only as a remote object, so its message
    // needs a second call, and a TypeError comes back as a plain Error with the same message.
    if (exception?.subtype !== "error") return exception ? exception.value : new Error(text);
    const { result } = await this.#page.devtools.send("Runtime.callFunctionOn", {
      objectId: exception.objectId,
      functionDeclaration: "function () { return String(this.message) }",
      returnByValue: true,
    });
    return new Error(result.value);
  }
}
