/*
 * Turns packed text from a page into events and handler calls, and sends messages and replies back
 * through the DevTools protocol. Each message is a JSON header, a newline and a value packed by
 * the cloner. Incoming text enters at `receive`, which raises an event or runs an `invoke`
 * handler, while blocking requests enter at `answerSync`. Outgoing values pass through `#deliver`,
 * which posts them, queues them until `open` is called for the frame, or drops them if the
 * document has changed.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { emitSafely } from "../../shell/shellEvents.ts";
import type { Page } from "../pages/chromiumPage.ts";
import { type FrameDocument, WebFrameMain } from "../pages/webFrameMain.ts";
import { createCloner } from "./clone.shared.ts";
import { type IpcMain, ipcMain } from "./ipcMain.ts";

/**
 * Upper bound on the wait for a popup, so one that does not report cannot hold its caller forever.
 */
const JOIN_TIMEOUT_MS = 1000;

/**
 * Encoding passes the offset and length, so a view of part of a buffer yields only its own bytes.
 * Decoding copies into a new `Uint8Array`, because a small `Buffer` may sit in Node's shared pool
 * and the cloner uses the whole underlying `buffer`.
 */
const cloner = createCloner({
  encode: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64"),
  decode: (text) => new Uint8Array(Buffer.from(text, "base64")),
});

type Header =
  ["send", channel: string] | ["invoke", channel: string, id: number] | ["preload-error"] | ["worlds-joined"];

/** Carries IPC messages between a page's bridge script and the main process, preserving their order. */
export class Channels {
  readonly #page: Page;
  /**
   * One promise for the page's lifetime: once it is resolved, later waits finish immediately and
   * repeated reports change nothing.
   */
  readonly #worldsJoined = Promise.withResolvers<void>();
  /** Messages queued for documents whose bridge world does not exist yet. */
  readonly #early = new WeakMap<FrameDocument, string[]>();

  constructor(page: Page) {
    this.#page = page;
  }

  send(frame: WebFrameMain, channel: string, parameters: unknown[]): void {
    this.#deliver(frame, WebFrameMain.documentOf(frame), ["message", channel], parameters);
  }

  receive(frame: WebFrameMain, message: string): void {
    // JSON escapes newlines inside strings, so the first raw newline ends the header.
    // `["send","a"]`, a newline and `j[1]` give channel "a" and parameters [1].
    const end = message.indexOf("\n");
    const header = JSON.parse(message.slice(0, end)) as Header;
    const value = cloner.unpack(message.slice(end + 1));
    if (header[0] === "worlds-joined") {
      this.#worldsJoined.resolve();
    } else if (header[0] === "preload-error") {
      const { contents, preferences } = this.#page;
      emitSafely(contents, "preload-error", {}, preferences.preload, value);
    } else if (header[0] === "send") {
      this.#raise(frame, header[1], value as unknown[]);
    } else {
      // Not awaited, so a slow handler does not hold up later messages. `#answer` turns a
      // handler's failure into an error reply.
      void this.#answer(frame, header[1], header[2], value as unknown[]);
    }
  }

  /** Flushes the queued messages. Called when the frame's bridge world has been created. */
  open(frame: WebFrameMain, contextId: number): void {
    const document = WebFrameMain.documentOf(frame)!;
    const early = this.#early.get(document) ?? [];
    // Removed before posting, so that opening the same document again does not send the messages
    // twice.
    this.#early.delete(document);
    for (const message of early) this.#post(contextId, message);
  }

