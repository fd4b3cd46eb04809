/*
 * Tests the notifier's WebSocket from the handshake to the close, through a client whose receive
 * gives the next event: a frame, a status number for a refused handshake, or a string for a close.
 * A connection must open, send an authenticate frame and get its reply before it carries a
 * member's frames. The tests share one service and its list of refusals, so they look at the
 * latest entry.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { test } from "node:test";
import type { SignedInAccount } from "../scriptedSignIn.ts";
import { startTestClient } from "../testClient.ts";
import { JONAH, MARA } from "../users.ts";

const { service, openSocket, refresh } = await startTestClient();
const mara = await service.signIn(MARA.userHash);

const PROTOCOL = "zorbel-ws-v1";
/**
 * The subdomain in the query follows the label of the host by default. A case that needs them to
 * differ passes its own query.
 */
const socketUrl = (label = "larkspur", query = `subdomain=${label}&auth_epoch=1`) =>
  `wss://${label}.palvix.test/ws?${query}`;

const authentication = ({ accessToken }: SignedInAccount, userId = MARA.userId) => ({
  type: "authenticate",
  data: { token: accessToken, user_id: userId, client_type: "web" },
});

/**
 * Waits for the open event before sending, and takes the "authenticated" reply off the queue, so
 * the caller's first receive gives what comes next.
 */
async function connect(label?: string, account = mara) {
  const client = openSocket(socketUrl(label), PROTOCOL);
  await once(client.socket, "open");
  client.send(authentication(account));
  assert.deepEqual(await client.receive(), { type: "authenticated", data: {} });
  return client;
}

const lastRefusal = () => service.authority.refusals.at(-1)?.key;

test("refuses a handshake with a wrong subprotocol, subdomain or counter", async () => {
  // Each case holds the URL, subprotocol, HTTP status and refusal key. The counter is tried both
  // missing and as 0, and the last two cases use a wrong path and a host without a workspace
  // label.
  const cases: [string, string, number, string][] = [
    [socketUrl(), "zorbel-ws-v2", 400, "SUBPROTOCOL_INVALID"],
    [socketUrl("larkspur", "subdomain=tidewater&auth_epoch=1"), PROTOCOL, 400, "INVALID_REQUEST"],
    [socketUrl("larkspur", "subdomain=larkspur"), PROTOCOL, 400, "INVALID_REQUEST"],
    [socketUrl("larkspur", "subdomain=larkspur&auth_epoch=0"), PROTOCOL, 400, "INVALID_REQUEST"],
    ["wss://larkspur.palvix.test/socket", PROTOCOL, 404, "NOT_FOUND"],
    ["wss://palvix.test/ws?subdomain=larkspur&auth_epoch=1", PROTOCOL, 404, "NOT_FOUND"],
  ];
  for (const [url, protocol, status, key] of cases) {
    assert.equal(await openSocket(url, protocol).receive(), status, url);
    assert.equal(lastRefusal(), key, url);
  }
  // The URL and subprotocol are valid here, so the 503 can come only from the injected fault. It
  // is lifted at once to leave later handshakes alone.
  const restore = service.injectFault({ path: "/ws" }, { kind: "refuse", status: 503 });
  assert.equal(await openSocket(socketUrl(), PROTOCOL).receive(), 503);
  restore();
});

