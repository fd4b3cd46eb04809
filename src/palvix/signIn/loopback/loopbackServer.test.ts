import assert from "node:assert/strict";
import { createHash, randomUUID, subtle } from "node:crypto";
import { once } from "node:events";
import { type IncomingMessage, request as sendRequest } from "node:http";
import { connect } from "node:net";
import { text } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { setUpTranslator } from "../../../i18n/translate.shared.ts";
import {
  DEVELOPMENT_ROOT,
  PRODUCTION_ROOT,
  REGIONAL_AUTHORITY,
} from "../../../palvixProtocol/serviceHostNames.shared.ts";
import type { LoopbackCallbackHandler } from "./loopbackRequests.ts";
import { AppAuthLoopback } from "./loopbackServer.ts";

// The tests compare rendered headings, so the translator must be ready before the first page is
// rendered.
await setUpTranslator();

const ORIGIN = `https://${PRODUCTION_ROOT}`;
/**
 * Builds a well-formed callback, so that a case fails only for the part it changes.
 */
const toPath = (state: string) =>
  `/zorbel-app-auth-callback?app_auth_code=${"c".repeat(32)}&app_pkce=1&state=${state}`;

interface Sent {
  readonly method?: string;
  readonly path?: string;
  readonly headers?: Record<string, string>;
}

/**
 * The handler must be registered before the start, which otherwise returns undefined instead of a
 * port.
 */
async function setUp(t: TestContext, handler: LoopbackCallbackHandler) {
  const loopback = new AppAuthLoopback();
  t.after(() => loopback.closeWindowsAppAuthLoopback());
  loopback.registerWindowsAppAuthLoopbackHandler(handler);
  const port = (await loopback.ensureWindowsAppAuthLoopback())!;
  const state = loopback.createWindowsAppAuthLoopbackState(randomUUID(), port);
  // Fields in `sent` replace the defaults. With `agent: false` each request opens its own
  // connection, so none is reused after a release.
  async function send(sent: Sent = {}) {
    const request = sendRequest({
      host: "127.0.0.1",
      port,
      path: toPath(state),
      agent: false,
      ...sent,
    }).end();
    // `once` rejects if the request emits "error" first, which is how a refused connection reaches
    // the caller.
    const [response] = (await once(request, "response")) as [IncomingMessage];
    return { status: response.statusCode, headers: response.headers, body: await text(response) };
  }
  return { loopback, port, state, send };
}

test("screens out all but valid callbacks for this server from an allowed origin", async (t) => {
  // Would accept anything, so a request that slipped through the checks shows up in the call
  // count.
  const handler = t.mock.fn(() => true);
  const { loopback, port, state, send } = await setUp(t, handler);
  const fromOrigin = (origin: string) => ({ headers: { origin } });
  // The third element is the origin that the answer must allow. Where it is left out, the header
  // must be absent. The last two cases use well-formed states that differ from a valid one only in
  // the port or in the key.
  const cases: [Sent, status: number, allowedOrigin?: string][] = [
    [{ method: "OPTIONS", ...fromOrigin(ORIGIN) }, 204, ORIGIN],
    [
      { method: "OPTIONS", ...fromOrigin(`https://${REGIONAL_AUTHORITY}`) },
      204,
      `https://${REGIONAL_AUTHORITY}`,
    ],
    [{ method: "OPTIONS" }, 403],
    [{ method: "POST", ...fromOrigin(ORIGIN) }, 405, ORIGIN],
    [{ headers: { host: `localhost:${port}` } }, 400],
    [fromOrigin(`https://acme.${PRODUCTION_ROOT}`), 403],
    [fromOrigin(`https://${DEVELOPMENT_ROOT}`), 403],
    [fromOrigin(`http://${PRODUCTION_ROOT}`), 403],
    [fromOrigin(`${ORIGIN}:443`), 403],
    [fromOrigin("null"), 403],
    [{ path: toPath(state).replace("?", "/?"), ...fromOrigin(ORIGIN) }, 400, ORIGIN],
    [{ path: "//" }, 400],
    [{ path: `${toPath(state)}&extra=1` }, 400],
    [{ path: toPath(randomUUID()) }, 400],
    [{ path: toPath(loopback.createWindowsAppAuthLoopbackState(randomUUID(), 1024)) }, 400],
    [{ path: toPath(new AppAuthLoopback().createWindowsAppAuthLoopbackState(randomUUID(), port)) }, 400],
  ];
  for (const [sent, status, allowedOrigin] of cases) {
    const answer = await send(sent);
    const seen = [
      answer.status,
      answer.headers["access-control-allow-origin"],
      answer.headers["cache-control"],
    ];
    // Refusals must carry "no-store" as well. The message names the case that failed.
    assert.deepEqual(seen, [status, allowedOrigin, "no-store"], JSON.stringify(sent));
  }
  assert.equal(handler.mock.callCount(), 0);
});

