/*
 * Signs in with Google against a local service, with `browser` in the part of the system browser,
 * and checks what survives faults, timeouts, kills and restarts. The application opens a sign-in
 * URL, the browser hands back a code through a loopback port or the app's URL scheme, and the
 * application exchanges the code for a session. The service's `authority` records sessions,
 * refusals and revocations, which the tests compare with the accounts that the application shows.
 * Subtests share an application and depend on their order.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { startService } from "../service/service.ts";
import { API_PATHS } from "../service/sites.ts";
import { JONAH, MARA } from "../service/users.ts";
import { MS_PER_HOUR, MS_PER_MINUTE } from "../src/lang/time.shared.ts";
import { REGIONAL_AUTHORITY } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { assertAccessible } from "./support/accessibility.ts";
import { readState, waitForAccounts } from "./support/accounts/accounts.ts";
import { createSystemBrowser } from "./support/accounts/systemBrowser.ts";
import { type Application, type StartOptions, startApplication } from "./support/application.ts";
import { waitForLaunchSplashToLeave } from "./support/page.ts";
import { createUser } from "./support/user.ts";

/**
 * Returns only when the start has finished and the splash is gone, so callers can use the root
 * page at once. `countRequests` counts from the start of the service, not from the last call.
 */
async function startSignedOut(options: StartOptions = {}) {
  const service = await startService();
  after(() => service.stop());
  const application = await startApplication({ ...options, network: service.network });
  after(() => application[Symbol.asyncDispose]());
  await application.waitForOutput(/initialization completed/);
  await waitForLaunchSplashToLeave(application.automation, application.waitFor);
  const countRequests = (path: string) => service.requests.filter(({ url }) => url.endsWith(path)).length;
  return {
    application,
    service,
    authority: service.authority,
    browser: createSystemBrowser(application),
    countRequests,
  };
}

async function chooseGoogle(application: Application): Promise<void> {
  await (await application.page("index.html")).click("button[data-provider=google]:enabled");
}

async function waitForText(application: Application, text: string): Promise<void> {
  await (await application.page("index.html")).waitFor(
    `document.body.innerText.includes(${JSON.stringify(text)})`,
  );
}

const readOAuthState = (signInUrl: string) => new URL(signInUrl).searchParams.get("state")!;

const getLoopbackUrl = (signInUrl: string) => `http://127.0.0.1:${readOAuthState(signInUrl).split(".")[2]}/`;

/**
 * Any HTTP answer counts, including an error status, because `fetch` rejects only if the
 * connection itself fails.
 */
function isLoopbackListening(signInUrl: string): Promise<boolean> {
  return fetch(getLoopbackUrl(signInUrl)).then(
    () => true,
    () => false,
  );
}

test("through the loopback server", async (t) => {
  const { application, service, authority, browser, countRequests } = await startSignedOut();

  await t.test("an expired code is not retried", async () => {
    // Holds the exchange back until `release`, so that the clock can be moved on by an hour while
    // the code is under way. The code has then expired when the service looks at it.
    const release = service.injectFault({ path: API_PATHS.exchange }, { kind: "stall" });
    await chooseGoogle(application);
    await browser.signIn(MARA);
    const restoreClock = authority.shiftClock(MS_PER_HOUR);
    release();
    await waitForText(application, "Sign-in expired before Zorbel could finish it");
    // The later subtests use the same authority and need the real time again.
    restoreClock();
    assert.equal(countRequests(API_PATHS.exchange), 1);
  });

  await t.test("a session that cannot be verified is refused and revoked", async () => {
    // The session is signed with a key that the application cannot look up, so its signature
    // cannot be verified.
    await authority.rotateKey({ isPublished: false });
    await chooseGoogle(application);
    await browser.signIn(MARA);
    await application.waitFor("the revocation", () => authority.revocations.length === 1);
    await authority.rotateKey();
    // The service did create one session, but it is no longer live. The count of 1 also shows that
    // the expired code before it produced none.
    assert.deepEqual([authority.sessions.length, authority.listLiveSessions()], [1, []]);
    await waitForAccounts(application);
  });

  await t.test("a session that arrives after a cancel is revoked", async () => {
    // With `afterActing`, the service creates the session and holds back only its answer. The
    // cancel therefore comes when a session exists that the application does not know of yet.
    const release = service.injectFault({ path: API_PATHS.exchange }, { kind: "stall", afterActing: true });
    await chooseGoogle(application);
    await browser.signIn(MARA);
    await application.waitFor("the session", () => authority.listLiveSessions().length === 1);
    await (await application.page("index.html")).evaluate(`desktopIpc.invoke("palvix/oauth-auth-cancel")`);
    release();
    await application.waitFor("the revocation", () => authority.listLiveSessions().length === 0);
    // Without any users, this waits for an empty list of accounts.
    await waitForAccounts(application);
  });

  await t.test(
    "a lost answer and a new signing key still give one session, and the port closes",
    async () => {
      // Earlier subtests have left sessions behind, so only the difference from here on counts.
      const [sessions, refusals] = [authority.sessions.length, authority.refusals.length];
      await authority.rotateKey();
      // The first answer is lost once, which forces a second request for the same code. It has to
      // lead to the same session, not to another one.
      service.injectFault({ path: API_PATHS.exchange, times: 1 }, { kind: "lose-answer" });
      await chooseGoogle(application);
      const url = await browser.nextUrl();
      // A visit without a code gets a page of refusal but must not use up the sign-in: the real
      // URL is still accepted below.
      const refusal = await browser.open(getLoopbackUrl(url));
      await refusal.waitFor("document.body.innerText.includes('Start signing in again')");
      await assertAccessible(refusal);
      assert.equal(await browser.signIn(MARA, { url }), "accepted");
      await waitForAccounts(application, MARA);
      assert.deepEqual([authority.sessions.length - sessions, authority.refusals.slice(refusals)], [1, []]);
      assert.equal(await isLoopbackListening(url), false);
    },
  );

  await t.test("no code, verifier or refresh token is logged", () => {
    // Covers the exchanges of all subtests above, since they share the service. That is why this
    // one runs last.
    const secrets = service.requests
      .filter(({ url }) => url.endsWith(API_PATHS.exchange))
      .map(({ body }) => JSON.parse(body))
      .flatMap((sent) => [
        sent.code,
        sent.code_verifier,
        sent.exchange_nonce,
        sent.refresh_delivery_verifier,
      ]);
    const logged = [...secrets, ...authority.listRefreshTokens()].filter((secret) =>
      application.output.includes(secret),
    );
    assert.deepEqual(logged, []);
  });
});