  /** Waits until a new popup's main world and bridge world have connected, or until the timeout. */
  async untilWorldsJoined(): Promise<void> {
    // With `ref: false` the timer does not keep the process alive.
    await Promise.race([this.#worldsJoined.promise, sleep(JOIN_TIMEOUT_MS, undefined, { ref: false })]);
  }

  #raise(frame: WebFrameMain, channel: string, parameters: unknown[]): void {
    const { contents } = this.#page;
    // The event is the target of the assignment, which keeps its `senderFrame` getter live.
    // Spreading it into a new object would freeze the current value.
    const event = Object.assign(this.#createEvent(frame), {
      ports: [],
      reply: (replyChannel: string, ...values: unknown[]) => frame.send(replyChannel, ...values),
    });
    emitSafely(contents, "ipc-message", event, channel, ...parameters);
    for (const target of this.#listenersFor(frame)) emitSafely(target, channel, event, ...parameters);
  }

  /** Resolves once a listener has set the event's `returnValue`. The page is blocked until then. */
  async answerSync(frame: WebFrameMain, channel: string, packedParameters: string): Promise<string> {
    const parameters = cloner.unpack(packedParameters) as unknown[];
    const answer = Promise.withResolvers<unknown>();
    // Only the first assignment counts, since a promise settles once. With no assignment at all,
    // the page stays blocked.
    const event = Object.defineProperty(this.#createEvent(frame), "returnValue", { set: answer.resolve });
    emitSafely(this.#page.contents, "ipc-message-sync", event, channel, ...parameters);
    for (const target of this.#listenersFor(frame)) emitSafely(target, channel, event, ...parameters);
    // Packing throws if the value cannot be cloned. `SyncRequestHandler.answer` catches that and
    // responds with "null", which unblocks the page.
    return cloner.pack(await answer.promise);
  }

  async #answer(frame: WebFrameMain, channel: string, id: number, parameters: unknown[]): Promise<void> {
    // Taken before the handler runs, so `#deliver` can tell whether the caller's document is still
    // the current one.
    const document = WebFrameMain.documentOf(frame);
    const event = this.#createEvent(frame);
    // The first target with a handler wins: the frame's own, then the page's, then the global one.
    const handler = this.#listenersFor(frame)
      .map((target) => target.handlerOf(channel))
      .find((found) => found !== undefined);
    try {
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      const result = await handler(event as never, ...(parameters as never[]));
      // Must stay inside the `try`: a result that cannot be cloned throws here and is reported as
      // an error.
      this.#deliver(frame, document, ["result", id], result);
    } catch (error) {
      console.error(`Error occurred in handler for '${channel}':`, error);
      // `String(error)` gives text such as "TypeError: no such thing". The stack and extra
      // properties are not sent.
      this.#deliver(frame, document, ["error", id], String(error));
    }
  }

  #createEvent(frame: WebFrameMain) {
    const document = WebFrameMain.documentOf(frame);
    return {
      type: "frame",
      sender: this.#page.contents,
      processId: frame.processId,
      frameId: frame.routingId,
      /** Null once the frame has navigated or been destroyed. */
      get senderFrame() {
        return WebFrameMain.documentOf(frame) === document ? frame : null;
      },
    };
  }

  #listenersFor(frame: WebFrameMain): IpcMain[] {
    // The order is that of delivery, from the narrowest target to the widest. A destroyed frame
    // adds no target of its own.
    const own = frame.isDestroyed() ? [] : [frame.ipc];
    return [...own, this.#page.contents.ipc, ipcMain];
  }

  #deliver(
    frame: WebFrameMain,
    document: FrameDocument | undefined,
    header: readonly unknown[],
    value: unknown,
  ): void {
    // Packing comes before the document check, so a value that cannot be cloned throws even when
    // the frame has gone.
    const message = `${JSON.stringify(header)}\n${cloner.pack(value)}`;
    // The frame may have navigated or closed while an `invoke` handler ran.
    if (!document || WebFrameMain.documentOf(frame) !== document) return;
    // Without a bridge world the message is queued if one is expected, and otherwise dropped.
    const contextId = this.#page.frames.contextOf(frame, "bridge");
    if (contextId !== undefined) this.#post(contextId, message);
    else if (this.#page.expectsBridge(frame))
      this.#early.set(document, [...(this.#early.get(document) ?? []), message]);
  }

  /**
   * Callers do not await this. It reaches `send` before its first suspension, so messages are
   * issued in the order of the calls.
   */
  async #post(executionContextId: number, message: string): Promise<void> {
    const receive = JSON.stringify(this.#page.worlds.settings.receive);
    const functionDeclaration = `function (message) { globalThis[${receive}]?.(message) }`;
    // The message travels as an argument and not as source text, so it needs no escaping.
    const call = { executionContextId, functionDeclaration, arguments: [{ value: message }] };
    // Drop the message if the page is gone by now.
    await this.#page.devtools.send("Runtime.callFunctionOn", call).catch(() => {});
  }
}
