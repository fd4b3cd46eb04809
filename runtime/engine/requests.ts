/*
 * Decides what becomes of each request that the browser has paused: a handler of its session
 * answers it, the browser carries on with it, or it fails. Documents from the network pause a
 * second time with their response, and `passResponse` takes those. Both kinds of answer send their
 * headers through `prepareHeaders`, which admits the page's nonce to the policy. A request stays
 * paused until a command names its `requestId`.
 */
import type { Protocol } from "devtools-protocol";
import type { Browser } from "./browserProcess.ts";
import type { Page } from "./page.ts";
import { preparePolicy } from "./policies.ts";
import { fromBrowserUrl, isBrowserScheme } from "./schemes.ts";

type Paused = Protocol.Fetch.RequestPausedEvent;
type HeaderEntry = Protocol.Fetch.HeaderEntry;

const POLICY = "content-security-policy";

/** Every request of every page and worker waits here until the application has had its say. */
export async function handleRequest(browser: Browser, paused: Paused): Promise<void> {
  const page = browser.pageOf(paused.frameId);
  // Both stages arrive as the same event; only the response stage carries a status or an error
  // reason.
  if (paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined) {
    return passResponse(browser, page, paused);
  }
  const { devtools } = browser;
  const { requestId, request, frameId, resourceType } = paused;
  const fail = (errorReason: Protocol.Network.ErrorReason) =>
    devtools.tell("Fetch.failRequest", { requestId, errorReason });

  // Answered before navigation and handlers are asked, so the application never sees this request.
  if (isIcon(paused)) return devtools.tell("Fetch.fulfillRequest", { requestId, responseCode: 204 });
  // The protocol delivers the fragment apart from the address, so it is put back before anyone
  // judges the address.
  const url = fromBrowserUrl(request.url + (request.urlFragment ?? ""));
  if (resourceType === "Document" && page && !page.navigation.allows(frameId, url, isRedirect(paused))) {
    return fail("Aborted");
  }

  const handler = browser.sessionOf(frameId).protocol.handlerFor(url);
  if (handler) {
    // Reading the response is inside the `try` too, so a body that breaks off fails the request
    // just like a handler that throws.
    try {
      const response = await handler(toRequest(url, paused));
      const fulfilment = await toFulfilment(response, page?.worldSettings.nonce ?? "");
      return devtools.tell("Fetch.fulfillRequest", { requestId, ...fulfilment });
    } catch (error) {
      console.error(`The handler of ${url} failed:`, error);
      return fail("Failed");
    }
  }
  if (!isBrowserScheme(url)) return fail("Failed");
  const interceptResponse = resourceType === "Document";
  devtools.tell("Fetch.continueRequest", { requestId, interceptResponse });
}

/**
 * Only documents stop here, for the policy that they come with. The browser heeds a changed policy only if the
 * whole answer is given anew.
 */
async function passResponse({ devtools }: Browser, page: Page | undefined, paused: Paused): Promise<void> {
  const { requestId, responseStatusCode = 200, responseStatusText, responseHeaders = [] } = paused;
  // A response that failed has no headers, so it counts as not governed and continues with its
  // error.
  const isGoverned = responseHeaders.some(({ name }) => name.toLowerCase() === POLICY);
  if (!page?.preferences.preload || !isGoverned) {
    devtools.tell("Fetch.continueRequest", { requestId });
    return;
  }
  const { body, base64Encoded } = await devtools.send("Fetch.getResponseBody", { requestId });
  // The command takes its body in base64, so a body that came as text is encoded first.
  devtools.tell("Fetch.fulfillRequest", {
    requestId,
    responseCode: responseStatusCode,
    responsePhrase: responseStatusText || undefined,
    responseHeaders: prepareHeaders(responseHeaders, page.worldSettings.nonce),
    body: base64Encoded ? body : Buffer.from(body).toString("base64"),
  });
}

function isRedirect({ redirectedRequestId }: Paused): boolean {
  return redirectedRequestId !== undefined;
}

/** Chromium fetches the icon for a tab that nobody sees; Electron does not. */
function isIcon({ resourceType, request }: Paused): boolean {
  return resourceType === "Other" && (request.headers.Accept ?? "").startsWith("image/");
}

function toRequest(url: string, { request }: Paused): Request {
  const parts = request.postDataEntries?.map(({ bytes = "" }) => Buffer.from(bytes, "base64"));
  // Without post data the body stays undefined, because `Request` throws on any body, even an
  // empty one, for GET and HEAD.
  const body = parts && Buffer.concat(parts);
  return new Request(url, { method: request.method, headers: request.headers, body });
}

/** Headers as the browser gets them. */
function prepareHeaders(headers: readonly HeaderEntry[], nonce: string): HeaderEntry[] {
  return headers.map(({ name, value }) => ({
    name,
    value: name.toLowerCase() === POLICY ? preparePolicy(value, nonce) : value,
  }));
}

async function toFulfilment(response: Response, nonce: string) {
  const headers = [...response.headers].map(([name, value]) => ({ name, value }));
  const responseHeaders = prepareHeaders(headers, nonce);
  // The body is read to its end first, so a response that streams reaches the page only once it is
  // complete.
  const body = Buffer.from(await response.arrayBuffer()).toString("base64");
  return {
    responseCode: response.status,
    responsePhrase: response.statusText || undefined,
    responseHeaders,
    body,
  };
}
