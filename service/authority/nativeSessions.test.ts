/*
 * Checks refresh, bootstrap and sign-out from the outside, by calling the endpoints through a test
 * client and comparing status and error key. The tests share one service and one records file, but
 * each signs in sessions of its own, so that ending one does not disturb the next. `rotate` yields
 * new tokens beside the old, and `forge` signs altered ones with the key saved in the records
 * file.
 */
import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { decodeJwt, generateKeyPair, SignJWT, UnsecuredJWT } from "jose";
import {
  PALVIX_CLIENT_ID,
  REFRESH_SUCCESSOR_LABEL,
} from "../../src/palvixProtocol/clientRegistration.shared.ts";
import { PRODUCTION_ROOT } from "../../src/palvixProtocol/serviceHostNames.shared.ts";
import type { Records } from "../savedRecords.ts";
import type { SignedInAccount } from "../scriptedSignIn.ts";
import { API_PATHS } from "../sites.ts";
import { authorize, ORIGIN, startTestClient } from "../testClient.ts";
import { JONAH, MARA, NOOR } from "../users.ts";
import type { Identities } from "./nativeSessions.ts";
import { createSecret } from "./secrets.ts";

const folder = mkdtempSync(join(tmpdir(), "zorbel-service-"));
after(() => rmSync(folder, { recursive: true }));
const recordsFile = join(folder, "records.json");
const { service, call, refresh, bootstrap, logOut } = await startTestClient({ recordsFile });
const { authority } = service;

const signIn = (...linked: string[]) => service.signIn(MARA.userHash, { linked });
const mintRoot = (account: SignedInAccount, headers?: Record<string, string>) =>
  call(
    API_PATHS.rootMint,
    { target_origin: ORIGIN, target_user_hash: account.userHash },
    { ...authorize(account), ...headers },
  );
/**
 * A fresh id makes each call a new sign-out. A repeated id would be matched against the stored
 * request instead.
 */
const logOutByAccess = ({ accessToken }: SignedInAccount, headers?: Record<string, string>) =>
  call(
    API_PATHS.logout,
    { request_id: createSecret() },
    { authorization: `Bearer ${accessToken}`, ...headers },
  );

/**
 * Copies the account instead of changing it, because the tests go on to use the spent tokens of
 * the old value.
 */
async function rotate(account: SignedInAccount): Promise<SignedInAccount> {
  const { data } = await refresh(account);
  return { ...account, accessToken: data.access_token!, refreshToken: data.refresh_token! };
}

/** Returns variants of a token that are each wrong in one way. */
async function forge(token: string): Promise<Record<string, string>> {
  const claims = decodeJwt(token);
  const { kid, privateKey } = (JSON.parse(readFileSync(recordsFile, "utf8")) as Records).keys[0]!;
  // With the default key and algorithm the signature is good, so only the changed claim can cause
  // the refusal. The right `kid` makes `another key` fail on its signature and not on an unknown
  // key.
  const sign = (change: object, key: Parameters<SignJWT["sign"]>[0] = privateKey, alg = "ES256") =>
    new SignJWT({ ...claims, ...change }).setProtectedHeader({ alg, kid }).sign(key);
  // `another algorithm` takes the public coordinate `x` as an HMAC secret, which the verifier
  // rules out by accepting ES256 alone. `expired` sets `exp` to `iat`, a moment already reached,
  // so the test need not wait.
  return {
    "another key": await sign({}, (await generateKeyPair("ES256")).privateKey),
    "another algorithm": await sign({}, Buffer.from(privateKey.x!), "HS256"),
    "no signature": new UnsecuredJWT(claims).encode(),
    "another client": await sign({ client_id: "someone-else" }),
    "another use": await sign({ token_use: claims.token_use === "access" ? "refresh" : "access" }),
    "another delivery": await sign({ refresh_delivery: "browser_cookie" }),
    "another environment": await sign({ iss: `https://${PRODUCTION_ROOT}` }),
    expired: await sign({ exp: claims.iat }),
  };
}

test("every endpoint refuses a forged, foreign or expired token", async () => {
  const account = await signIn();
  for (const [flaw, accessToken] of Object.entries(await forge(account.accessToken))) {
    const expected = flaw === "expired" ? "401 ACCESS_TOKEN_EXPIRED" : "401 UNAUTHORIZED";
    for (const send of [bootstrap, mintRoot, logOutByAccess]) {
      assert.equal((await send({ ...account, accessToken })).outcome, expected, flaw);
    }
  }
  for (const [flaw, refreshToken] of Object.entries(await forge(account.refreshToken))) {
    const expected = flaw === "expired" ? "401 REFRESH_TOKEN_EXPIRED" : "401 REFRESH_TOKEN_INVALID";
    for (const send of [refresh, logOut]) {
      assert.equal((await send({ ...account, refreshToken })).outcome, expected, flaw);
    }
  }
  // The genuine token still works, so none of the refused sign-outs above has ended the account.
  assert.equal((await bootstrap(account)).outcome, "200");
});

