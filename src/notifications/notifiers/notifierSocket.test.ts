import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { createPalvixApiError } from "../../palvix/api/apiErrors.shared.ts";
import { createAccessToken, ISSUED_AT } from "../../testing/accounts/tokenFixtures.ts";
import { freshModules } from "../../testing/freshModules.ts";
import {
  createAdaToken,
  fakeNotifierNetwork,
  TARGET,
} from "../../testing/notifications/testNotifierNetwork.ts";
import { NotifierSocket } from "./notifierSocket.ts";
import type { TokenSource } from "./notifierTarget.ts";

const MAX_FRAME_LENGTH = 4_194_304;

/** The source returns another token for each rejected one. */
async function startSocket(t: TestContext, getToken?: TokenSource, Socket = NotifierSocket) {
  const network = fakeNotifierNetwork(t);
  const events: unknown[][] = [];
  const delays: number[] = [];
  let token = 0;
  const rejected: (string | undefined)[] = [];
  const source: TokenSource = async (rejectedToken) => {
    rejected.push(rejectedToken);
    if (rejectedToken) token += 1;
    return createAdaToken(token);
  };
  const note =
    (name: string) =>
    (...values: unknown[]) =>
      void events.push([name, ...values]);
  const socket = new Socket(
    TARGET,
    getToken ?? source,
    {
      onFrame: note("frame"),
      onAuthenticated: note("authenticated"),
      onDown: note("down"),
      onUnhealthy: note("unhealthy"),
    },
    {
      info: (_message, details) => {
        const { delayMs } = details as { delayMs?: number };
        if (delayMs) delays.push(delayMs);
      },
      warn: () => {},
    },
  );
  socket.start();
  t.after(() => socket.stop());
  await network.advance();
  return {
    ...network,
    socket,
    delays,
    rejected,
    takeEvents: () => events.splice(0),
    latest: () => network.sockets.at(-1)!,
  };
}

test("connects in the workspace's session, authenticates, and passes on the frames after that", async (t) => {
  const { sockets, latest, takeEvents, socket } = await startSocket(t);
  const connection = latest();
  assert.equal(connection.url.href, "wss://acme.palvix.example/ws?subdomain=acme&auth_epoch=1");
  assert.deepEqual(connection.options.protocols, ["zorbel-ws-v1"]);
  assert.equal((connection.options.session as unknown as { partition: string }).partition, "persist:acme");

  connection.open();
  const authenticate = { token: createAdaToken(), user_id: 42, client_type: "web" };
  assert.deepEqual(connection.sent, [{ type: "authenticate", data: authenticate }]);
  connection.receive("notification", "too early");
  connection.receive("authenticated");
  const padding = "x".repeat(MAX_FRAME_LENGTH - '{"type":""}'.length);
  const texts = ["[]", "{", '{"type":1}', Buffer.from('{"type":"binary"}'), `{"type":"${padding}x"}`];
  for (const text of [...texts, `{"type":"${padding}"}`]) connection.receiveText(text);
  connection.receive("error", { key: "SOMETHING_ELSE" });
  assert.deepEqual(takeEvents(), [
    ["authenticated", false, 42],
    ["frame", padding, undefined],
    ["frame", "error", { key: "SOMETHING_ELSE" }],
  ]);
  socket.stop();
  assert.equal(connection.readyState, 3);
  assert.deepEqual([takeEvents(), sockets.length], [[], 1]);
});

test("replaces a connection that stays silent after a heartbeat", async (t) => {
  const { advance, latest, takeEvents, sockets } = await startSocket(t);
  const connection = latest();
  connection.authenticate();
  await advance(14_000);
  assert.deepEqual(connection.sent[1], { type: "--heartbeat--", data: { message: "--heartbeat--" } });
  await advance(17_000);
  connection.receiveText("{ malformed");
  await advance(14_000);
  assert.equal(connection.sent.length, 3);
  takeEvents();

  // The second heartbeat was sent three seconds ago.
  await advance(14_999);
  assert.deepEqual(takeEvents(), []);
  await advance(1);
  assert.deepEqual(takeEvents(), [["down", "heartbeat-timeout"]]);
  await advance(1200);
  latest().authenticate();
  assert.deepEqual(takeEvents(), [["authenticated", true, 42]]);
  assert.ok(Number(latest().url.searchParams.get("auth_epoch")) > 1);
  assert.equal(sockets.length, 2);
});

test("reconnects with growing delays, and starts over after a connection that lasted", async (t) => {
  const { advance, latest, delays, socket, sockets } = await startSocket(t);
  const dropAndWait = async () => {
    const { length } = sockets;
    latest().drop();
    while (sockets.length === length) await advance(100);
  };
  for (let attempt = 0; attempt < 7; attempt += 1) await dropAndWait();
  const bases = [1000, 2000, 4000, 8000, 16_000, 30_000, 30_000];
  assert.equal(delays.length, bases.length);
  for (const [index, base] of bases.entries()) {
    assert.ok(delays[index]! >= base * 0.8 && delays[index]! <= base * 1.2, `${delays[index]} for ${base}`);
  }

  latest().authenticate();
  latest().answerHeartbeats();
  await advance(60_000);
  await dropAndWait();
  assert.ok(delays.at(-1)! <= 1200);
  await advance(15_000);
  assert.ok(delays.at(-1)! >= 1600, "a connection that does not authenticate in time is replaced");
  socket.reconnectNow("resume");
  await advance();
  latest().drop();
  assert.ok(delays.at(-1)! <= 1200, "reconnectNow starts over too");
});

