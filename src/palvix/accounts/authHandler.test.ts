/*
 * Checks what the auth handler does when a window gains focus: it resumes a stored sign-in and
 * retries queued revocations. Both tests run the real handler against a test service and emit the
 * focus event on the app themselves.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { app, ipcMain } from "electron";
import { MARA } from "../../../service/users.ts";
import { MS_PER_HOUR, MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { DESKTOP_APP_AUTH_HANDLER } from "../../palvixProtocol/appLinks.shared.ts";
import { DEVELOPMENT_ROOT } from "../../palvixProtocol/serviceHostNames.shared.ts";
import { getZorbelAuthRootDomainForProductRoot } from "../../servers/serviceHosts.shared.ts";
import { PAGE, service, startWithAccounts } from "../../testing/accounts/testAccounts.ts";

type Zorbel = Awaited<ReturnType<typeof startWithAccounts>>;

async function startHandler(t: TestContext, { load }: Zorbel): Promise<void> {
  const runtime = await load<typeof import("../../platform/mainRuntime.ts")>("../platform/mainRuntime.ts");
  runtime.installMainRuntime({ channels: ipcMain, listPages: () => [] });
  const handler = await load<typeof import("./authHandler.ts")>("../palvix/accounts/authHandler.ts");
  // The handler starts at once, and the function it returns stops it after the test.
  t.after(handler.startPalvixAuthHandler());
}

test("focusing a window resumes a sign-in whose code could not be exchanged before", async (t) => {
  const zorbel = await startWithAccounts(t, []);
  await startHandler(t, zorbel);
  // Stored after the handler has started, so it is the focus event that has to pick it up. It
  // already holds the callback code, which leaves only the exchange.
  zorbel.persistPalvixOAuthRequest({
    version: 2,
    provider: "google",
    appHandler: DESKTOP_APP_AUTH_HANDLER,
    state: "attempt",
    rootDomain: getZorbelAuthRootDomainForProductRoot(DEVELOPMENT_ROOT),
    codeVerifier: "verifier",
    exchangeNonce: "nonce",
    refreshDeliveryVerifier: "delivery",
    callbackCode: "code",
    createdAt: Date.now(),
    expiresAt: Date.now() + MS_PER_MINUTE,
  });
  const exchange = Promise.withResolvers<void>();
  // Reaching the network is the proof. Without a request the promise would stay pending and the
  // test could not pass.
  zorbel.network.beforeAnswer = exchange.resolve;
  app.emit("browser-window-focus");
  await exchange.promise;
});

test("focusing a window retries the queued revocations at most once a minute", async (t) => {
  const zorbel = await startWithAccounts(t, [await service.signIn(MARA.userHash)]);
  zorbel.network.isOffline = true;
  await zorbel.logoutAllAccounts(PAGE);
  await startHandler(t, zorbel);
  // Two separate clocks: ticking the date by an hour does not move this one, which the loop sets
  // by hand.
  const clock = t.mock.method(performance, "now").mock;
  t.mock.timers.enable({ apis: ["Date"], now: Date.now() });

  const attemptCounts = [];
  for (const elapsedMs of [0, MS_PER_MINUTE - 1, MS_PER_MINUTE, MS_PER_MINUTE + 1]) {
    // Ends the job's own backoff, which follows the wall clock.
    t.mock.timers.tick(MS_PER_HOUR);
    clock.mockImplementation(() => elapsedMs);
    app.emit("browser-window-focus");
    // Only the date is mocked, so this real turn of the event loop lets the attempt finish.
    await new Promise(setImmediate);
    attemptCounts.push(zorbel.readPersistedPalvixRevocationJobs()[0]?.attemptCount);
  }
  // The focus at 0 retries, and 59,999 ms is too early. 60,000 ms retries again, and the last
  // focus comes just 1 ms after that.
  assert.deepEqual(attemptCounts, [2, 2, 3, 3]);
});
