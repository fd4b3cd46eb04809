import type { Protocol } from "devtools-protocol";
import type { Browser } from "./browserProcess.ts";
import { fromBrowserUrl, isBrowserScheme, toBrowserPolicy } from "./schemes.ts";

type Paused = Protocol.Fetch.RequestPausedEvent;

/** Every request of every page and worker waits here until the application has had its say. */
export async function handleRequest(browser: Browser, paused: Paused): Promise<void> {
  const { devtools } = browser;
  const { requestId, request, frameId, resourceType } = paused;
  const fail = (errorReason: Protocol.Network.ErrorReason) =>
    devtools.tell("Fetch.failRequest", { requestId, errorReason });

  if (isIcon(paused)) return devtools.tell("Fetch.fulfillRequest", { requestId, responseCode: 204 });
  const url = fromBrowserUrl(request.url + (request.urlFragment ?? ""));
  const page = browser.pageOf(frameId);
  if (resourceType === "Document" && page && !page.navigation.allows(frameId, url, isRedirect(paused))) {
    return fail("Aborted");
  }

  const handler = browser.sessionOf(frameId).protocol.handlerFor(url);
  if (handler) {
    try {
      const response = await handler(toRequest(url, paused));
      return devtools.tell("Fetch.fulfillRequest", { requestId, ...(await toFulfilment(response)) });
    } catch (error) {
      console.error(`The handler of ${url} failed:`, error);
      return fail("Failed");
    }
  }
  if (!isBrowserScheme(url)) return fail("Failed");
  devtools.tell("Fetch.continueRequest", { requestId });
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
  const body = parts && Buffer.concat(parts);
  return new Request(url, { method: request.method, headers: request.headers, body });
}

async function toFulfilment(response: Response) {
  const responseHeaders = [...response.headers].map(([name, value]) => ({
    name,
    value: name === "content-security-policy" ? toBrowserPolicy(value) : value,
  }));
  const body = Buffer.from(await response.arrayBuffer()).toString("base64");
  return {
    responseCode: response.status,
    responsePhrase: response.statusText || undefined,
    responseHeaders,
    body,
  };
}
