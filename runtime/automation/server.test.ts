/*
 * Starts one automation server and checks over real HTTP and WebSocket connections who can reach
 * it. The hook that runs before the tests stores the returned URL in `address`, whose path is the
 * secret, and both helpers build their requests from it. They turn a failure into a value, so a
 * test can compare refusals like any other result.
 */
import assert from "node:assert/strict";
import { request } from "node:http";
import { networkInterfaces } from "node:os";
import { before, test } from "node:test";
import { WebSocket } from "ws";
import { serveAutomation } from "./server.ts";

let address: URL;
before(async () => {
  address = new URL(await serveAutomation(() => ({ answer: () => 42 })));
});

/** Sends the path verbatim. `fetch` would normalise it first. */
function get(path: string, host = address.hostname): Promise<number | string> {
  return new Promise((resolve) => {
    request({ host, port: address.port, path, agent: false }, (response) => resolve(response.statusCode!))
      .on("error", (error: NodeJS.ErrnoException) => resolve(error.code!))
      .end();
  });
}

function connect(path: string, origin?: string): Promise<"open" | "refused"> {
  return new Promise((resolve) => {
    const socket = new WebSocket(new URL(path, address).href.replace("http", "ws"), { origin });
    socket.once("error", () => resolve("refused"));
    socket.once("open", () => {
      socket.terminate();
      resolve("open");
    });
  });
}

test("serves nothing without the secret, and only the screen page's files with it", async () => {
  // The path holds 24 random bytes as 32 base64url characters between two slashes, so the wrong
  // guess below has exactly the right length.
  const secret = address.pathname;
  for (const [path, status] of [
    [secret, 200],
    [`${secret}pages/screen/screen.ts`, 200],
    [`${secret}automation/rpc.shared.ts`, 200],
    ["/", 404],
    [`/${"A".repeat(secret.length - 2)}/`, 404],
    ["/pages/screen/screen.ts", 404],
    [`${secret}automation/server.ts`, 404],
    [`${secret}pages/../automation/server.ts`, 404],
    [`${secret}pages/%2e%2e/settings.ts`, 404],
    [`${secret}pages/..%2fsettings.ts`, 404],
  ] as const) {
    assert.equal(await get(path), status, path);
  }
});

test("accepts connections only on loopback, with the secret and from no other origin", async () => {
  assert.equal(await connect(address.pathname), "open");
  assert.equal(await connect(address.pathname, address.origin), "open");
  assert.equal(await connect(address.pathname, "https://example.org"), "refused");
  assert.equal(await connect("/"), "refused");

  // With no external IPv4 address the list is empty and the loop below checks nothing.
  const outside = Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .filter(({ internal, family }) => !internal && family === "IPv4");
  for (const { address: host } of outside) assert.equal(await get(address.pathname, host), "ECONNREFUSED");
});