test("refuses a wrong token, user id or frame with an error frame, and closes the connection", async () => {
  const jonah = await service.signIn(JONAH.userHash);
  const heartbeat = { type: "--heartbeat--", data: { message: "--heartbeat--" } };
  // The third value is given where the close reason differs from the key in the error frame: a
  // refresh token used as access token shows the client ACCESS_TOKEN_INVALID but closes with
  // UNAUTHORIZED.
  const cases: [object, string, string?][] = [
    [authentication({ ...mara, accessToken: "" }), "ACCESS_TOKEN_NOT_DEFINED"],
    [authentication({ ...mara, accessToken: mara.refreshToken }), "ACCESS_TOKEN_INVALID", "UNAUTHORIZED"],
    [authentication(mara, JONAH.userId), "USER_ID_MISMATCH"],
    [authentication(jonah, JONAH.userId), "FORBIDDEN_ACCESS"],
    [{ ...authentication(mara), epoch: 1 }, "INVALID_REQUEST"],
    [heartbeat, "NOT_AUTHENTICATED"],
  ];
  for (const [frame, key, reason = key] of cases) {
    // Mara belongs to tidewater and Jonah does not, so Jonah's valid token with his own user id
    // still ends in FORBIDDEN_ACCESS.
    const { socket, send, receive } = openSocket(socketUrl("tidewater"), PROTOCOL);
    await once(socket, "open");
    send(frame);
    assert.deepEqual(await receive(), { type: "error", data: { key } });
    // The error frame must arrive before the close, and the service records the close reason, not
    // the key of the frame.
    assert.equal(await receive(), `1008 ${reason}`);
    assert.equal(lastRefusal(), reason);
  }
});

test("accepts a renewed token on the open connection, and refuses one that has expired or been revoked", async () => {
  const account = await service.signIn(MARA.userHash);
  const client = await connect("larkspur", account);
  const { data } = await refresh(account);
  client.send(authentication({ ...account, accessToken: data.access_token! }));
  assert.deepEqual(await client.receive(), { type: "authenticated", data: {} });
  // The newest connection counts 2 authentications, one from connect and one from the renewed
  // token, which shows that the same socket was kept.
  assert.deepEqual([...service.notifier.connections].at(-1)?.authentications, 2);

  // Expiry reaches a connection that is already authenticated, without the client sending
  // anything.
  service.authority.expireAccessTokens();
  assert.deepEqual(await client.receive(), { type: "error", data: { key: "ACCESS_TOKEN_EXPIRED" } });
  // The refresh token outlives the expired access token, so the account can connect again without
  // a new sign-in.
  const renewed = { ...account, accessToken: (await refresh(account)).data.access_token! };
  const next = await connect("larkspur", renewed);
  service.authority.revoke(MARA.userHash);
  assert.deepEqual(await next.receive(), { type: "error", data: { key: "ACCESS_TOKEN_INVALID" } });
});

test("sends a member's frames to that member only, disturbed as a test asks", async () => {
  // Signs in anew because the test before this one expired the access tokens and revoked Mara's.
  const account = await service.signIn(MARA.userHash);
  const client = await connect("larkspur", account);
  const other = await connect("tidewater", account);
  const larkspur = service.member("larkspur");
  // Reads exactly as many frames as asked. A surplus frame stays queued and makes a later receive
  // fail.
  const bodies = async (count: number) => {
    const received = [];
    for (let index = 0; index < count; index += 1) received.push((await client.receive()).data.message.body);
    return received.join();
  };
  // Each case names a disturbance and the order in which the bodies "a" and "b" should then
  // arrive.
  const cases = [
    ["repeat", "a,a,b,b"],
    ["hold", "a,b"],
    ["reverse", "b,a"],
    ["lose", ""],
  ] as const;
  for (const [disturbance, expected] of cases) {
    const restore = service.notifier.disturb(disturbance, "larkspur");
    larkspur.receiveMessage("a");
    larkspur.receiveMessage("b");
    restore();
    // For "lose", splitting the empty string gives one empty entry, which the filter drops. The
    // count is then 0 and nothing is awaited, which would otherwise hang.
    assert.equal(await bodies(expected.split(",").filter(Boolean).length), expected);
  }
  service.member("tidewater").readRoom("models");
  // This is the first frame that the tidewater connection receives, so none of the larkspur
  // messages above reached it.
  assert.equal((await other.receive()).type, "messenger:room:read");
  service.notifier.disconnect("larkspur");
  // Without a code the connection drops as 1006, the code for a close without a close frame.
  // Getting it here also shows that no lost message was still queued.
  assert.equal(await client.receive(), "1006");
  // An undefined label is not limited to larkspur, so the tidewater connection closes too, with
  // the code given.
  service.notifier.disconnect(undefined, 4000);
  assert.equal(await other.receive(), "4000");
});
