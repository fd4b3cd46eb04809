/*
 * Runs sign-ins in a simulated user's browser against a local service, and checks where each
 * result ends up: at a loopback HTTP server or at the application's scheme. The tests share one
 * service, one application, one key and one state. `loopbackAnswer` sets the server's next reply
 * and `callbacks` records what it received, so a test that relies on either has to account for
 * what earlier tests left there.
 */
import assert from "node:assert/strict";
import { createHash, generateKeyPairSync, randomUUID, sign } from "node:crypto";
import { createServer, type OutgoingHttpHeaders } from "node:http";
import { after, test } from "node:test";
import { fileURLToPath } from "node:url";
import { listen } from "../../../service/httpMessages.ts";
import { createSignInAttempt } from "../../../service/scriptedSignIn.ts";
import { startService } from "../../../service/service.ts";
import { MARA, NOOR } from "../../../service/users.ts";
import { DEVELOPMENT_ROOT } from "../../../src/palvixProtocol/serviceHostNames.shared.ts";
import { startApplication } from "../application.ts";
import { chooseAccount, createSystemBrowser } from "./systemBrowser.ts";

const ORIGIN = `https://${DEVELOPMENT_ROOT}`;

const service = await startService();
after(() => service.stop());
const appPath = fileURLToPath(new URL("../../fixtures/linkReceiver", import.meta.url));
const application = await startApplication({ appPath, network: service.network });
after(() => application[Symbol.asyncDispose]());
await application.waitForOutput(/ready/);
const browser = createSystemBrowser(application);
const plainOrigin = (await service.servePlainPages())[DEVELOPMENT_ROOT]!;

function createProofKey() {
  const { publicKey, privateKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
  const bytes = publicKey.export({ type: "spki", format: "der" });
  // The fingerprint hashes the same DER bytes that the public-key header carries, so a page that
  // knows the state can tell whether a presented key is the named one.
  return {
    fingerprint: createHash("sha256").update(bytes).digest("base64url"),
    // Web Crypto verifies ECDSA signatures as raw r and s, 64 bytes for P-256, while Node signs in
    // DER by default, hence `dsaEncoding`.
    prove: (text: string) => ({
      "x-zorbel-app-auth-public-key": bytes.toString("base64url"),
      "x-zorbel-app-auth-signature": sign("sha256", Buffer.from(text), {
        key: privateKey,
        dsaEncoding: "ieee-p1363",
      }).toString("base64url"),
    }),
  };
}

let loopbackAnswer: [number, OutgoingHttpHeaders] = [200, {}];
const callbacks: { url?: string; origin?: string }[] = [];
const loopback = createServer(({ url, headers }, response) => {
  // Browsers ask for the icon on their own, which would shift the entries that the tests read by
  // index.
  if (url !== "/favicon.ico") callbacks.push({ url, origin: headers.origin });
  // The page's origin differs from the loopback server's, so its scripts can read the answer and
  // its custom headers only with these two.
  const access = { "access-control-allow-origin": ORIGIN, "access-control-expose-headers": "*" };
  response.writeHead(loopbackAnswer[0], { ...access, ...loopbackAnswer[1] }).end();
});
// `close` only stops new connections; open keep-alive ones have to be ended too.
after(() => loopback.close().closeAllConnections());
const key = createProofKey();
const state = `${randomUUID()}.win.${await listen(loopback)}.${key.fingerprint}`;

const signInUrl = (withState?: string, origin = ORIGIN) =>
  `${origin}/check-email?${new URLSearchParams(createSignInAttempt(withState).parameters)}`;

test("the callback page trusts only a loopback answer signed by the key that the state names", async () => {
  const accepted = { "x-zorbel-app-auth-accepted": "1" };
  // The third case has a valid proof but pairs "accepted" with 202. The fourth signs other text
  // with the right key, and the fifth signs the right state with a key whose fingerprint the state
  // doesn't contain.
  const cases: [number, OutgoingHttpHeaders, string][] = [
    [200, { ...accepted, ...key.prove(state) }, "accepted"],
    [202, { "x-zorbel-app-auth-in-flight": "1", ...key.prove(state) }, "in-flight"],
    [202, { ...accepted, ...key.prove(state) }, "unverified"],
    [200, { ...accepted, ...key.prove("another state") }, "unverified"],
    [200, { ...accepted, ...createProofKey().prove(state) }, "unverified"],
    [409, {}, "refused"],
  ];
  for (const [status, headers, outcome] of cases) {
    loopbackAnswer = [status, headers];
    assert.equal(await browser.signIn(MARA, { url: signInUrl(state) }), outcome);
  }
  // The first callback is a cross-origin request from a script, so it carries an Origin header.
  assert.equal(callbacks[0]?.origin, ORIGIN);
  assert.match(callbacks[0].url!, /^\/zorbel-app-auth-callback\?app_auth_code=[\w-]+&app_pkce=1&state=/);
});

test("a link to the application's scheme reaches it, and the application cannot see the browser", async () => {
  assert.equal(await browser.fail("access_denied", { url: signInUrl() }), "app-link");
  await application.waitForOutput(/auth-callback#error=access_denied&state=\S+ sees 0 windows, 0 pages/);
  // The sign-in URL was passed in directly, so the application had no reason to open one.
  assert.deepEqual(await application.automation.systemShell.readOpenedUrls(), []);
});

test("the plain pages end with a redirect, to the loopback server or to the application's scheme", async () => {
  // The first test left its callbacks here, and the wait below would end at once with an old one.
  callbacks.length = 0;
  loopbackAnswer = [200, {}];
  const page = await browser.open(signInUrl(state, plainOrigin));
  await page.click("input[name=email]");
  await page.type(`${MARA.email}\n`);
  // A redirect arrives as a plain GET navigation, which has no Origin header, unlike the scripted
  // request.
  assert.equal((await application.waitFor("the callback", () => callbacks[0])).origin, undefined);

  await chooseAccount(await browser.open(signInUrl(undefined, plainOrigin)), MARA);
  // The output also holds the earlier link, but that one has `#error=`, so it can't satisfy this
  // pattern.
  await application.waitForOutput(/auth-callback#app_auth_code=/);
});

test("a user without a workspace signs in on the web and creates one", async () => {
  const page = await browser.open(`${ORIGIN}/workspace/create`);
  await chooseAccount(page, NOOR);
  await page.click("input[name=name]");
  await page.type("Night Owls\n");
  await page.waitFor("document.body.innerText.includes('Your workspace is ready')");
  assert.ok(service.directory.isMember(NOOR.userHash, "night-owls"));
});
