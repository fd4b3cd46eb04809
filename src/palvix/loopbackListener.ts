import { once } from "node:events";
import type { IncomingMessage, RequestListener, Server } from "node:http";
import type { AddressInfo } from "node:net";

export const LOOPBACK_HOST = "127.0.0.1";

/** Checking `Host` defeats DNS rebinding, where a site points its own name at 127.0.0.1. */
export function isSentToLoopback({ headers, socket }: IncomingMessage): boolean {
  return [LOOPBACK_HOST, `${LOOPBACK_HOST}:${socket.localPort}`].includes(headers.host ?? "");
}

/** An HTTP server on a free port of 127.0.0.1, through which the system browser returns to Zorbel. */
export class LoopbackListener {
  readonly #server: Server;
  #started: Promise<number> | undefined;
  readonly #closing = new AbortController();

  constructor(onRequest: RequestListener, onError: (error: Error) => void) {
    // Loaded here because most runs never sign in, and an import would delay every start.
    const { createServer } = process.getBuiltinModule("node:http");
    this.#server = createServer(onRequest).on("error", onError).unref();
  }

  /** Undefined unless the server is listening. */
  get port(): number | undefined {
    return (this.#server.address() as AddressInfo | null)?.port;
  }

  /** Returns the port. Rejects if the server cannot start or is closed first. */
  listen(): Promise<number> {
    this.#started ??= this.#start();
    return this.#started;
  }

  async #start(): Promise<number> {
    const { signal } = this.#closing;
    const options = { host: LOOPBACK_HOST, port: 0, exclusive: true, signal };
    await once(this.#server.listen(options), "listening", { signal });
    return this.port!;
  }

  /** Closes the port and idle connections at once, and the others after `graceMs`. */
  close(graceMs: number): void {
    this.#closing.abort();
    setTimeout(() => this.#server.closeAllConnections(), graceMs).unref();
  }
}