test("asks for another token when one is refused, and gives up after four refusals in a row", async (t) => {
  const { advance, latest, takeEvents, rejected, sockets } = await startSocket(t);
  for (let refusal = 0; refusal < 4; refusal += 1) {
    latest().authenticate();
    latest().receive("error", { key: "ACCESS_TOKEN_EXPIRED" });
    await advance(10_000);
  }
  assert.deepEqual(rejected, [undefined, createAdaToken(0), createAdaToken(1), createAdaToken(2)]);
  const events = takeEvents().map(([name, value]) => `${name} ${value}`);
  const refusals = Array(3).fill(["authenticated true", "down ACCESS_TOKEN_EXPIRED"]).flat();
  assert.deepEqual(events, [
    "authenticated false",
    ...refusals.slice(1),
    "authenticated true",
    "unhealthy ACCESS_TOKEN_EXPIRED",
  ]);
  assert.equal(sockets.length, 4);
});

test("gives up immediately if the service refuses the workspace", async (t) => {
  const { advance, latest, takeEvents, sockets } = await startSocket(t);
  latest().open();
  latest().receive("error", { key: "FORBIDDEN_ACCESS" });
  await advance(60_000);
  assert.deepEqual([takeEvents(), sockets.length], [[["unhealthy", "FORBIDDEN_ACCESS"]], 1]);
});

test("gives up only after token failures that are permanent", async (t) => {
  const failures = [
    new TypeError("fetch failed"),
    new Error("net::ERR_INTERNET_DISCONNECTED"),
    ...[0, 408, 429, 503].map((status) => createPalvixApiError("Unavailable", status)),
    createPalvixApiError("Refused", 401, "REFRESH_TOKEN_REVOKED"),
    new Error("No stored account"),
  ];
  const { advance, takeEvents, sockets } = await startSocket(t, async () => {
    const failure = failures.shift();
    if (failure) throw failure;
    return createAccessToken([{ userId: 8, userHash: "grace" }], { sub: 8 });
  });
  while (failures.length > 0) await advance(1000);
  assert.deepEqual(takeEvents(), []);
  await advance(80_000);
  assert.deepEqual(takeEvents(), [["unhealthy", "token-unavailable"]], "the other account's tokens count");
  assert.equal(sockets.length, 0);
});

test("renews the token before it expires, on the same connection unless the user has changed", async (t) => {
  const tokens = [createAdaToken(1, { exp: ISSUED_AT + 600 }), createAdaToken(2, { exp: ISSUED_AT + 1200 })];
  const other = createAccessToken([{ userId: 43, userHash: "ada" }], { sub: 43, exp: ISSUED_AT + 1800 });
  const { advance, latest, takeEvents, sockets } = await startSocket(t, async () => tokens.shift() ?? other);
  const connection = latest();
  connection.answerHeartbeats();
  connection.authenticate();
  const countAuthentications = () => connection.sent.filter(({ type }) => type === "authenticate").length;
  await advance(509_999);
  assert.equal(countAuthentications(), 1);
  await advance(1);
  assert.equal(countAuthentications(), 2);
  connection.receive("authenticated");
  await advance(600_000);
  assert.equal(sockets.length, 2);
  const reports = takeEvents().filter(([name]) => name !== "frame");
  assert.deepEqual(reports, [
    ["authenticated", false, 42],
    ["down", "identity-changed"],
  ]);
});

test("renews the token in time if the local clock is an hour ahead", async (t) => {
  const load = freshModules(import.meta.url, { only: /notifierSocket|serviceTime/ });
  const { NotifierSocket: Socket } = await load<typeof import("./notifierSocket.ts")>("./notifierSocket.ts");
  const { synchronizeServiceTime } = await load<typeof import("../../palvix/api/serviceTime.ts")>(
    "../../palvix/api/serviceTime.ts",
  );
  t.mock.method(performance, "now", () => 0);
  const token = createAdaToken(1, { iat: ISSUED_AT - 3600, exp: ISSUED_AT - 3000 });
  const requests: (string | undefined)[] = [];
  const { advance, latest } = await startSocket(
    t,
    async (rejected) => {
      requests.push(rejected);
      return token;
    },
    Socket,
  );
  synchronizeServiceTime(new Date((ISSUED_AT - 3600) * 1000).toUTCString());
  latest().answerHeartbeats();
  latest().authenticate();
  await advance(509_999);
  assert.equal(requests.length, 1);
  await advance(1);
  assert.equal(requests.length, 2);
});
