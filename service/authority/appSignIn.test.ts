/*
 * Tests a native sign-in against one shared service: the pages that open it, the provider start,
 * the exchange of the code for a session, and the keys behind the tokens. Each attempt supplies
 * query parameters for the pages and matching fields for the exchange. The cases mostly change one
 * valid request at a time, so a refusal can be traced to that change. Because the service is
 * shared, tests compare session counts with a starting value and undo clock shifts and wrong
 * signing.
 */
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { test } from "node:test";
import { createLocalJWKSet, type JSONWebKeySet, jwtVerify } from "jose";
import { PRODUCTION_ROOT } from "../../src/palvixProtocol/serviceHostNames.shared.ts";
import { chooseAccount, createSignInAttempt } from "../scriptedSignIn.ts";
import { API_PATHS } from "../sites.ts";
import { ORIGIN, ROOT, startTestClient } from "../testClient.ts";
import { MARA } from "../users.ts";
import { createSecret } from "./secrets.ts";

const { service, call } = await startTestClient();
const query = (fields: Record<string, string>) => String(new URLSearchParams(fields));
const open = async (path: string) => (await service.handle(new Request(ORIGIN + path))).status;

/**
 * Runs the browser half of a fresh attempt with Mara's account and returns a complete exchange
 * body, so each caller gets an unredeemed code of its own.
 */
async function prepareExchange() {
  const { parameters, exchange } = createSignInAttempt();
  return { ...exchange, code: await chooseAccount(service.handle, ROOT, parameters, [MARA.userHash]) };
}

test("the sign-in pages refuse a missing, doubled, unknown or malformed parameter", async () => {
  const { parameters } = createSignInAttempt();
  const valid = query(parameters);
  const changed = (change: Record<string, string>) => query({ ...parameters, ...change });
  // The equals sign in the pattern keeps the removal of app from also matching app_handler. A
  // state of 31 characters and a challenge of 42 each fall one short of the minimum, while port
  // 1023 has enough digits but lies below 1024. The last entry puts one valid challenge in both
  // fields.
  const refused = [
    ...Object.keys(parameters).map((name) => valid.replace(new RegExp(`(^|&)${name}=[^&]*`), "")),
    `${valid}&state=${parameters.state}`,
    `${valid}&extra=1`,
    changed({ code_challenge_method: "plain" }),
    changed({ refresh_delivery_challenge_method: "plain" }),
    changed({ app_handler: "other.app://" }),
    changed({ redirectURL: "https://elsewhere.example/" }),
    changed({ state: "x".repeat(31) }),
    changed({ state: `${randomUUID()}.win.1023.${createSecret()}` }),
    changed({ code_challenge: "x".repeat(42) }),
    changed({ code_challenge: parameters.refresh_delivery_challenge }),
  ];
  for (const page of ["/check-email", "/app-auth-callback"]) {
    // The unchanged query must pass first, or the refusals below could come from a broken base
    // request.
    assert.equal(await open(`${page}?${valid}`), 200);
    for (const fields of refused) assert.equal(await open(`${page}?${fields}`), 400, fields);
  }
});

test("a provider page refuses a foreign redirect, and one that belongs to another sign-in", async () => {
  const { parameters } = createSignInAttempt();
  const callback = `/app-auth-callback?${query(parameters)}`;
  const valid = { isGuest: "false", redirect_url: ORIGIN + callback, state: parameters.state };
  assert.equal(await open(`/api/v1/oauth/google?${query(valid)}`), 200);
  assert.equal(await open(`/api/v1/oauth/myspace?${query(valid)}`), 404);
  // The redirect changes spoil the host, the user part before it, the path, the inner query
  // through a doubled parameter, and the scheme and host by omission. The fresh UUID is a
  // well-formed state, so only the comparison with the redirect's own state can refuse it.
  const changes: Record<string, string>[] = [
    { redirect_url: `https://${PRODUCTION_ROOT}${callback}` },
    { redirect_url: `https://user@${ROOT}${callback}` },
    { redirect_url: `${ORIGIN}/login?${query(parameters)}` },
    { redirect_url: `${ORIGIN}${callback}&app=true` },
    { redirect_url: callback },
    { state: randomUUID() },
    { isGuest: "true" },
  ];
  for (const change of changes) {
    assert.equal(await open(`/api/v1/oauth/google?${query({ ...valid, ...change })}`), 400, query(change));
  }
});

