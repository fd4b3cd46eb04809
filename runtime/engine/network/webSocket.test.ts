/*
 * Runs the `net.WebSocket` client and a page's own WebSocket against a local `ws` server. On
 * connection the server sends a JSON greeting with the request's path, cookie and origin, then
 * echoes each message, so a test reads from the greeting what the handshake carried. The server
 * and the browser are shared by the tests and end in `after`.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { after, before, test } from "node:test";
import { WebSocketServer } from "ws";
import { stopBrowsers } from "../browser/browser.ts";
import { openPage, serve, type TestServer } from "../fixture.ts";
import { session } from "../session/session.ts";
import { WebSocket } from "./webSocket.ts";

let server: TestServer;
const sockets = new WebSocketServer({
  port: 0,
  host: "127.0.0.1",
  // Accepts the first protocol offered, which the first test reads back as `socket.protocol`.
  handleProtocols: (offered) => [...offered][0]!,
});
/**
 * A function, because port 0 lets the system choose the port, which is known only once the server
 * listens.
 */
const address = () => `ws://127.0.0.1:${(sockets.address() as AddressInfo).port}/news`;

before(async () => {
  server = await serve({ "/": "<title>Page</title>" });
  sockets.on("connection", (socket, { headers, url }) => {
    // `ws` hands over text as a Buffer too, so without the flag a text message would come back as
    // binary.
    socket.on("message", (data, isBinary) => socket.send(data, { binary: isBinary }));
    // A missing cookie is undefined, which JSON turns into null inside an array; the test for no
    // cookies compares with that.
    socket.send(JSON.stringify([url, headers.cookie, headers.origin]));
  });
});

after(async () => {
  server.close();
  sockets.close();
  // Closing the server leaves open connections alone, and the first test never closes its second
  // socket.
  for (const client of sockets.clients) client.terminate();
  await stopBrowsers();
});

test("net.WebSocket sends the session's cookies only with useSessionCookies", async () => {
  const own = session.fromPartition("sockets");
  await own.cookies.set({ url: "http://127.0.0.1/", name: "a", value: "1" });
  const open = async (useSessionCookies: boolean) => {
    const socket = new WebSocket(address(), {
      session: own as never,
      protocols: ["news"],
      useSessionCookies,
    });
    const [greeting] = await once(socket, "message");
    return { socket, greeting: JSON.parse(String(greeting)) };
  };
  const { socket, greeting } = await open(true);
  assert.deepEqual(greeting, ["/news", "a=1", address().replace("ws", "http").replace("/news", "")]);
  assert.equal((await open(false)).greeting[1], null);
  socket.send(Buffer.of(1, 2));
  const [data, isBinary] = await once(socket, "message");
  assert.deepEqual([socket.protocol, isBinary, data], ["news", true, Buffer.of(1, 2)]);
  socket.close(4001, "done");
  assert.equal((await once(socket, "close"))[0], 4001);
});

test("a net.WebSocket can be closed while it is connecting, without an error listener", async () => {
  const socket = new WebSocket(address(), { session: session.fromPartition("sockets") as never });
  const closed = new Promise<{ code: number }>((resolve) => {
    socket.onclose = resolve;
  });
  // `ws` answers this with an 'error' event and then 'close'. Without the listener that the
  // constructor adds, the error would be thrown.
  socket.close();
  assert.equal((await closed).code, 1006);
});

test("onBeforeRequest can block a page's WebSocket", async () => {
  const own = session.fromPartition("blocked sockets");
  const page = openPage({ session: own as never });
  await page.loadURL(`${server.origin}/`);
  const connect = `new Promise((resolve) => {
    const socket = new WebSocket("${address()}");
    socket.onmessage = ({ data }) => resolve(JSON.parse(data)[0]);
    socket.onclose = ({ code }) => resolve([code, socket.url]);
  })`;
  // The control run: the page reaches the server while no listener is set, so the 1006 below comes
  // from the cancelled request.
  assert.equal(await page.executeJavaScript(connect), "/news");
  const seen: unknown[] = [];
  own.webRequest.onBeforeRequest(
    { urls: ["ws://*/*"] },
    (details: Electron.OnBeforeRequestListenerDetails, answer) => {
      seen.push([details.url, details.resourceType, details.webContentsId]);
      answer({ cancel: true });
    },
  );
  assert.deepEqual(await page.executeJavaScript(connect), [1006, address()]);
  assert.deepEqual(seen, [[address(), "webSocket", page.id]]);
  page.close();
});
