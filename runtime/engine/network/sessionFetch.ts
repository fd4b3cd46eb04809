/*
 * Performs HTTP exchanges in the main process, with the session's hooks and cookies applied.
 * `fetchInSession` loops over hops: each asks `onBeforeRequest`, then ends in a handler, a local
 * file or an `exchange`, whose answer may lead to the next hop. `exchange` covers a single round
 * trip and follows no redirects, so the code for paused page requests can call it directly too.
 * `toResponse` turns the streamed answer into a standard `Response`.
 */
import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import { Readable } from "node:stream";
import type { ReadableStream } from "node:stream/web";
import { fileURLToPath } from "node:url";
import type { Session } from "../session/session.ts";
import { type HeaderList, type HttpAnswer, networkError, sendHttp } from "./httpClient.ts";
import { isOnline } from "./netState.ts";
import type { RequestDetails } from "./webRequest.ts";

export type FetchInit = RequestInit & {
  /**
   * Skips the handlers on every hop, while the `webRequest` hooks still run. A handler for "https"
   * needs this to fetch from the network without calling itself.
   */
  bypassCustomProtocolHandlers?: boolean;
  /** Internal: called before a redirect is followed. Throws to cancel it. */
  onRedirect?(status: number, method: string, url: string, headers: HttpAnswer["headers"]): void;
};

/**
 * The first request is not counted, so up to 21 hops run. Redirects from `onBeforeRequest` count
 * as well.
 */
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
  lastRequestId += 1;
  return lastRequestId;
}

/** Implements `session.fetch` and `net.fetch`, with the session's protocol handlers, hooks and cookies. */
export async function fetchInSession(
  session: Session,
  input: string | Request,
  { bypassCustomProtocolHandlers = false, onRedirect, ...init }: FetchInit = {},
): Promise<Response> {
  // The constructor validates the input and lower-cases the header names, which `redirect` relies
  // on to find `authorization`.
  const request = new Request(input, init);
  const { referrer, signal } = request;
  // Like Electron, keep one id over all redirects.
  const id = nextRequestId();
  // The body is read into memory once, because a 307 or 308 must send it again and a stream can be
  // read only once.
  let hop: Hop = {
    url: new URL(request.url),
    method: request.method,
    headers: Object.fromEntries(request.headers),
    body: request.body ? Buffer.from(await request.arrayBuffer()) : undefined,
  };

  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    const { url, method, headers, body } = hop;
    const details: RequestDetails = {
      id,
      url: url.href,
      method,
      resourceType: "xhr",
      referrer,
      timestamp: Date.now(),
    };
    const { cancel, redirectURL } = await session.webRequest.ask("onBeforeRequest", details);
    if (cancel) throw networkError("ERR_BLOCKED_BY_CLIENT");
    if (redirectURL) {
      // Treated as a 307, so method and body survive. `onRedirect` is not called for these.
      hop = redirect(request, hop, 307, redirectURL);
      continue;
    }
    // Handlers come before the scheme checks, so they can also take over "file" or "https". Their
    // response is returned as it is, even if it is a redirect.
    const handler = bypassCustomProtocolHandlers ? undefined : session.protocol.handlerFor(url.href);
    if (handler) return runHandler(handler, new Request(url, { method, headers, body, signal }));
    if (url.protocol === "file:") return readLocalFile(url);
    if (url.protocol !== "http:" && url.protocol !== "https:") throw networkError("ERR_UNKNOWN_URL_SCHEME");

    const answer = await exchange(session, {
      ...hop,
      signal,
      usesCookies: request.credentials !== "omit",
      details,
    });
    // A redirect status without a `Location` header is returned to the caller as an ordinary
    // response.
    const [location] = answer.headers.location ?? [];
    if (!REDIRECTS.includes(answer.status) || location === undefined)
      return toResponse(foldHeaders(answer), signal);
    // The unread body must be released before `redirect`, which can throw.
    answer.body.destroy();
    hop = redirect(request, hop, answer.status, location);
    // `hop` is already the next request here, while status and headers belong to the answer just
    // received. After a POST answered with 302, the callback sees 302 and "GET".
    onRedirect?.(answer.status, hop.method, hop.url.href, answer.headers);
  }
  throw networkError("ERR_TOO_MANY_REDIRECTS");
}

async function runHandler(handler: (request: Request) => Response | Promise<Response>, request: Request) {
  try {
    // The `await` keeps a rejected promise inside the try, so synchronous and asynchronous
    // failures both become ERR_UNEXPECTED with the original error as `cause`.
    return await handler(request);
  } catch (cause) {
    throw Object.assign(networkError("ERR_UNEXPECTED"), { cause });
  }
}

