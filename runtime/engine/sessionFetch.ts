/*
 * Carries out a fetch for a session. A registered protocol handler comes first; otherwise the
 * scheme decides between the disk and an HTTP loop. That loop follows redirects itself, so that
 * every hop passes through the session's hooks and cookies. The loop asks `onBeforeRequest`, and
 * `exchange` does the rest of the hop, up to storing the cookies. The request counter is the only
 * state that outlives a call.
 */
import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import { Readable } from "node:stream";
import type { ReadableStream } from "node:stream/web";
import { fileURLToPath } from "node:url";
import { type HeaderList, type HttpAnswer, networkError, sendHttp } from "./httpClient.ts";
import { isOnline } from "./netState.ts";
import type { Session } from "./session.ts";
import type { RequestDetails } from "./webRequest.ts";

export type FetchInit = RequestInit & { bypassCustomProtocolHandlers?: boolean };

const MAX_REDIRECTS = 20;
const REDIRECTS = [301, 302, 303, 307, 308];

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  ".css": "text/css",
  ".gif": "image/gif",
  ".html": "text/html",
  ".ico": "image/x-icon",
  ".jpg": "image/jpeg",
  ".js": "text/javascript",
  ".json": "application/json",
  ".map": "application/json",
  ".mjs": "text/javascript",
  ".mp3": "audio/mpeg",
  ".ogg": "audio/ogg",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".txt": "text/plain",
  ".wasm": "application/wasm",
  ".wav": "audio/wav",
  ".webm": "video/webm",
  ".webp": "image/webp",
  ".woff2": "font/woff2",
};

let lastRequestId = 0;

/** Returns the next `webRequest` id. Pages and the main process share one sequence. */
export function nextRequestId(): number {
  // Counting up before returning makes the first id 1. Each redirect hop takes an id of its own.
  lastRequestId += 1;
  return lastRequestId;
}

/** Implements `session.fetch` and `net.fetch`, with the session's protocol handlers, hooks and cookies. */
export async function fetchInSession(
  session: Session,
  input: string | Request,
  { bypassCustomProtocolHandlers = false, ...init }: FetchInit = {},
): Promise<Response> {
  // Building a `Request` first resolves `input` and `init` into one object, so the handler and the
  // HTTP loop see the same method, headers and body.
  const request = new Request(input, init);
  const handler = bypassCustomProtocolHandlers ? undefined : session.protocol.handlerFor(request.url);
  if (handler) return handler(request);

  const url = new URL(request.url);
  if (url.protocol === "file:") return readLocalFile(url);
  if (url.protocol !== "http:" && url.protocol !== "https:") throw networkError("ERR_UNKNOWN_URL_SCHEME");
  return follow(session, request, url);
}

async function readLocalFile(url: URL): Promise<Response> {
  const path = fileURLToPath(url);
  try {
    const content = await readFile(path);
    const type = CONTENT_TYPES[extname(path).toLowerCase()] ?? "application/octet-stream";
    return new Response(content, { headers: { "content-type": type } });
  } catch {
    // Any failed read ends here, for example that of a directory, and is reported as a missing
    // file.
    throw networkError("ERR_FILE_NOT_FOUND");
  }
}

async function follow(session: Session, request: Request, start: URL): Promise<Response> {
  const usesCookies = request.credentials !== "omit";
  let url = start;
  let { method } = request;
  // A request body can be read only once, but a 307 or 308 hop has to send it again, so it is
  // buffered whole before the loop.
  let body = request.body ? Buffer.from(await request.arrayBuffer()) : undefined;

  // The bound is inclusive because hop 0 is the first request: 20 redirects are followed with at
  // most 21 requests, and a redirect in the 21st answer ends in the error below.
  for (let hop = 0; hop <= MAX_REDIRECTS; hop += 1) {
    const details: RequestDetails = {
      id: nextRequestId(),
      url: url.href,
      method,
      resourceType: "xhr",
      referrer: request.referrer,
      timestamp: Date.now(),
    };
    const before = await session.webRequest.ask("onBeforeRequest", details);
    if (before.cancel) throw networkError("ERR_BLOCKED_BY_CLIENT");
    // A redirect by the hook takes effect within the same hop: the new URL is requested directly,
    // and `onBeforeRequest` is not asked again for it.
    if (before.redirectURL) url = new URL(before.redirectURL);
    const headers = Object.fromEntries(request.headers);
    const answer = await exchange(session, {
      url,
      method,
      headers,
      body,
      signal: request.signal,
      usesCookies,
      details,
    });
    // Header values are lists, so the first `location` counts. A redirect status without one is
    // handed to the caller as an ordinary answer.
    const [location] = answer.headers.location ?? [];
    if (!REDIRECTS.includes(answer.status) || location === undefined)
      return toResponse(answer, request.signal);

    // Nobody will read the body of a redirect, so it is destroyed before the policy check can
    // throw.
    answer.body.destroy();
    if (request.redirect === "error") {
      throw new TypeError("Attempted to redirect, but redirect policy was 'error'");
    }
    if (request.redirect === "manual") throw new Error("Redirect was cancelled");
    // `Location` may be relative: `next` in an answer from `/a/b` leads to `/a/next`.
    url = new URL(location, url);
    // Only 307 and 308 preserve the method and body. Other redirects become a GET, unless it is a HEAD.
    if (answer.status !== 307 && answer.status !== 308 && method !== "HEAD") {
      method = "GET";
      body = undefined;
    }
  }
  throw networkError("ERR_TOO_MANY_REDIRECTS");
}

