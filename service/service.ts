import type { IncomingMessage, ServerResponse } from "node:http";
import { createServer } from "node:https";
import type { AddressInfo, Socket } from "node:net";
import { pipeline } from "node:stream/promises";
import { createGunzip } from "node:zlib";
import type { RuntimeSettings } from "../runtime/settings.ts";
import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { createCertificate } from "./certificate.ts";
import { createFaults, type Fault, type FaultTarget } from "./faults.ts";
import { FOREIGN_HOST } from "./pages/playground/addresses.ts";
import { createPlayground } from "./playground/playgroundRoutes.ts";
import { findSite } from "./sites.ts";

const HOST_PATTERNS = [DEVELOPMENT_ROOT, `*.${DEVELOPMENT_ROOT}`, FOREIGN_HOST];
const MAX_BODY_BYTES = 1024 * 1024;

export interface ReceivedRequest {
  readonly method: string;
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: string;
}

/** A minimal local Palvix server, for development and tests. */
export interface Service {
  /** Runtime settings that map the Palvix hosts to this server and trust its certificate. */
  readonly network: RuntimeSettings["network"];
  /** All requests received so far, in order. */
  readonly requests: readonly ReceivedRequest[];
  /** Injects a fault for a host or a path prefix on it. Returns a function that removes the fault. */
  injectFault(target: FaultTarget, fault: Fault): () => void;
  /** Refuses connections, as if the machine were offline, until the returned function is called. */
  goOffline(): Promise<() => Promise<void>>;
  stop(): Promise<void>;
}

async function readBody(message: IncomingMessage): Promise<string> {
  const parts: Buffer[] = [];
  let size = 0;
  const isCompressed = message.headers["content-encoding"] === "gzip";
  for await (const part of isCompressed ? message.pipe(createGunzip()) : message) {
    size += part.length;
    if (size > MAX_BODY_BYTES) throw new Error(`The request body exceeds ${MAX_BODY_BYTES} bytes`);
    parts.push(part);
  }
  return Buffer.concat(parts).toString();
}

function readHeaders(message: IncomingMessage): Record<string, string> {
  return Object.fromEntries(
    Object.entries(message.headers).map(([name, value]) => [
      name,
      Array.isArray(value) ? value.join(", ") : value!,
    ]),
  );
}

async function sendResponse(source: Response, response: ServerResponse): Promise<void> {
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

export async function startService(): Promise<Service> {
  const { key, certificate } = await createCertificate(HOST_PATTERNS);
  const requests: ReceivedRequest[] = [];
  const faults = createFaults();
  const playground = createPlayground();
  const connections = new Map<number, Socket>();

  async function handleRequest(message: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(message.url ?? "/", `https://${message.headers.host}`);
    const received = {
      method: message.method ?? "GET",
      url: url.href,
      headers: readHeaders(message),
      body: await readBody(message),
    };
    requests.push(received);
    if (await faults.apply(url, response, connections.get(message.socket.remotePort ?? 0))) return;
    const { method, headers, body } = received;
    const request = new Request(url, { method, headers, body: body === "" ? undefined : body });
    await sendResponse((await playground(request)) ?? (await findSite(url.hostname)(request)), response);
  }

  const server = createServer({ key, cert: certificate }, (message, response) => {
    handleRequest(message, response).catch((error) => {
      // Ignore the error if the client has disconnected or the response has already started.
      if (response.headersSent || response.destroyed) return;
      console.error(`service: ${message.headers.host}${message.url}`, error);
      response.writeHead(500).end();
    });
  });
  server.on("connection", (socket: Socket) => {
    const port = socket.remotePort ?? 0;
    connections.set(port, socket);
    socket.once("close", () => connections.delete(port));
  });

  const listen = (port: number) =>
    new Promise<void>((resolve, reject) => {
      server.once("error", reject);
      server.listen(port, "127.0.0.1", () => {
        server.off("error", reject);
        resolve();
      });
    });
  const close = () =>
    new Promise<void>((resolve) => {
      server.close(() => resolve());
      for (const socket of connections.values()) socket.destroy();
    });

  await listen(0);
  const { port } = server.address() as AddressInfo;
  return {
    network: {
      hosts: Object.fromEntries(HOST_PATTERNS.map((pattern) => [pattern, `127.0.0.1:${port}`])),
      certificate,
    },
    requests,
    injectFault: faults.add,
    async goOffline() {
      await close();
      return () => listen(port);
    },
    stop: close,
  };
}
