/*
 * Exercises `WorkspaceSetup` with a fake main process and a mocked sync. The tests cover refused
 * starts, the time limit on progress reports, answers that come too late, the browser fallback and
 * the periodic check, mostly by comparing the hosted status with the number of requests and syncs.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { PALVIX_WORKSPACE_ONBOARDING_STATE } from "../../../store/actions.shared.ts";
import { apiFailure, apiSuccess } from "../../../testing/accounts/accountListFixtures.ts";
import { fakeMainProcess } from "../../../testing/fakeMainProcess.ts";
import { WorkspaceSetup } from "./workspaceSetup.ts";

const START = "palvix/start-workspace-onboarding";
const STOP = "palvix/stop-workspace-onboarding";
const NOT_READY = "SESSION_NOT_READY";

function setUp(t: TestContext) {
  const main = fakeMainProcess(t, { [START]: () => ({ ok: true }) });
  const syncWorkspaces = t.mock.fn(async () => true);
  const setup = new WorkspaceSetup("noor", syncWorkspaces);
  // `show` runs right here, so reports are received from the start. Only the undo it returns waits
  // for the end of the test.
  t.after(setup.show());
  return {
    main,
    setup,
    countSyncs: () => syncWorkspaces.mock.callCount(),
    readStatus: () => setup.state.get().hostedStatus,
    report: (status: string) => main.send(PALVIX_WORKSPACE_ONBOARDING_STATE, { status }),
  };
}

// `codes` lists the refusal for each start in turn, and undefined means that the start is
// accepted. Its length is therefore also the expected number of starts.
for (const [title, codes, session, status, syncs] of [
  ["is repeated after the session is refreshed", [NOT_READY, undefined], apiSuccess({}), "starting", 0],
  ["is repeated only once", [NOT_READY, NOT_READY], apiSuccess({}), "failed", 0],
  ["fails if the session cannot be checked", [NOT_READY], apiFailure(503), "failed", 0],
  ["syncs an ended session away", [NOT_READY], apiFailure(401, "REFRESH_TOKEN_REVOKED"), "idle", 1],
  ["is no error if a workspace exists", ["WORKSPACE_AVAILABLE"], undefined, "idle", 0],
  ["fails for any other reason", ["HANDOFF_FAILED"], undefined, "failed", 0],
] as const) {
  test(`a refused start ${title}`, async (t) => {
    const { main, setup, readStatus, countSyncs } = setUp(t);
    const countStarts = () => main.listRequests(START).length;
    main.handlers[START] = () => ({ ok: !codes[countStarts() - 1], code: codes[countStarts() - 1] });
    main.handlers["palvix/api-resolve-auth-session"] = () => session;
    await setup.openHostedPage("create-workspace");
    assert.deepEqual([readStatus(), countStarts(), countSyncs()], [status, codes.length, syncs]);
  });
}

// The two waits add up to 39,998 ms without a failure, which shows that the limit restarts with
// each step. Once the page is ready, no limit applies.
test("each step of the hosted page has 20 s, and a report after the time-out is ignored", async (t) => {
  const { main, setup, readStatus, report } = setUp(t);
  await setup.openHostedPage("create-workspace");
  for (const status of ["loading", "ready"]) {
    await main.wait(19_999);
    report(status);
  }
  await main.wait(60_000);
  assert.deepEqual([readStatus(), main.listRequests(STOP).length], ["ready", 0]);

  await setup.openHostedPage("account-settings");
  await main.wait(20_000);
  // The time-out has already dropped the request, so this report finds none to belong to.
  report("ready");
  assert.deepEqual([readStatus(), main.listRequests(STOP).length], ["failed", 1]);
});

test("a late refusal of a request that was dropped changes nothing", async (t) => {
  const { main, setup, readStatus } = setUp(t);
  main.handlers[START] = () => ({ ok: false, code: "NO_VIEW" });
  // Not awaited, so that the page is closed while the start is still unanswered.
  const opening = setup.openHostedPage("create-workspace");
  setup.closeHostedPage();
  await opening;
  assert.equal(readStatus(), "idle");
});

test("a browser that does not open is not reported as opened", async (t) => {
  const { main, setup } = setUp(t);
  main.handlers["palvix/open-workspace-onboarding"] = () => ({ success: false });
  await setup.continueInBrowser();
  assert.equal(setup.state.get().didFallBackToBrowser, false);
});

// The first check and the first interval make two syncs, and reconnecting makes the third. The
// ticks while offline and hidden add none, nor does the time after `stop`.
test("checks at once, every 30 s and on reconnecting, but not while offline or hidden", async (t) => {
  const { main, setup, countSyncs } = setUp(t);
  const stop = setup.checkPeriodically();
  await main.wait(30_000);
  main.setOnline(false);
  await main.wait(30_000);
  assert.equal(countSyncs(), 2);
  main.setOnline(true);
  document.visibilityState = "hidden";
  await main.wait(30_000);
  document.visibilityState = "visible";
  stop();
  await main.wait(30_000);
  assert.equal(countSyncs(), 3);
});