test("every endpoint refuses cookies, and an account that the token does not name", async () => {
  const account = await signIn();
  for (const send of [bootstrap, mintRoot, refresh, logOutByAccess]) {
    assert.equal((await send(account, { cookie: "a=b" })).outcome, "400 COOKIES_NOT_ALLOWED");
  }
  // Pairs Mara's valid tokens with Jonah's hash. Both users exist, but this session was created
  // without Jonah, so the refusals come from the account checks and not from token verification.
  const stranger = { ...account, userHash: JONAH.userHash };
  assert.equal((await bootstrap(stranger)).outcome, "403 USER_NOT_IN_TOKEN");
  assert.equal((await mintRoot(stranger)).outcome, "403 USER_NOT_IN_TOKEN");
  assert.equal((await refresh(stranger)).outcome, "409 REFRESH_ACCOUNT_NOT_IN_SESSION");
  assert.equal((await logOut(stranger)).outcome, "403 NATIVE_LOGOUT_PROOF_INVALID");
});

test("a refresh derives every identity's next id, and a replay gets the same successor", async () => {
  const first = await signIn(JONAH.userHash, NOOR.userHash);
  const [second, overlapping] = await Promise.all([rotate(first), rotate(first)]);
  // Spends the second token too, so that the lineage holds three. The later replay of `first` asks
  // for generation 1, which is below 3, and gets the stored token at index 1.
  await rotate({ ...second, userHash: JONAH.userHash });
  assert.equal(overlapping.refreshToken, second.refreshToken);
  assert.equal((await rotate(first)).refreshToken, second.refreshToken);
  // The two replays are one of the overlapping calls and the late repeat. Jonah's refresh used an
  // unspent token and adds none.
  assert.equal(authority.listReplays().length, 2);

  const readIdentities = ({ refreshToken }: SignedInAccount) =>
    decodeJwt(refreshToken).jti as unknown as Identities;
  const hash = (parts: unknown[]) => createHash("sha256").update(parts.join("\0")).digest("base64url");
  const [before, now] = [readIdentities(first), readIdentities(second)];
  // Rebuilds the derivation without calling `deriveSuccessor`. The sort must follow the same
  // English collation, since the same ids in another order give another fingerprint.
  const fingerprint = hash(Object.keys(before).sort((a, b) => a.localeCompare(b, "en")));
  for (const { userId, userHash } of [MARA, JONAH, NOOR]) {
    const id = hash([REFRESH_SUCCESSOR_LABEL, fingerprint, PALVIX_CLIENT_ID, userId, userHash]).slice(0, 31);
    // A successor id maps to the unchanged identity record, so `lineage_root_jti` still names the
    // id given at sign-in, which is a key of `before`.
    assert.equal(before[now[id]!.lineage_root_jti]?.user_hash, userHash);
  }
});

test("a spent refresh token ends its own account, while a linked one goes on", async () => {
  const spent = await signIn(JONAH.userHash);
  const mara = await rotate(spent);
  const jonah = await rotate({ ...mara, userHash: JONAH.userHash });
  const otherDevice = await signIn();
  assert.deepEqual((await logOut(spent)).data, { status: "complete" });

  assert.equal((await bootstrap(mara)).outcome, "401 UNAUTHORIZED");
  // Jonah's token passes, and the refusal comes from the account named beside it. Mara is still in
  // `userHashes`, hence 401 and not the 403 that a stranger gets.
  assert.equal((await bootstrap({ ...jonah, userHash: MARA.userHash })).outcome, "401 UNAUTHORIZED");
  assert.equal(
    (await refresh({ ...jonah, userHash: MARA.userHash })).outcome,
    "409 REFRESH_ACCOUNT_NOT_IN_SESSION",
  );
  assert.equal((await logOut(mara)).outcome, "401 REFRESH_TOKEN_REVOKED");
  assert.equal((await bootstrap(await rotate(jonah))).data.accounts?.length, 1);
  assert.equal((await bootstrap(otherDevice)).outcome, "200");

  // This access token was issued before Jonah's last refresh. It still counts, because it is
  // checked against the session and not against the newest refresh token.
  assert.equal((await logOutByAccess(jonah)).outcome, "200");
  // No live account is left, so the refresh gets 401, where Mara's got 409 while Jonah was still
  // signed in.
  assert.equal((await refresh(jonah)).outcome, "401 REFRESH_TOKEN_REVOKED");
});

test("a sign-out can be polled without a token, and its id serves no other sign-out", async () => {
  const [account, request_id] = [await signIn(), createSecret()];
  const poll = async () => (await call(API_PATHS.logout, { request_id })).outcome;
  assert.equal(await poll(), "404 NOT_FOUND");
  const carryOut = authority.deferLogouts();
  assert.deepEqual((await logOut(account, request_id)).data, { status: "pending" });
  assert.equal(await poll(), "202");
  carryOut();
  assert.equal(await poll(), "200");
  // The account has ended by now, but the stored id lets the retry succeed. Under a new id the
  // same token would get 401.
  assert.equal((await logOut(account, request_id)).outcome, "200");
  // The user is Mara again, so it is the different session id that causes the conflict.
  assert.equal((await logOut(await signIn(), request_id)).outcome, "409 NATIVE_LOGOUT_REQUEST_CONFLICT");
});

test("keys and sessions outlast a restart with the same records file", async () => {
  const [kept, ended] = [await rotate(await signIn()), await signIn()];
  await logOut(ended);
  const restarted = await startTestClient({ recordsFile });
  assert.equal((await restarted.refresh(kept)).outcome, "200");
  // The exact key matters: with the signing key or the session lost, the answer would be
  // `REFRESH_TOKEN_INVALID`.
  assert.equal((await restarted.refresh(ended)).outcome, "401 REFRESH_TOKEN_REVOKED");
});
