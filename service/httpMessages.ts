import type { IncomingMessage, ServerResponse } from "node:http";
import type { AddressInfo, Server } from "node:net";
import { pipeline } from "node:stream/promises";
import { createGunzip } from "node:zlib";

const MAX_BODY_BYTES = 1024 * 1024;
const MAX_UPLOAD_BYTES = 128 * MAX_BODY_BYTES;

export interface ReceivedRequest {
  readonly method: string;
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  /** The text of the body. Empty for an upload. */
  readonly body: string;
  /** The body of a request that uploads a video. */
  readonly upload?: Buffer<ArrayBuffer>;
}

const isUpload = ({ headers }: IncomingMessage) => headers["content-type"]?.startsWith("video/") === true;

async function readBody(message: IncomingMessage): Promise<Buffer<ArrayBuffer>> {
  const parts: Buffer[] = [];
  let size = 0;
  const limit = isUpload(message) ? MAX_UPLOAD_BYTES : MAX_BODY_BYTES;
  const isCompressed = message.headers["content-encoding"] === "gzip";
  for await (const part of isCompressed ? message.pipe(createGunzip()) : message) {
    size += part.length;
    if (size > limit) throw new Error(`The request body exceeds ${limit} bytes`);
    parts.push(part);
  }
  return Buffer.concat(parts);
}

function readHeaders(message: IncomingMessage): Record<string, string> {
  return Object.fromEntries(
    Object.entries(message.headers).map(([name, value]) => [
      name,
      Array.isArray(value) ? value.join(", ") : value!,
    ]),
  );
}

export async function sendResponse(source: Response, response: ServerResponse): Promise<void> {
  response.statusCode = source.status;
  source.headers.forEach((value, name) => {
    if (name !== "set-cookie") response.setHeader(name, value);
  });
  const cookies = source.headers.getSetCookie();
  if (cookies.length > 0) response.setHeader("set-cookie", cookies);
  // A response that states its length is streamed, so that it can be slow or break off.
  if (source.body && source.headers.has("content-length")) return pipeline(source.body, response);
  response.end(Buffer.from(await source.arrayBuffer()));
}

export function toReceivedRequest(
  scheme: "http" | "https",
  message: IncomingMessage,
  body?: Buffer<ArrayBuffer>,
): ReceivedRequest {
  const { href: url } = new URL(message.url ?? "/", `${scheme}://${message.headers.host}`);
  const received = { method: message.method ?? "GET", url, headers: readHeaders(message) };
  if (isUpload(message)) return { ...received, body: "", upload: body };
  return { ...received, body: body?.toString() ?? "" };
}

export const toRequest = ({ url, method, headers, body, upload }: ReceivedRequest) =>
  new Request(url, { method, headers, body: upload ?? (body === "" ? undefined : body) });

/** Returns a request listener that reads the whole request before it calls `handle`. */
export function createListener(
  scheme: "http" | "https",
  handle: (received: ReceivedRequest, response: ServerResponse) => Promise<void>,
) {
  return async (message: IncomingMessage, response: ServerResponse) => {
    try {
      await handle(toReceivedRequest(scheme, message, await readBody(message)), response);
    } catch (error) {
      // Ignore the error if the client has disconnected or the response has already started.
      if (response.headersSent || response.destroyed) return;
      console.error(`service: ${message.headers.host}${message.url}`, error);
      response.writeHead(500).end();
    }
  };
}

/** Listens on the loopback interface, and resolves to the port. */
export function listen(server: Server, port = 0): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, "127.0.0.1", () => {
      server.off("error", reject);
      resolve((server.address() as AddressInfo).port);
    });
  });
}
