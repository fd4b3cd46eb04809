/*
 * Seeds three workspaces of which only one has an account with a complete session, and checks
 * which are refused.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { JONAH, MARA, NOOR } from "../../../service/users.ts";
import { PAGE, service, startWithAccounts } from "../../testing/accounts/testAccounts.ts";

test("workspaces of accounts without a valid session fail, and the others are seeded", async (t) => {
  const accounts = await Promise.all([MARA, JONAH].map(({ userHash }) => service.signIn(userHash)));
  const zorbel = await startWithAccounts(t, accounts);
  // Access tokens are not saved, so only Mara has one after this.
  await zorbel.resolveAuthSession(PAGE, { userHash: MARA.userHash });
  const workspaces = [MARA, JONAH, NOOR].map(({ userHash }) => ({
    partition: `persist:${userHash}`,
    workspaceChatUrl: "https://larkspur.palvix.test/",
    subdomain: "larkspur",
    userHash,
  }));
  const { success, failures } = await zorbel.seedRequestedWorkspaces({ workspaces });
  assert.equal(success, false);
  // Jonah has a refresh token but no access token, and Noor has no account here at all. Mara's
  // absence from the failures shows that refused workspaces do not hold back the rest.
  assert.deepEqual(
    failures.map(({ partition, cookieName }) => [partition, cookieName]),
    [JONAH, NOOR].map(({ userHash }) => [`persist:${userHash}`, "<main-auth>"]),
  );
});
