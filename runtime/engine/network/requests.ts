/*
 * Decides what becomes of a request that Chromium has paused: fail it, redirect it, fulfil it from
 * the main process or let it continue. `handleRequest` is the entry point and tries these in a
 * fixed order, with `onBeforeRequest` first, then protocol handlers, then the network. A document
 * request that goes to the network pauses a second time with its response, which takes the
 * `passResponse` branch. Errors thrown by the hooks, handlers and network steps meet in one catch,
 * which turns them into a Chromium error reason.
 */
import type { Protocol } from "devtools-protocol";
import type { Browser } from "../browser/browserProcess.ts";
import type { Page } from "../pages/chromiumPage.ts";
import { isBrowserScheme } from "./browserSchemes.shared.ts";
import {
  allowEveryOrigin,
  answerPreflight,
  describeRequest,
  isAnswered,
  isIcon,
  isRedirect,
  type Paused,
  POLICY,
  prepareHeaders,
  readBody,
  readUrl,
  toFulfilment,
  toRequest,
} from "./pausedRequest.ts";
import { exchange, toResponse } from "./sessionFetch.ts";
import type { RequestDetails } from "./webRequest.ts";

type ErrorReason = Protocol.Network.ErrorReason;

/**
 * Looked up by the exact message of a caught error. A message that is not a key here is logged and
 * reported to Chromium as "Failed".
 */
const REASONS: Readonly<Record<string, ErrorReason>> = {
  "net::ERR_BLOCKED_BY_CLIENT": "BlockedByClient",
  "net::ERR_CONNECTION_REFUSED": "ConnectionRefused",
  "net::ERR_CONNECTION_RESET": "ConnectionReset",
  "net::ERR_CONNECTION_TIMED_OUT": "TimedOut",
  "net::ERR_INTERNET_DISCONNECTED": "InternetDisconnected",
  "net::ERR_NAME_NOT_RESOLVED": "NameNotResolved",
};

/** Handles `Fetch.requestPaused`: runs navigation events, `webRequest` hooks and protocol handlers. */
export async function handleRequest(browser: Browser, paused: Paused): Promise<void> {
  const { devtools } = browser;
  const { requestId, frameId, resourceType } = paused;
  const page = browser.pageOf(frameId);
  if (isAnswered(paused)) return passResponse(browser, page, paused);
  if (isIcon(paused)) return devtools.sendAndForget("Fetch.fulfillRequest", { requestId, responseCode: 204 });

  const fail = (errorReason: ErrorReason) =>
    devtools.sendAndForget("Fetch.failRequest", { requestId, errorReason });
  // The request of an `<a download>` link has the type "Document" too, but no `networkId`.
  const isNavigation = resourceType === "Document" && paused.networkId !== undefined;
  // Keeps the chain of document URLs for the frame. A redirect extends the stored list, so A
  // redirecting to B gives [A, B]. A fresh navigation starts a new list, headed by the redirecting
  // document if the page's navigation knows one.
  if (resourceType === "Document") {
    const source = isNavigation ? page?.navigation.findRedirectingDocument(frameId) : undefined;
    const earlier = isRedirect(paused) ? browser.documentRequests.get(frameId) : source && [source];
    browser.documentRequests.set(frameId, [...(earlier ?? []), readUrl(paused)]);
  }
  if (isNavigation && page) {
    await page.isReady;
    if (!page.navigation.allows(frameId, readUrl(paused), isRedirect(paused))) return fail("Aborted");
  }
  // Checked after the wait for `isReady`, because the page can close in the meantime.
  if (page?.isClosed) return fail("Aborted");
  try {
    const details = describeRequest(paused, page);
    const { webRequest, protocol } = browser.sessionOf(frameId);
    const { cancel, redirectURL } = await webRequest.ask("onBeforeRequest", details);
    if (cancel) return fail("BlockedByClient");
    // The redirect target comes back as a new paused request, so the hooks and handlers run again
    // for the new URL.
    if (redirectURL) return redirect(browser, requestId, redirectURL);

    // Comes before the handler lookup, so a preflight answered here never reaches the app's
    // handler.
    const preflight = answerPreflight(paused, details.url);
    if (preflight) return devtools.sendAndForget("Fetch.fulfillRequest", { requestId, ...preflight });
    const handler = protocol.handlerFor(details.url);
    if (handler) {
      const response = await handler(toRequest(paused, page));
      // `Response.error()` has status 0, which cannot be sent as a fulfilled response.
      if (response.type === "error") return fail("Failed");
      const fulfilment = await toFulfilment(allowEveryOrigin(response, paused, details.url), page);
      return devtools.sendAndForget("Fetch.fulfillRequest", { requestId, ...fulfilment });
    }
    if (!isBrowserScheme(details.url)) return fail("Failed");
    // The path must be chosen before anything is sent, since a request continued in Chromium does
    // not come back for `onHeadersReceived`. The `await` matters in this `return`: without it, a
    // rejection would bypass the catch below and leave the request paused.
    if (webRequest.watches("onHeadersReceived", details))
      return await fetchInMainProcess(browser, paused, details);
    await passRequest(browser, paused, details);
  } catch (error) {
    const reason = REASONS[(error as Error).message];
    if (!reason) console.error(`Failed to handle the request for ${readUrl(paused)}:`, error);
    fail(reason ?? "Failed");
  }
}

