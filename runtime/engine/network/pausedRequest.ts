import type { Protocol } from "devtools-protocol";
import type { Page } from "../pages/chromiumPage.ts";
import { isBrowserScheme } from "./browserSchemes.shared.ts";
import { preparePoliciesIn, preparePolicy } from "./policies.ts";
import { fromBrowserUrl, privilegesOf } from "./schemes.ts";
import { nextRequestId } from "./sessionFetch.ts";
import type { RequestDetails, ResourceType } from "./webRequest.ts";

export type Paused = Protocol.Fetch.RequestPausedEvent;
type HeaderEntry = Protocol.Fetch.HeaderEntry;
type Fulfilment = Omit<Protocol.Fetch.FulfillRequestRequest, "requestId">;

const RESOURCE_TYPES: Readonly<Partial<Record<Protocol.Network.ResourceType, ResourceType>>> = {
  Stylesheet: "stylesheet",
  Image: "image",
  Media: "media",
  Font: "font",
  Script: "script",
  XHR: "xhr",
  Fetch: "xhr",
  Ping: "ping",
  CSPViolationReport: "cspReport",
};

export const POLICY = "content-security-policy";

export function readUrl({ request }: Paused): string {
  return fromBrowserUrl(request.url + (request.urlFragment ?? ""));
}

export function isRedirect({ redirectedRequestId }: Paused): boolean {
  return redirectedRequestId !== undefined;
}

export function isAnswered({ responseStatusCode, responseErrorReason }: Paused): boolean {
  return responseStatusCode !== undefined || responseErrorReason !== undefined;
}

/** True for a favicon request, which Chromium makes for its tab but Electron does not. */
export function isIcon({ resourceType, request }: Paused): boolean {
  return resourceType === "Other" && (request.headers.Accept ?? "").startsWith("image/");
}

export function readBody({ request }: Paused): Buffer | undefined {
  const parts = request.postDataEntries?.map(({ bytes = "" }) => Buffer.from(bytes, "base64"));
  return parts && Buffer.concat(parts);
}

export function describeRequest(paused: Paused, page: Page | undefined): RequestDetails {
  const { request, frameId, resourceType } = paused;
  const isMainFrame = page?.frames.isMain(frameId) ?? false;
  const documentType = isMainFrame ? "mainFrame" : "subFrame";
  const body = readBody(paused);
  return {
    id: nextRequestId(),
    url: readUrl(paused),
    method: request.method,
    resourceType: resourceType === "Document" ? documentType : (RESOURCE_TYPES[resourceType] ?? "other"),
    referrer: fromBrowserUrl(request.headers.Referer ?? ""),
    timestamp: Date.now(),
    uploadData: body && [{ bytes: body }],
    ...(page && {
      webContentsId: page.contents.id,
      webContents: page.contents,
      frame: page.frames.find(frameId) ?? null,
    }),
  };
}

/** Creates the request that a protocol handler receives, with the `initiatorOrigin` that Electron adds. */
export function toRequest(paused: Paused, page: Page | undefined): Request {
  const { method, headers } = paused.request;
  const request = new Request(readUrl(paused), { method, headers, body: readBody(paused) });
  return Object.assign(request, { initiatorOrigin: findInitiatorOrigin(paused, page) });
}

/** A document's `frameId` names the frame that will show it, so only the referrer tells who asked for it. */
function findInitiatorOrigin(
  { frameId, resourceType, request }: Paused,
  page: Page | undefined,
): string | undefined {
  const frame = resourceType === "Document" ? undefined : page?.frames.find(frameId);
  return frame?.origin ?? URL.parse(fromBrowserUrl(request.headers.Referer ?? ""))?.origin;
}

/** Rewrites any Content-Security-Policy header with `preparePolicy`. */
export function prepareHeaders(headers: readonly HeaderEntry[], page: Page | undefined): HeaderEntry[] {
  const nonce = page?.worlds.settings.nonce ?? "";
  return headers.map(({ name, value }) => ({
    name,
    value: name.toLowerCase() === POLICY ? preparePolicy(value, nonce) : value,
  }));
}

/** Electron lets any origin read responses from a scheme with the `corsEnabled` privilege. */
function isCorsEnabled(url: string): boolean {
  return privilegesOf(url.slice(0, url.indexOf(":"))).corsEnabled === true;
}

/** Returns the response to a CORS preflight on a `corsEnabled` scheme, without calling its handler. */
export function answerPreflight({ request }: Paused, url: string): Fulfilment | undefined {
  if (request.method !== "OPTIONS" || !isCorsEnabled(url)) return undefined;
  const allowed = ["origin", "methods", "headers"].map((what) => ({
    name: `access-control-allow-${what}`,
    value: "*",
  }));
  return { responseCode: 204, responseHeaders: allowed };
}

/**
 * Lets any origin read a handler's response, with credentials too. Electron calls the handler before the
 * request reaches Chromium's network service, which is what checks CORS.
 */
export function allowEveryOrigin(response: Response, { request }: Paused, url: string): Response {
  if (!isBrowserScheme(url) && !isCorsEnabled(url)) return response;
  const headers = new Headers(response.headers);
  headers.set("access-control-allow-origin", request.headers.Origin ?? "*");
  headers.set("access-control-allow-credentials", "true");
  return new Response(response.body, { status: response.status, statusText: response.statusText, headers });
}

export async function toFulfilment(response: Response, page: Page | undefined): Promise<Fulfilment> {
  const headers = [...response.headers].map(([name, value]) => ({ name, value }));
  return {
    responseCode: response.status,
    responsePhrase: response.statusText || undefined,
    responseHeaders: prepareHeaders(headers, page),
    body: (await readAnswer(response, page)).toString("base64"),
  };
}

async function readAnswer(response: Response, page: Page | undefined): Promise<Buffer> {
  const isDocument = response.headers.get("content-type")?.startsWith("text/html");
  if (!isDocument) return Buffer.from(await response.arrayBuffer());
  return Buffer.from(preparePoliciesIn(await response.text(), page?.worlds.settings.nonce ?? ""));
}
