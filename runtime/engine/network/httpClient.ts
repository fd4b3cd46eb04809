/*
 * Sends a single request over a session's agents and returns the status, headers and decoded body
 * stream. The promise resolves when the response headers arrive, so an earlier failure rejects it
 * and a later one destroys the body. Both kinds pass through `translate`, which gives callers the
 * same `net::` names.
 */
import type { IncomingMessage } from "node:http";
import { request as sendPlain } from "node:http";
import { request as sendSecure } from "node:https";
import { PassThrough, pipeline, Readable } from "node:stream";
import { createBrotliDecompress, createGunzip, createInflate, createZstdDecompress } from "node:zlib";
import type { Connections } from "./hostMapping.ts";

export type HeaderList = Readonly<Record<string, string | string[]>>;

export interface HttpRequest {
  readonly url: URL;
  readonly method: string;
  readonly headers: HeaderList;
  readonly body: Readable | Buffer | undefined;
  readonly signal: AbortSignal | undefined;
}

export interface HttpAnswer {
  readonly status: number;
  readonly statusText: string;
  /** The names keep the server's spelling. */
  readonly headers: Record<string, string[]>;
  readonly body: Readable;
}

/**
 * Looked up with the whole Content-Encoding value, so a list such as "gzip, br" finds no decoder
 * and the body stays as sent.
 */
const DECODERS = {
  gzip: createGunzip,
  "x-gzip": createGunzip,
  deflate: createInflate,
  br: createBrotliDecompress,
  zstd: createZstdDecompress,
} as const;

/** Maps Node's error codes to Chromium's net error names. */
const ERRORS: Readonly<Record<string, string>> = {
  ECONNREFUSED: "ERR_CONNECTION_REFUSED",
  ECONNRESET: "ERR_CONNECTION_RESET",
  EPIPE: "ERR_CONNECTION_RESET",
  ENOTFOUND: "ERR_NAME_NOT_RESOLVED",
  EAI_AGAIN: "ERR_NAME_NOT_RESOLVED",
  ETIMEDOUT: "ERR_CONNECTION_TIMED_OUT",
  EHOSTUNREACH: "ERR_ADDRESS_UNREACHABLE",
  ENETUNREACH: "ERR_ADDRESS_UNREACHABLE",
  ERR_TLS_CERT_ALTNAME_INVALID: "ERR_CERT_COMMON_NAME_INVALID",
  CERT_HAS_EXPIRED: "ERR_CERT_DATE_INVALID",
  DEPTH_ZERO_SELF_SIGNED_CERT: "ERR_CERT_AUTHORITY_INVALID",
  SELF_SIGNED_CERT_IN_CHAIN: "ERR_CERT_AUTHORITY_INVALID",
  UNABLE_TO_VERIFY_LEAF_SIGNATURE: "ERR_CERT_AUTHORITY_INVALID",
};

export function networkError(name: string): Error {
  return new Error(`net::${name}`);
}

/**
 * An abort passes unchanged so callers can still recognise it by name. Other errors are wrapped
 * with the original as `cause`: ECONNREFUSED becomes "net::ERR_CONNECTION_REFUSED", and an
 * unlisted code "net::ERR_FAILED".
 */
function translate(error: Error & { code?: string }): Error {
  if (error.name === "AbortError") return error;
  return Object.assign(networkError(ERRORS[error.code ?? ""] ?? "ERR_FAILED"), { cause: error });
}

/** Sends one request without redirects, cookies or `webRequest` hooks. Decompresses the response body. */
export function sendHttp(connections: Connections, request: HttpRequest): Promise<HttpAnswer> {
  const { url, method, headers, body, signal } = request;
  return new Promise((resolve, reject) => {
    const send = url.protocol === "https:" ? sendSecure : sendPlain;
    // The route may connect to a mapped address, so the Host header is taken from the URL. A
    // `host` in the caller's headers replaces it.
    const outgoing = send({
      ...connections.route(url),
      path: url.pathname + url.search,
      method,
      headers: { host: url.host, ...headers },
      signal,
    });
    outgoing.once("error", (error) => reject(translate(error)));
    outgoing.once("response", (incoming) =>
      resolve({
        status: incoming.statusCode!,
        statusText: incoming.statusMessage ?? "",
        headers: readHeaders(incoming),
        body: decode(incoming, method),
      }),
    );
    // `pipeline` needs a callback, but request failures are already handled by the "error"
    // listener above.
    if (body instanceof Readable) pipeline(body, outgoing, () => {});
    else outgoing.end(body);
  });
}

/**
 * `rawHeaders` alternates names and values, so even indexes hold the names. `headersDistinct` has
 * lower-case names and keeps repeated values apart; two "Set-Cookie" lines become one "Set-Cookie"
 * key with two values.
 */
function readHeaders({ headersDistinct, rawHeaders }: IncomingMessage): Record<string, string[]> {
  const names = rawHeaders.filter((_text, index) => index % 2 === 0);
  const spell = (name: string) => names.find((given) => given.toLowerCase() === name) ?? name;
  return Object.fromEntries(
    Object.entries(headersDistinct).map(([name, values = []]) => [spell(name), values]),
  );
}

function decode(incoming: IncomingMessage, method: string): Readable {
  const encoding = incoming.headers["content-encoding"]?.trim().toLowerCase() ?? "";
  // These responses carry no body but may still name an encoding, and a decoder would wait for
  // compressed data that never comes.
  const isEmpty = method === "HEAD" || [204, 304].includes(incoming.statusCode!);
  const createDecoder = isEmpty ? undefined : DECODERS[encoding as keyof typeof DECODERS];
  const decoded = createDecoder?.() ?? new PassThrough();
  // `pipe` does not forward errors. This extra stream therefore stays intact when `decoded` fails,
  // and the callback below can destroy it with the translated error instead of Node's.
  const body = decoded.pipe(new PassThrough());
  // If the connection drops mid-response, fail the body with a `net::` error too.
  pipeline(incoming, decoded, (error) => {
    if (error) body.destroy(translate(error));
  });
  return body;
}