/**
 * Status 307 makes Chromium repeat the method and body at the new address.
 */
function redirect({ devtools }: Browser, requestId: string, address: string): void {
  const responseHeaders = [{ name: "location", value: address }];
  devtools.sendAndForget("Fetch.fulfillRequest", { requestId, responseCode: 307, responseHeaders });
}

/**
 * Runs the second hook and lets Chromium send the request. A cancel is thrown, not answered here,
 * so that the catch in `handleRequest` reports it as "BlockedByClient".
 */
async function passRequest(browser: Browser, paused: Paused, details: RequestDetails): Promise<void> {
  const { requestId, frameId, resourceType, request } = paused;
  const { webRequest } = browser.sessionOf(frameId);
  const requestHeaders = request.headers as Record<string, string>;
  const sending = await webRequest.ask("onBeforeSendHeaders", { ...details, requestHeaders });
  if (sending.cancel) throw new Error("net::ERR_BLOCKED_BY_CLIENT");
  // Without headers from the listener this stays undefined and Chromium sends its own. A returned
  // set replaces them all, so a header the listener leaves out is not sent. An array value is
  // joined: ["a", "b"] becomes "a,b".
  const headers =
    sending.requestHeaders &&
    Object.entries(sending.requestHeaders).map(([name, value]) => ({ name, value: String(value) }));
  browser.devtools.sendAndForget("Fetch.continueRequest", {
    requestId,
    headers,
    interceptResponse: resourceType === "Document",
  });
}

/**
 * Makes the request from the main process when an `onHeadersReceived` listener matches. Chromium would store
 * the response's cookies before the listener could remove them.
 */
async function fetchInMainProcess(browser: Browser, paused: Paused, details: RequestDetails): Promise<void> {
  const { requestId, frameId, request } = paused;
  const answer = await exchange(browser.sessionOf(frameId), {
    url: new URL(details.url),
    method: details.method,
    headers: request.headers as Record<string, string>,
    body: readBody(paused),
    // Chromium has added the `Cookie` header, and stores those of the fulfilled response, in both cases
    // as far as the request's `credentials` allow.
    usesCookies: false,
    details,
  });
  // `exchange` returns lower-cased names, so these two keys match however the server spelled them.
  const { "content-encoding": _decoded, "content-length": _changed, ...headers } = answer.headers;
  // The header lists are not folded here as in `fetchInSession`, so several `Set-Cookie` values
  // stay separate.
  const response = toResponse({ ...answer, headers });
  const fulfilment = await toFulfilment(response, browser.pageOf(frameId));
  browser.devtools.sendAndForget("Fetch.fulfillRequest", { requestId, ...fulfilment });
}

/**
 * Rewrites the CSP header of a document response, the only kind that is intercepted. Chromium applies a
 * changed policy only if the whole response is replaced with `Fetch.fulfillRequest`.
 */
async function passResponse({ devtools }: Browser, page: Page | undefined, paused: Paused): Promise<void> {
  const { requestId, responseStatusCode = 200, responseStatusText, responseHeaders = [] } = paused;
  // Without a preload script or a policy header there is nothing to rewrite, and the response
  // continues without its body being read.
  const hasPolicy = responseHeaders.some(({ name }) => name.toLowerCase() === POLICY);
  if (!page?.preferences.preload || !hasPolicy)
    return devtools.sendAndForget("Fetch.continueRequest", { requestId });

  const { body, base64Encoded } = await devtools.send("Fetch.getResponseBody", { requestId });
  // `Fetch.fulfillRequest` takes the body as base64 only, while `Fetch.getResponseBody` may return
  // plain text. An empty status text is left out, so that Chromium supplies the standard phrase.
  devtools.sendAndForget("Fetch.fulfillRequest", {
    requestId,
    responseCode: responseStatusCode,
    responsePhrase: responseStatusText || undefined,
    responseHeaders: prepareHeaders(responseHeaders, page),
    body: base64Encoded ? body : Buffer.from(body).toString("base64"),
  });
}