test("signs the state with the key that it names, but only for a callback that was taken", async (t) => {
  // The server keeps one wrapper that reads this variable on each call, so every case can swap the
  // handler without a new server or state.
  let handler: LoopbackCallbackHandler;
  const { state, send } = await setUp(t, (params) => handler(params));
  // Only cases with a header name expect a proof. The last handler throws, which must look the
  // same as a callback that was not taken.
  const cases: [LoopbackCallbackHandler, status: number, heading: string, header?: string][] = [
    [() => true, 200, "Finishing sign-in in Zorbel…", "x-zorbel-app-auth-accepted"],
    [() => "in-flight", 202, "Sign-in is still in progress", "x-zorbel-app-auth-in-flight"],
    [() => "failed", 409, "Sign-in did not complete"],
    [() => false, 409, "This sign-in is no longer active"],
    [() => assert.fail("broken handler"), 409, "This sign-in is no longer active"],
  ];
  for (const [answering, status, heading, header] of cases) {
    handler = answering;
    const { headers, body, ...answer } = await send();
    assert.deepEqual([answer.status, /<h1>(.*)<\/h1>/.exec(body)?.[1]], [status, heading]);
    assert.equal("x-zorbel-app-auth-signature" in headers, header !== undefined);
    if (!header) continue;

    assert.equal(headers[header], "1");
    const decode = (name: string) => Buffer.from(String(headers[`x-zorbel-app-auth-${name}`]), "base64url");
    // The state ends with the SHA-256 digest of the public key, so the key sent in the answer can
    // be checked against the state before it is used.
    assert.ok(state.endsWith(createHash("sha256").update(decode("public-key")).digest("base64url")));
    const algorithm = { name: "ECDSA", namedCurve: "P-256", hash: "SHA-256" };
    // Verifies with Web Crypto, as the callback page does. A DER signature would fail here even if
    // made with the right key.
    const key = await subtle.importKey("spki", decode("public-key"), algorithm, false, ["verify"]);
    assert.ok(await subtle.verify(algorithm, key, decode("signature"), Buffer.from(state)));
  }
});

test("a release closes the port at once and a stalled connection after 2 s", async (t) => {
  const { loopback, port, send } = await setUp(t, () => true);
  // The forced close can surface as a socket error, which would crash the test if nothing listened
  // for it.
  const stalled = connect(port, "127.0.0.1").on("error", () => {});
  // The blank line that ends the headers is missing, so the server goes on waiting for the rest of
  // the request.
  stalled.write("GET / HTTP/1.1\r\n");
  // A full round trip gives the server time to accept the stalled connection before the release.
  await send();
  // Enabled before the release so that the grace timer is a mocked one, and only after the real
  // requests that come first.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  loopback.releaseWindowsAppAuthLoopback();
  await assert.rejects(send(), { code: "ECONNREFUSED" });
  // The listener is attached before the clock moves. `resume` discards incoming data, as unread
  // data could hold back "close".
  const closed = new Promise((resolve) => stalled.resume().once("close", resolve));
  t.mock.timers.tick(2000);
  await closed;
});

test("shares one start, survives a release during it, and stays closed without a handler", async (t) => {
  const loopback = new AppAuthLoopback();
  t.after(() => loopback.closeWindowsAppAuthLoopback());
  loopback.registerWindowsAppAuthLoopbackHandler(() => true);
  // Not awaited: the call runs up to its first wait, so the listener already exists when the next
  // line releases it.
  const interrupted = loopback.ensureWindowsAppAuthLoopback();
  loopback.releaseWindowsAppAuthLoopback();
  const ports = await Promise.all([
    interrupted,
    loopback.ensureWindowsAppAuthLoopback(),
    loopback.ensureWindowsAppAuthLoopback(),
  ]);
  // Without this check, three failed starts would pass the comparison below as three undefined
  // ports.
  assert.ok(loopback.port);
  assert.deepEqual(ports, [undefined, loopback.port, loopback.port]);
  loopback.closeWindowsAppAuthLoopback();
  // Closing also removes the handler, so this call returns before it creates a listener.
  assert.equal(await loopback.ensureWindowsAppAuthLoopback(), undefined);
});