test("a sign-in that times out closes its port, and leaves the window minimised", async () => {
  // Replaces any delay from 24 to 25 minutes, that is 1440000 to 1500000 ms, by 3 seconds, so the
  // sign-in times out quickly.
  const { application, browser } = await startSignedOut({
    delays: [`${24 * MS_PER_MINUTE}-${25 * MS_PER_MINUTE}:3000`],
  });
  await chooseGoogle(application);
  // The URL is taken but never used, which leaves the sign-in waiting until its time is up.
  const url = await browser.nextUrl();
  const { windows } = application.automation;
  await windows.minimize((await windows.list())[0]!.id);
  await waitForText(application, "Google sign-in timed out");
  assert.equal(await isLoopbackListening(url), false);
  assert.equal((await windows.list())[0]!.state, "minimized");
});

test("a kill during the exchange finishes the sign-in at the next start, with the same session", async () => {
  const { application, service, authority, browser } = await startSignedOut();
  // The service has already created the session when the application is killed, but the answer has
  // not arrived.
  service.injectFault({ path: API_PATHS.exchange, times: 1 }, { kind: "stall", afterActing: true });
  await chooseGoogle(application);
  await browser.signIn(MARA, { linked: [JONAH] });
  await application.waitFor("the session", () => authority.sessions.length === 1);
  await application.kill();

  await application.restart();
  await waitForAccounts(application, MARA, JONAH);
  // The restarted application must finish by itself, without sending the user to the browser
  // again.
  assert.deepEqual(await application.automation.systemShell.readOpenedUrls(), []);
  assert.deepEqual([authority.sessions.length, authority.listReplays(), authority.refusals], [1, [], []]);
});

test("an installed app", async (t) => {
  const { application, browser } = await startSignedOut({
    packaged: true,
    prepare: [["system", "confirmProtocolClients", true]],
  });

  await t.test("takes the callback through its URL scheme, even after a quit", async () => {
    await chooseGoogle(application);
    const url = await browser.nextUrl();
    // A plain UUID without a port shows that the sign-in uses the URL scheme and not the loopback
    // server.
    assert.match(readOAuthState(url), /^[0-9a-f-]{36}$/);
    await application.quit();

    await application.restart();
    await application.waitForOutput(/initialization completed/);
    // The callback reaches a different process from the one that began the sign-in, so the pending
    // sign-in must have been kept across the quit.
    assert.equal(await browser.signIn(JONAH, { url }), "app-link");
    await waitForAccounts(application, JONAH);
  });

  await t.test("opens a regional workspace signed in, and returns to its last page", async () => {
    const { shownPage } = createUser(application);
    await (await shownPage("Fjordline")).click("a[href='/chats']");
    // The last page must be in the saved state before the quit, or the restart would have nothing
    // to return to.
    await application.waitFor("the last page", async () =>
      (await readState(application)).servers.some(({ lastPath }) => lastPath?.endsWith("/chats")),
    );
    await application.quit();
    // Without the registration of the scheme, for the next test.
    await application.restart({ prepare: [] });
    const workspace = await shownPage("Fjordline");
    await workspace.waitFor(`document.body.innerText.includes("${JONAH.name}")`);
    assert.equal(await workspace.evaluate("location.href"), `https://fjordline.${REGIONAL_AUTHORITY}/chats`);
  });

  await t.test("falls back to the loopback server once it has lost the scheme", async () => {
    // The restart in the subtest before ran without the registration, and this message shows that
    // the application has noticed.
    await application.waitForOutput(/lost its deep-link protocol registration/);
    await application.waitForOutput(/initialization completed/);
    const rootPage = await application.page("index.html");
    // `void` keeps the evaluation from waiting for a sign-in that this test never completes.
    await rootPage.evaluate(`void desktopIpc.invoke("palvix/oauth-auth", "unused", "google")`);
    const url = await browser.nextUrl();
    assert.equal(await isLoopbackListening(url), true);
  });
});
