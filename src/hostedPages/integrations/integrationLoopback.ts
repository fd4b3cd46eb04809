import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from "node:http";
import { t } from "../../i18n/translate.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { renderBrowserPage } from "../../palvix/browserPage.ts";
import { isSentToLoopback, LOOPBACK_HOST, LoopbackListener } from "../../palvix/loopbackListener.ts";
import { type BootstrapHandoff, parseBootstrapHandoff } from "./integrationLinks.ts";

const logger = createLogger("integrationOAuth");

const LOOPBACK_REDEEM_TIMEOUT_MS = 30_000;
const LAST_RESPONSE_GRACE_MS = 1000;

interface LoopbackHandlers {
  /** Returns true if the handoff belongs to this attempt and was delivered. */
  deliver(handoff: BootstrapHandoff): boolean;
  /** Called if the browser's request has been held for too long. */
  onTimeout(): void;
}

function parseRequest(request: IncomingMessage): BootstrapHandoff | undefined {
  const { method, url = "" } = request;
  if (method !== "GET" || !isSentToLoopback(request) || !url.startsWith("/")) return undefined;
  const target = tryParseUrl(`http://${LOOPBACK_HOST}${url}`);
  return target?.pathname === "/integration-bootstrap"
    ? parseBootstrapHandoff(target.searchParams)
    : undefined;
}

function renderFailurePage(): string {
  return renderBrowserPage({ title: "Zorbel", heading: t("login.browserResult.connectionFailedBody") });
}

/** Returns false if the browser is no longer waiting for the response. */
function finishLoopbackResponse(
  response: ServerResponse,
  status: number,
  headers: OutgoingHttpHeaders,
  body?: string,
) {
  if (response.writableEnded || response.destroyed) return false;
  try {
    response.writeHead(status, { "Cache-Control": "no-store", ...headers }).end(body);
    return true;
  } catch (error) {
    logger.warn("Integration OAuth loopback response failed", errorLogFields(error));
    return false;
  }
}

/**
 * The loopback server of one attempt. It holds the browser's request while the hosted page redeems the
 * handoff, so that the same browser tab can then be redirected to the provider.
 */
export class IntegrationLoopback {
  readonly #listener = new LoopbackListener(
    (request, response) => this.#handle(request, response),
    (error) => logger.warn("Integration OAuth loopback server error", errorLogFields(error)),
  );
  readonly #handlers: LoopbackHandlers;
  #heldLoopbackResponse: { readonly response: ServerResponse; readonly timer: NodeJS.Timeout } | undefined;

  constructor(handlers: LoopbackHandlers) {
    this.#handlers = handlers;
  }

  /** Undefined unless the server is listening. */
  get port(): number | undefined {
    return this.#listener.port;
  }

  /** Never rejects: without a server, the attempt continues through the app's URL scheme. */
  async listen(): Promise<void> {
    try {
      await this.#listener.listen();
    } catch (error) {
      logger.warn("Integration OAuth loopback server could not bind", errorLogFields(error));
    }
  }

  /** Returns false if no request was held, or the browser had given up on it. */
  redirectHeldRequest(url: string): boolean {
    const response = this.#release();
    return response !== undefined && finishLoopbackResponse(response, 302, { Location: url });
  }

  /** Answers a held request with the failure page and stops the server. */
  close(): void {
    const response = this.#release();
    // Before responding: closing drops every connection whose response has ended, even if unsent.
    this.#listener.close(response ? LAST_RESPONSE_GRACE_MS : 0);
    const headers = { "Content-Type": "text/html; charset=utf-8", Connection: "close" };
    if (response) finishLoopbackResponse(response, 502, headers, renderFailurePage());
  }

  #handle(request: IncomingMessage, response: ServerResponse): void {
    const handoff = parseRequest(request);
    if (!handoff || this.#heldLoopbackResponse || !this.#handlers.deliver(handoff)) {
      finishLoopbackResponse(response, 404, {});
      return;
    }
    const timer = setTimeout(() => this.#handlers.onTimeout(), LOOPBACK_REDEEM_TIMEOUT_MS).unref();
    this.#heldLoopbackResponse = { response, timer };
  }

  #release(): ServerResponse | undefined {
    const { response, timer } = this.#heldLoopbackResponse ?? {};
    this.#heldLoopbackResponse = undefined;
    clearTimeout(timer);
    return response;
  }
}
