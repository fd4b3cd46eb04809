/*
 * Follows a revoked session in both directions: the service revokes an account and the application
 * has to drop it, or the application signs out offline and has to tell the service later. Changes
 * that the next start must discover are made while the application is not running. The offline
 * sign-out is kept as a saved job, which the last test edits between two runs. In both directions
 * the other account must stay signed in.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { JONAH, MARA } from "../service/users.ts";
import { MS_PER_MINUTE } from "../src/lang/time.shared.ts";
import {
  openSavedAccounts,
  pickFromTopBarMenu,
  readState,
  waitForAccounts,
} from "./support/accounts/accounts.ts";
import { SERVERS_OF_BOTH, waitForSyncOfBoth } from "./support/accounts/twoAccounts.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

for (const isLinked of [false, true]) {
  test(`a ${isLinked ? "linked" : "separate"} account that was revoked elsewhere goes, and the other stays`, async () => {
    const application = await startSignedIn({ isLinked }, SERVERS_OF_BOTH);
    await application.quit();
    // Revoked while the application is closed, so it gets to know this at its next start and not
    // through a live connection.
    application.service.authority.revoke(MARA.userHash);
    await application.restart();
    await application.waitForOutput(/initialization completed/);
    await waitForAccounts(application, JONAH);
    const user = createUser(application);
    await (await user.rootPage()).click(`[aria-label*="Tidewater"]`);
    await user.shownPage("Inbox | Tidewater");
    // Mara's workspace must also be gone from the stored state, not just from the side bar.
    // Tidewater is the one server left.
    assert.deepEqual(
      (await readState(application)).servers.map(({ subdomain }) => subdomain),
      ["tidewater"],
    );
  });
}

test("a sign-out made offline is revoked by the first retry after the pause", async () => {
  const application = await startSignedIn({}, SERVERS_OF_BOTH);
  const { service } = application;
  const user = createUser(application);
  // Both accounts finish syncing first, so that going offline interrupts the sign-out and not an
  // earlier sync.
  await waitForSyncOfBoth(application);
  const goOnline = await service.goOffline();
  await pickFromTopBarMenu(application, `Disconnect ${JONAH.email}`);
  await user.answer("Disconnect");
  await application.waitFor("the notice", async () =>
    /keep trying/.test((await user.waitForMessageBox()).message),
  );
  await user.answer("OK");
  await goOnline();
  // Asks for a retry as soon as the service is back. The pause since the last attempt is not over,
  // so the job must stay pending, and the service must have seen no revocation by the time of the
  // quit.
  const early = await (await user.rootPage()).evaluate(
    `desktopIpc.invoke("palvix/retry-session-revocations")`,
  );
  assert.deepEqual(early, { state: "pending", pendingCount: 1 });
  await application.quit();
  assert.deepEqual(service.authority.revocations, []);

  {
    using saved = await openSavedAccounts(application);
    // Moves the last attempt one minute into the past, from 10:05 to 10:04 for instance, so the
    // pause is over without the test waiting for it. This needs the application to be closed, and
    // the block releases the file before the restart.
    saved.saveJobs(saved.jobs.map((job) => ({ ...job, lastAttemptAt: Date.now() - MS_PER_MINUTE })));
  }
  await application.restart();
  await application.waitFor(
    "the revocation",
    () => service.authority.listLiveSessions(JONAH.userHash).length === 0,
  );
  await waitForAccounts(application, MARA);
  // Guards against revoking too much: the session of the account that stayed must still be live on
  // the server.
  assert.equal(service.authority.listLiveSessions(MARA.userHash).length, 1);
});