test("the exchange refuses whatever does not belong to the code, and leaves the code usable", async () => {
  const body = await prepareExchange();
  // Swapping the verifiers keeps both well-formed, so they pass the schema and fail at the hash
  // comparison.
  const cases: [object, string][] = [
    [{ code: createSecret() }, "400 APP_AUTH_CODE_INVALID"],
    [{ state: randomUUID() }, "400 APP_AUTH_CODE_INVALID"],
    [{ app_handler: "other.app://" }, "400 APP_AUTH_CODE_INVALID"],
    [{ code_verifier: body.refresh_delivery_verifier }, "400 APP_AUTH_VERIFIER_INVALID"],
    [{ refresh_delivery_verifier: body.code_verifier }, "400 APP_AUTH_VERIFIER_INVALID"],
    [{ exchange_nonce: undefined }, "400 INVALID_REQUEST"],
  ];
  for (const [change, outcome] of cases) {
    assert.equal((await call(API_PATHS.exchange, { ...body, ...change })).outcome, outcome);
  }
  // The same body goes to another root, where the lookup finds nothing because it compares the
  // root as well as the code.
  const elsewhere = await call(`https://${PRODUCTION_ROOT}${API_PATHS.exchange}`, body);
  assert.equal(elsewhere.outcome, "400 APP_AUTH_CODE_INVALID");
  assert.equal((await call(API_PATHS.exchange, body, { cookie: "a=b" })).outcome, "400 COOKIES_NOT_ALLOWED");
  // A refusal must not mark the code as redeemed, so the untouched body still succeeds after all
  // of them.
  assert.equal((await call(API_PATHS.exchange, body)).outcome, "200");
});

test("one code gives one session, and only the identical request gets it again", async (t) => {
  const [body, late] = [await prepareExchange(), await prepareExchange()];
  const before = service.authority.sessions.length;
  const [first, second] = await Promise.all([call(API_PATHS.exchange, body), call(API_PATHS.exchange, body)]);
  assert.deepEqual(second.data, first.data);
  const other = await call(API_PATHS.exchange, { ...body, exchange_nonce: createSecret() });
  assert.equal(other.outcome, "400 APP_AUTH_CODE_USED");

  // The shift happens at once; t.after only registers the function that moves the clock back. Five
  // minutes is the whole lifetime of a code, so the unredeemed one is refused while the redeemed
  // one still yields its stored answer.
  t.after(service.authority.shiftClock(5 * 60_000));
  assert.deepEqual((await call(API_PATHS.exchange, body)).data, first.data);
  assert.equal((await call(API_PATHS.exchange, late)).outcome, "400 APP_AUTH_HANDOFF_EXPIRED");
  assert.equal(service.authority.sessions.length, before + 1);
});

test("tokens verify against the published keys, except while the service signs wrongly", async () => {
  const readKeys = async () =>
    createLocalJWKSet((await call(API_PATHS.keySet)).data as unknown as JSONWebKeySet);
  const issue = async () => (await service.signIn(MARA.userHash)).accessToken;
  // The key set is fetched before the rotation, so it lacks the new key, like a client's stale
  // copy.
  const [oldKeys, oldToken] = [await readKeys(), await issue()];
  await service.authority.rotateKey();
  await assert.rejects(jwtVerify(await issue(), oldKeys), /no applicable key/);
  // The former key must stay published after a rotation, or tokens issued before it would stop
  // verifying.
  for (const token of [oldToken, await issue()]) await jwtVerify(token, await readKeys());

  const undo = service.authority.signWrongly();
  await assert.rejects(jwtVerify(await issue(), await readKeys()), /signature verification failed/);
  undo();
});
