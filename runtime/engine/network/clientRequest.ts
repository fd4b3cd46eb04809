/*
 * Presents a request sent through a session's `fetch` as a Node writable stream. Written parts
 * wait in `#body` or flow through `#upload`, and `#send` uses one or the other. The outcome comes
 * back as events, with "close" emitted after the send has settled.
 */
import { PassThrough, Readable, Writable } from "node:stream";
import type { ReadableStream } from "node:stream/web";
import type { ClientRequestConstructorOptions } from "electron";
import { type Session, session } from "../session/session.ts";

function readAddress({ url, protocol, hostname, port, path }: ClientRequestConstructorOptions): string {
  return url ?? `${protocol}//${hostname}${port ? `:${port}` : ""}${path ?? "/"}`;
}

/**
 * Implements `net.request`. Buffers the body and sends the request on `end()`. With `chunkedEncoding`, sends both
 * from the first write on.
 */
export class ClientRequest extends Writable {
  readonly #options: ClientRequestConstructorOptions;
  readonly #headers: Headers;
  readonly #aborting = new AbortController();
  readonly #body: Buffer[] = [];
  #upload: PassThrough | undefined;
  /**
   * Set this before the first write, because parts already buffered do not move into the upload
   * stream.
   */
  chunkedEncoding = false;

  constructor(given: ClientRequestConstructorOptions | string) {
    // The stream's own "close" is switched off because `#start` emits it once the response or
    // error is known.
    super({ emitClose: false });
    this.#options = typeof given === "string" ? { url: given } : given;
    this.#headers = new Headers(this.#options.headers as Record<string, string>);
  }

  setHeader(name: string, value: string): void {
    this.#headers.set(name, value);
  }

  getHeader(name: string): string | null {
    return this.#headers.get(name);
  }

  removeHeader(name: string): void {
    this.#headers.delete(name);
  }

  /**
   * The signal is aborted first, so the `catch` in `#start` sees it and emits no "error" for the
   * failed send.
   */
  abort(): void {
    this.#aborting.abort();
    this.emit("abort");
  }

  override _write(part: Buffer, _encoding: string, done: () => void): void {
    if (!this.chunkedEncoding) {
      this.#body.push(part);
      done();
      return;
    }
    if (!this.#upload) {
      this.#upload = new PassThrough();
      this.#start();
    }
    // Handing over `done` holds back the next write until the upload stream has taken this one.
    this.#upload.write(part, done);
  }

  override _final(done: () => void): void {
    done();
    if (this.#upload) this.#upload.end();
    else this.#start();
  }

  #start(): void {
    this.#send()
      .catch((error) => this.#aborting.signal.aborted || this.emit("error", error))
      .finally(() => this.emit("close"));
  }

  async #send(): Promise<void> {
    const { method = "GET", partition = "", useSessionCookies = false } = this.#options;
    const { credentials, redirect, bypassCustomProtocolHandlers } = this.#options;
    const owner = (this.#options.session as unknown as Session) ?? session.fromPartition(partition);
    const buffered = this.#body.length > 0 ? Buffer.concat(this.#body) : undefined;
    const response = await owner.fetch(readAddress(this.#options), {
      method,
      headers: this.#headers,
      body: this.#upload ? (Readable.toWeb(this.#upload) as ReadableStream<Uint8Array>) : buffered,
      duplex: "half",
      credentials: credentials ?? (useSessionCookies ? "include" : "omit"),
      bypassCustomProtocolHandlers,
      // The event goes out before the throw, so listeners learn the redirect's details even when
      // it is not followed.
      onRedirect: (...details) => {
        this.emit("redirect", ...details);
        if (redirect === "manual" || redirect === "error") throw new Error("Redirect was cancelled");
      },
      signal: this.#aborting.signal,
    });
    // A response without a body becomes an empty stream, so listeners can read both kinds alike.
    const answer = response.body ? Readable.fromWeb(response.body as ReadableStream) : Readable.from([]);
    this.emit(
      "response",
      Object.assign(answer, {
        statusCode: response.status,
        statusMessage: response.statusText,
        headers: Object.fromEntries(response.headers),
      }),
    );
  }
}
