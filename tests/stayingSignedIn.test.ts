/*
 * Checks that saved accounts survive restarts without a refresh token being spent twice. Each test
 * signs in, quits, disturbs the service by taking it offline or holding back an answer, and
 * restarts. The service's own record of rotations is then compared with what the application did
 * or saved, after a quit, so that nothing changes during the comparison.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { API_PATHS } from "../service/sites.ts";
import { JONAH, MARA } from "../service/users.ts";
import { openSavedAccounts, readState, waitForAccounts } from "./support/accounts/accounts.ts";
import { SERVERS_OF_BOTH, waitForSyncOfBoth } from "./support/accounts/twoAccounts.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

for (const isLinked of [false, true]) {
  test(`${isLinked ? "linked" : "separate"} accounts outlast a restart with one rotation each, also offline`, async () => {
    const application = await startSignedIn({ isLinked }, SERVERS_OF_BOTH);
    const { service } = application;
    await waitForSyncOfBoth(application);
    await application.quit();

    const goOnline = await service.goOffline();
    await application.restart();
    await application.waitForOutput(/Failed to refresh an account/);
    await application.waitForOutput(/initialization completed/);
    await waitForAccounts(application, MARA, JONAH);
    assert.equal((await readState(application)).servers.length, 2);
    await application.quit();
    await goOnline();

    // Taken while the application is stopped. With 2 rotations so far and 4 at the end, slice(2)
    // leaves the two of the last start.
    const [rotations, requests] = [service.authority.rotations.length, service.requests.length];
    await application.restart();
    await createUser(application).shownPage("Larkspur");
    await waitForSyncOfBoth(application, requests);
    await waitForAccounts(application, MARA, JONAH);
    assert.match(application.output, /Workspace sessions are usable/);
    // No address was opened, so nobody was sent to a browser to sign in again.
    assert.deepEqual(await application.automation.systemShell.readOpenedUrls(), []);
    await application.quit();
    const rotated = service.authority.rotations.slice(rotations).map(({ userHash }) => userHash);
    // One entry per user: a second rotation of either account would lengthen the list. Sorting
    // makes the order of the rotations irrelevant.
    assert.deepEqual(rotated.toSorted(), [JONAH.userHash, MARA.userHash]);
    assert.deepEqual([service.authority.listReplays(), service.authority.refusals], [[], []]);
  });
}

test("a quit waits for the answer to a rotation, so that the spent token is never replayed", async () => {
  const application = await startSignedIn({ users: [MARA] });
  const { authority, injectFault } = application.service;
  await application.quit();
  const rotations = authority.rotations.length;
  // The service rotates the token but withholds the answer, so the application still holds the
  // spent one.
  const answer = injectFault({ path: API_PATHS.refresh }, { kind: "stall", afterActing: true });
  await application.restart({
    environment: { ZORBEL_DEV_USER_DATA: join(application.appData, "profile"), ZORBEL_DEBUG_MAIN: "1" },
  });
  await application.waitForOutput(/initialization completed/);
  await application.waitFor("the rotation", () => authority.rotations.length > rotations);
  // Not awaited until the answer is released, because the quit is expected to wait for it.
  const quit = application.quit();
  await application.waitForOutput(/"workspace-media admission close" took/);
  answer();
  await quit;
  using saved = await openSavedAccounts(application);
  assert.equal(saved.accounts[0]?.refreshToken, authority.sessions[0]?.refreshTokens.at(-1));
});
