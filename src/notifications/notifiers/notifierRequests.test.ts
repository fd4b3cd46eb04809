/*
 * Checks what `requestNotifierData` puts on the wire and how it treats each kind of answer,
 * against a faked network. The first test captures a single POST and compares its address,
 * headers, body and fetch options. The second runs its steps in sequence over one shared queue of
 * answers: each step queues exactly the answers it consumes, so that nothing is left over for the
 * next one. When the queue is empty a request hangs, which the timeout step at the end relies on.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { fakeNotifierNetwork, TARGET } from "../../testing/notifications/testNotifierNetwork.ts";
import { hang, refusal } from "../../testing/testFetch.ts";
import { requestNotifierData } from "./notifierRequests.ts";

test("sends the account's token through the workspace's session, without cookies, cache or redirects", async (t) => {
  const { requests, partitions } = fakeNotifierNetwork(t, () => ({ lease_ms: 5 }));
  const body = { owner: "me" };
  const data = await requestNotifierData(TARGET, async () => "token", "/x?y=1", { method: "POST", body });
  assert.deepEqual([data, partitions], [{ lease_ms: 5 }, [TARGET.partition]]);
  const [{ url, headers, init, body: sent }] = requests as [(typeof requests)[0]];
  assert.equal(url, "https://acme.palvix.example/api/v1/x?y=1");
  assert.deepEqual(headers, {
    accept: "application/json",
    authorization: "Bearer token",
    "content-type": "application/json",
    "x-user": "ada",
  });
  assert.deepEqual(sent, body);
  const { credentials, cache, redirect } = init;
  assert.deepEqual(
    { credentials, cache, redirect },
    { credentials: "omit", cache: "no-store", redirect: "error" },
  );
  assert.equal((init as { bypassCustomProtocolHandlers?: boolean }).bypassCustomProtocolHandlers, true);
});

test("renews a refused token once, and reports every other failure", async (t) => {
  const answers: (() => unknown)[] = [];
  const { advance, requests } = fakeNotifierNetwork(t, (request) =>
    answers.length > 0 ? answers.shift()!() : hang(request),
  );
  const rejected: (string | undefined)[] = [];
  // Clears the request log, so a later count concerns the latest call only. `push` returns the new
  // length, so the source hands out "token1", "token2" and so on while recording which token it
  // was asked to replace.
  const send = (...next: (() => unknown)[]) => {
    answers.push(...next);
    requests.length = 0;
    return requestNotifierData(TARGET, async (token) => `token${rejected.push(token)}`, "/x");
  };
  assert.equal(
    await send(
      () => refusal(401),
      () => "data",
    ),
    "data",
  );
  // The first token is requested without a rejected one; after the 401, the source is told that
  // "token1" was refused.
  assert.deepEqual(rejected, [undefined, "token1"]);
  await assert.rejects(
    send(
      () => refusal(401),
      () => refusal(401, "ACCESS_TOKEN_INVALID"),
    ),
    {
      status: 401,
      key: "ACCESS_TOKEN_INVALID",
      message: "Zorbel request failed (HTTP 401 ACCESS_TOKEN_INVALID)",
    },
  );

  const malformed = { status: 200, key: "MALFORMED_RESPONSE" };
  await assert.rejects(
    send(() => Response.json({ success: false, data: 1 })),
    malformed,
  );
  await assert.rejects(
    send(() => new Response("<html>")),
    malformed,
  );
  // The string alone has as many bytes as the limit allows, so the JSON around it takes the body
  // over.
  const oversized = JSON.stringify({ success: true, data: "x".repeat(2_097_152) });
  await assert.rejects(
    send(() => new Response(oversized)),
    malformed,
  );
  await assert.rejects(
    send(() => refusal(403)),
    { status: 403, key: undefined },
  );
  await assert.rejects(
    send(() => {
      throw new TypeError("Attempted to redirect, but redirect policy was 'error'");
    }),
    TypeError,
  );
  // The redirect failure is a `TypeError` and not a 401, so it led to no second request.
  assert.equal(requests.length, 1);

  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when the 10,000 ms run out.
  const unanswered = assert.rejects(send(), /timed out/);
  await advance(10_000);
  await unanswered;
});
