import { randomBytes } from "node:crypto";
import { readFile } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { stripTypeScriptTypes } from "node:module";
import { extname } from "node:path";
import { WebSocketServer } from "ws";
import { createSocketCalls } from "./socketRpc.ts";

const LOOPBACK = "127.0.0.1";
const SECRET_BYTES = 24;
/** Large enough to send a page a data URL of twenty million characters. */
const MAX_MESSAGE_BYTES = 256 * 1024 * 1024;

const runtimeFolder = new URL("../", import.meta.url);
/** The files that the screen page loads. Nothing else in runtime/ is served, even with the secret. */
const SERVED = /^(pages\/[\w/-]+\.(html|css|svg|ts)|automation\/[\w-]+\.shared\.ts)$/;
const CONTENT_TYPES: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".svg": "image/svg+xml",
  ".ts": "text/javascript; charset=utf-8",
};
const HEADERS = {
  "cache-control": "no-store",
  "content-security-policy": "default-src 'self'; img-src 'self' blob: data:; frame-ancestors 'none'",
  "referrer-policy": "no-referrer",
  "x-content-type-options": "nosniff",
};

/**
 * Serves the screen page and, over a WebSocket at the same URL, the API that `createApi` returns for each
 * client (a test, the picture command or the screen page). The URL gives full control of the application, so
 * it contains a secret and the server listens on loopback only. Uses the URL `previous` again if it can.
 */
export async function serveAutomation(
  createApi: (disconnected: AbortSignal) => object,
  previous?: string,
): Promise<string> {
  const { port, pathname: root } = new URL(
    previous ?? `http://${LOOPBACK}/${randomBytes(SECRET_BYTES).toString("base64url")}/`,
  );
  const server = createServer((request, response) => void serveFile(request, response, root));
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES });

  server.on("upgrade", (request, socket, head) => {
    if (request.url !== root || !isAllowedOrigin(request)) return void socket.destroy();
    sockets.handleUpgrade(request, socket, head, (webSocket) => {
      const disconnection = new AbortController();
      webSocket.on("error", () => webSocket.terminate());
      webSocket.on("close", () => disconnection.abort());
      createSocketCalls(webSocket, "The automation client has disconnected", createApi(disconnection.signal));
    });
  });
  // The server and its connections must not keep the application's process alive.
  server.on("connection", (socket) => socket.unref());
  server.unref();

  const listen = (wanted: number) =>
    new Promise<void>((resolve, reject) => {
      server.once("error", reject).listen(wanted, LOOPBACK, resolve);
    });
  // Another process may have taken the port in the meantime.
  await listen(Number(port)).catch(() => listen(0));
  const address = server.address();
  if (address === null || typeof address === "string") throw new Error("The automation server has no port");
  return `http://${LOOPBACK}:${address.port}${root}`;
}

/** Checks the Origin header, so that a page from another origin cannot connect even if it learns the URL. */
function isAllowedOrigin({ headers }: IncomingMessage): boolean {
  return headers.origin === undefined || URL.parse(headers.origin)?.host === headers.host;
}

async function serveFile(request: IncomingMessage, response: ServerResponse, root: string): Promise<void> {
  const path = URL.parse(request.url ?? "", "http://localhost")?.pathname ?? "";
  const file = path === root ? "pages/screen/screen.html" : path.slice(root.length);
  if (request.method !== "GET" || !path.startsWith(root) || !SERVED.test(file)) {
    response.writeHead(404, HEADERS).end();
    return;
  }
  try {
    const text = await readFile(new URL(file, runtimeFolder), "utf8");
    const type = CONTENT_TYPES[extname(file)];
    response.writeHead(200, { ...HEADERS, "content-type": type });
    response.end(file.endsWith(".ts") ? removeTypes(text) : text);
  } catch {
    response.writeHead(404, HEADERS).end();
  }
}

/** Suppresses the ExperimentalWarning that `stripTypeScriptTypes` prints on first use. */
function removeTypes(code: string): string {
  const { emitWarning } = process;
  process.emitWarning = () => {};
  try {
    return stripTypeScriptTypes(code);
  } finally {
    process.emitWarning = emitWarning;
  }
}