/** Electron joins repeated headers with a comma, `Set-Cookie` too. */
function foldHeaders(answer: HttpAnswer): HttpAnswer {
  const folded = Object.entries(answer.headers).map(([name, values]) => [name, [values.join(", ")]]);
  return { ...answer, headers: Object.fromEntries(folded) };
}

/**
 * Any read failure, such as a directory or a missing permission, is reported as
 * ERR_FILE_NOT_FOUND. The type depends on the extension alone, in any letter case.
 */
async function readLocalFile(url: URL): Promise<Response> {
  const path = fileURLToPath(url);
  try {
    const content = await readFile(path);
    const type = CONTENT_TYPES[extname(path).toLowerCase()] ?? "application/octet-stream";
    return new Response(content, { headers: { "content-type": type } });
  } catch {
    throw networkError("ERR_FILE_NOT_FOUND");
  }
}

function redirect(request: Request, from: Hop, status: number, location: string): Hop {
  if (request.redirect === "error") {
    throw new TypeError("Attempted to redirect, but redirect policy was 'error'");
  }
  if (request.redirect === "manual") throw new Error("Redirect was cancelled");
  // `location` may be relative: "/b" received from "/a/c" leads to "/b" on the same host.
  const url = new URL(location, from.url);
  // Credentials must not follow to another origin, and a different port or scheme counts as one.
  // Once dropped they stay dropped, even if a later hop returns to the first origin.
  const { authorization: _withheld, ...publicHeaders } = from.headers;
  const next = { ...from, url, headers: url.origin === from.url.origin ? from.headers : publicHeaders };
  // Only 307 and 308 preserve the method and body. Other redirects become a GET, unless it is a HEAD.
  const keepsMethod = status === 307 || status === 308 || from.method === "HEAD";
  return keepsMethod ? next : { ...next, method: "GET", body: undefined };
}

interface Hop {
  readonly url: URL;
  readonly method: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Buffer<ArrayBuffer> | undefined;
}

/**
 * Widens `body` to any `Buffer`. `Hop` needs one backed by an `ArrayBuffer`, since it is also
 * passed to the `Request` constructor.
 */
export interface Exchange extends Omit<Hop, "body"> {
  readonly body: Buffer | undefined;
  readonly signal?: AbortSignal;
  readonly usesCookies: boolean;
  readonly details: RequestDetails;
}

/** Sends one request through both header hooks. The returned header names are lower-cased. */
export async function exchange(session: Session, request: Exchange): Promise<HttpAnswer> {
  const { url, method, body, signal, usesCookies, details } = request;
  const { webRequest, cookies } = session;
  if (!isOnline()) throw networkError("ERR_INTERNET_DISCONNECTED");

  const cookie = usesCookies ? await cookies.headerFor(url) : "";
  // Later entries win: lower-case names from the caller replace these defaults, and a cookie from
  // the session's store replaces a `cookie` header the caller gave.
  const given: HeaderList = {
    "user-agent": session.getUserAgent(),
    accept: "*/*",
    "accept-encoding": "gzip, deflate, br, zstd",
    ...request.headers,
    ...(cookie ? { cookie } : {}),
  };
  const sending = await webRequest.ask("onBeforeSendHeaders", { ...details, requestHeaders: given });
  if (sending.cancel) throw networkError("ERR_BLOCKED_BY_CLIENT");

  // The listener's set is used whole, so a header it removed is not sent.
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
  // A listener may return any letter case and single strings: {"Set-Cookie": "a=1"} becomes
  // {"set-cookie": ["a=1"]}. If two names differ only in case, the last one wins.
  const kept = normalize(received.responseHeaders ?? answer.headers);
  // Runs after the hook, so a cookie the listener removed is never stored.
  if (usesCookies) await cookies.store(url, kept["set-cookie"] ?? []);
  return { ...answer, headers: kept };
}

function normalize(headers: HeaderList): Record<string, string[]> {
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [name.toLowerCase(), [value].flat()]),
  );
}

export function toResponse(answer: HttpAnswer, signal?: AbortSignal): Response {
  const { status, statusText, headers, body } = answer;
  // The signal must also abort the body after the headers have arrived.
  signal?.addEventListener("abort", () => body.destroy(signal.reason), { once: true });
  // Name and value pairs let a name occur more than once, which a plain object could not express.
  const list = Object.entries(headers).flatMap(([name, values]) =>
    values.map((value): [string, string] => [name, value]),
  );
  // The `Response` constructor throws if a status such as 204 or 304 comes with a body, even an
  // empty stream.
  const isEmpty = [101, 204, 205, 304].includes(status);
  const content = isEmpty ? null : (Readable.toWeb(body) as ReadableStream<Uint8Array>);
  return new Response(content, { status, statusText, headers: list });
}
