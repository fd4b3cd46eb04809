import type { Server } from "node:http";
import { createLogger } from "../../../logging/logger.shared.ts";
import {
  handleLoopbackRequest,
  type LoopbackCallbackHandler,
  WINDOWS_APP_AUTH_LOOPBACK_HOST,
} from "./loopbackRequests.ts";
import { createLoopbackProofKey, formatLoopbackState, type LoopbackProofKey } from "./loopbackState.ts";

const logger = createLogger("palvix/oauth");

/** How long an answer that is being sent may take after the server has been released. */
const LOOPBACK_RELEASE_GRACE_MS = 2000;

interface Listening {
  readonly server: Server;
  readonly started: PromiseWithResolvers<number>;
  port?: number;
}

/**
 * Receives sign-in callbacks on 127.0.0.1, where the app's URL scheme cannot be relied on. Installing a
 * handler opens no port: the server listens only while a sign-in is pending.
 */
export class AppAuthLoopback {
  #handler: LoopbackCallbackHandler | undefined;
  #listening: Listening | undefined;
  #loopbackProofKey: LoopbackProofKey | undefined;

  get isWindowsAppAuthLoopbackInstalled(): boolean {
    return this.#handler !== undefined;
  }

  get port(): number | undefined {
    return this.#listening?.port;
  }

  registerWindowsAppAuthLoopbackHandler(handler: LoopbackCallbackHandler): void {
    this.#handler = handler;
  }

  /** Starts the server if necessary. Returns undefined if no handler is installed or the start fails. */
  async ensureWindowsAppAuthLoopback(): Promise<number | undefined> {
    if (!this.isWindowsAppAuthLoopbackInstalled) return undefined;
    try {
      this.#listening ??= this.#listen();
      return await this.#listening.started.promise;
    } catch (error) {
      logger.warn("Could not start the sign-in loopback server", error);
      return undefined;
    }
  }

  createWindowsAppAuthLoopbackState(nonce: string, port: number): string {
    return formatLoopbackState({
      nonce,
      port,
      keyFingerprint: this.#ensureLoopbackProofKey().keyFingerprint,
    });
  }

  /** Stops the server, or its start. The handler stays installed. */
  releaseWindowsAppAuthLoopback(): void {
    if (!this.#listening) return;
    const { server, started } = this.#listening;
    this.#listening = undefined;
    started.reject(new Error("Windows app-auth listener was closed."));
    // `close` also ends the idle connections.
    server.close();
    setTimeout(() => server.closeAllConnections(), LOOPBACK_RELEASE_GRACE_MS).unref();
  }

  closeWindowsAppAuthLoopback(): void {
    this.releaseWindowsAppAuthLoopback();
    this.#handler = undefined;
  }

  #ensureLoopbackProofKey(): LoopbackProofKey {
    this.#loopbackProofKey ??= createLoopbackProofKey();
    return this.#loopbackProofKey;
  }

  #listen(): Listening {
    const proofKey = this.#ensureLoopbackProofKey();
    // Loaded here because most runs never sign in, and an import would delay every start.
    const server = process.getBuiltinModule("node:http").createServer((request, response) => {
      const port = this.#listening === listening ? listening.port : undefined;
      handleLoopbackRequest(request, response, { port, proofKey, handler: this.#handler });
    });
    const listening: Listening = { server, started: Promise.withResolvers() };
    const drop = (error: Error) => {
      if (this.#listening === listening) this.#listening = undefined;
      listening.started.reject(error);
      server.close();
      server.closeAllConnections();
    };
    server.on("error", drop);
    server.listen({ host: WINDOWS_APP_AUTH_LOOPBACK_HOST, port: 0, exclusive: true }, () => {
      const address = server.address();
      if (this.#listening !== listening) {
        drop(new Error("Windows app-auth listener was superseded."));
      } else if (address === null || typeof address === "string") {
        drop(new Error("Windows app-auth loopback listener has no TCP address."));
      } else {
        listening.port = address.port;
        listening.started.resolve(address.port);
      }
    });
    server.unref();
    return listening;
  }
}