export interface Exchange {
  readonly url: URL;
  readonly method: string;
  readonly headers: HeaderList;
  readonly body: Buffer | undefined;
  readonly signal?: AbortSignal;
  readonly usesCookies: boolean;
  readonly details: RequestDetails;
}

/** Sends one request through `onBeforeSendHeaders` and `onHeadersReceived`, using the cookie store. */
export async function exchange(session: Session, request: Exchange): Promise<HttpAnswer> {
  const { url, method, body, signal, usesCookies, details } = request;
  const { webRequest, cookies } = session;
  if (!isOnline()) throw networkError("ERR_INTERNET_DISCONNECTED");

  const cookie = usesCookies ? await cookies.headerFor(url) : "";
  // Later entries win: the request's own headers replace the defaults, and a cookie from the store
  // replaces a `cookie` header of the request. This relies on lower-case names, which `follow`
  // gets from `Headers`.
  const given: HeaderList = {
    "user-agent": session.getUserAgent(),
    accept: "*/*",
    "accept-encoding": "gzip, deflate, br, zstd",
    ...request.headers,
    ...(cookie ? { cookie } : {}),
  };
  const sending = await webRequest.ask("onBeforeSendHeaders", { ...details, requestHeaders: given });
  if (sending.cancel) throw networkError("ERR_BLOCKED_BY_CLIENT");

  // Headers returned by the hook replace the whole set and are not merged, so a default that the
  // hook leaves out is not sent.
  const headers = sending.requestHeaders ?? given;
  const answer = await sendHttp(session.connections, { url, method, headers, body, signal });
  const received = await webRequest.ask("onHeadersReceived", {
    ...details,
    statusLine: `HTTP/1.1 ${answer.status} ${answer.statusText}`,
    statusCode: answer.status,
    responseHeaders: answer.headers,
  });
  if (received.cancel) {
    answer.body.destroy();
    throw networkError("ERR_BLOCKED_BY_CLIENT");
  }
  const kept = received.responseHeaders ? normalize(received.responseHeaders) : answer.headers;
  // Storing comes after the hook, so cookies that it adds or removes count, and before the return,
  // so that the next redirect hop can already send them.
  if (usesCookies) await cookies.store(url, kept["set-cookie"] ?? []);
  return { ...answer, headers: kept };
}

/**
 * A hook may answer with names in any case and with single strings. `{ "Set-Cookie": "a=1" }`
 * becomes `{ "set-cookie": ["a=1"] }`, the form in which `set-cookie` and `location` are looked
 * up.
 */
function normalize(headers: HeaderList): Record<string, string[]> {
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [name.toLowerCase(), [value].flat()]),
  );
}

export function toResponse(answer: HttpAnswer, signal?: AbortSignal): Response {
  const { status, statusText, headers, body } = answer;
  // The signal must also abort the body after the headers have arrived.
  signal?.addEventListener("abort", () => body.destroy(signal.reason), { once: true });
  // Pairs instead of an object keep repeated headers apart, such as two `set-cookie` lines.
  const list = Object.entries(headers).flatMap(([name, values]) =>
    values.map((value): [string, string] => [name, value]),
  );
  // `Response` throws when a status such as 204 or 304 comes with a body, even an empty stream, so
  // these get null.
  const isEmpty = [101, 204, 205, 304].includes(status);
  const content = isEmpty ? null : (Readable.toWeb(body) as ReadableStream<Uint8Array>);
  return new Response(content, { status, statusText, headers: list });
}
