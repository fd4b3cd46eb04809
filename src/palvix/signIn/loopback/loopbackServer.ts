import { createLogger } from "../../../logging/logger.shared.ts";
import { LoopbackListener } from "../../loopbackListener.ts";
import { handleLoopbackRequest, type LoopbackCallbackHandler } from "./loopbackRequests.ts";
import { createLoopbackProofKey, formatLoopbackState, type LoopbackProofKey } from "./loopbackState.ts";

const logger = createLogger("palvix/oauth");

/** How long an answer that is being sent may take after the server has been released. */
const LOOPBACK_RELEASE_GRACE_MS = 2000;

/**
 * Receives sign-in callbacks on 127.0.0.1, where the app's URL scheme cannot be relied on. Installing a
 * handler opens no port: the server listens only while a sign-in is pending.
 */
export class AppAuthLoopback {
  #handler: LoopbackCallbackHandler | undefined;
  #listener: LoopbackListener | undefined;
  #loopbackProofKey: LoopbackProofKey | undefined;

  get isWindowsAppAuthLoopbackInstalled(): boolean {
    return this.#handler !== undefined;
  }

  get port(): number | undefined {
    return this.#listener?.port;
  }

  registerWindowsAppAuthLoopbackHandler(handler: LoopbackCallbackHandler): void {
    this.#handler = handler;
  }

  /** Starts the server if necessary. Returns undefined if no handler is installed or the start fails. */
  async ensureWindowsAppAuthLoopback(): Promise<number | undefined> {
    if (!this.isWindowsAppAuthLoopbackInstalled) return undefined;
    try {
      this.#listener ??= this.#createListener();
      return await this.#listener.listen();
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
    this.#listener?.close(LOOPBACK_RELEASE_GRACE_MS);
    this.#listener = undefined;
  }

  closeWindowsAppAuthLoopback(): void {
    this.releaseWindowsAppAuthLoopback();
    this.#handler = undefined;
  }

  #ensureLoopbackProofKey(): LoopbackProofKey {
    this.#loopbackProofKey ??= createLoopbackProofKey();
    return this.#loopbackProofKey;
  }

  #createListener(): LoopbackListener {
    const proofKey = this.#ensureLoopbackProofKey();
    const listener: LoopbackListener = new LoopbackListener(
      (request, response) =>
        handleLoopbackRequest(request, response, { port: listener.port, proofKey, handler: this.#handler }),
      () => {
        listener.close(0);
        if (this.#listener === listener) this.#listener = undefined;
      },
    );
    return listener;
  }
}
