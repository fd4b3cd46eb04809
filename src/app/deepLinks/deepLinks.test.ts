/*
 * Runs deep link intake end to end, from simulated launches and macOS activities to the browser
 * call or the saved launch intent. Web links that belong to no workspace serve as probes, because
 * opening one ends in a stubbed shell call that records the URL. The tests must run in order: the
 * first makes the shell ready, and the later ones move on to an update install and then to an OS
 * shutdown.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { mock, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { app, type BrowserWindow, shell } from "electron";
import { applicationControls as system } from "../../../runtime/shell/application/applicationControls.ts";
import { emitVetoable } from "../../../runtime/shell/shellEvents.ts";
import {
  clearPendingLaunchIntent,
  consumePendingUpdateLaunchIntent,
  repersistUnroutedPendingLaunchIntent,
} from "../../lifecycle/pendingLaunchIntent.ts";
import { cancelPendingRelaunchForSystemShutdown } from "../../lifecycle/relaunch.ts";
import { claimTerminalAction, releaseTerminalAction } from "../../lifecycle/terminalAction.ts";
import { PRODUCTION_ROOT } from "../../palvixProtocol/serviceHostNames.shared.ts";
import { registerRootWindow } from "../../rootWindow/rootWindow.ts";
import { desktopStore, getState, rootStateAtom } from "../../store/store.shared.ts";
import { markDeepLinkRoutingReady, setupDeepLinks } from "./deepLinks.ts";

const CALLBACK = `ai.palvix.desktop://auth-callback#error=access_denied&state=${"s".repeat(32)}`;

/** Service URLs that belong to no workspace. They open in the browser, which is easy to observe. */
const pages = (count: number) =>
  Array.from({ length: count }, (_, number) => `https://palvix.test/${number}`);
const opened: string[] = [];
mock.method(shell, "openExternal", async (url: string) => opened.push(url));

/**
 * Waits one event-loop turn so that queued promise work can finish, then empties the list so each
 * assertion sees only new links.
 */
async function takeOpened(): Promise<string[]> {
  await settle();
  return opened.splice(0);
}

const launchAgain = (...links: string[]) =>
  emitVetoable(app, "second-instance", ["electron", "dist", ...links]);

// Only the date is mocked, so the real setImmediate still works. It starts at the present because
// a clock near 0 would make the "never opened" time of 0 look recent.
mock.timers.enable({ apis: ["Date"], now: Date.now() });
await app.whenReady();
const window = { isDestroyed: () => false, once() {} } as unknown as BrowserWindow;
registerRootWindow(window);

// These tests share module state: each continues from where the previous one ended.

test("holds the latest 32 distinct links until the shell is ready", async () => {
  // Sent before setup, so these links must be captured early and replayed. Pages 0 to 19 then keep
  // their places when they come again, 20 to 31 fill the list to 32, and page 32 pushes out page
  // 0.
  launchAgain(...pages(20));
  setupDeepLinks();
  launchAgain(...pages(33));
  assert.deepEqual(await takeOpened(), []);
  await markDeepLinkRoutingReady();
  assert.deepEqual(await takeOpened(), pages(33).slice(1));
});

test("once the shell is ready, opens the first 32 distinct links of a burst", async () => {
  // The repeated pages 0 and 1 are skipped, pages 2 to 31 fill the 32 places, and page 32 is
  // refused.
  launchAgain(...pages(2), ...pages(33));
  assert.deepEqual(await takeOpened(), pages(32));
});

test("ignores a universal link for 15 s after opening it in the browser", async () => {
  const [link] = pages(1);
  // Each elapsed time adds to the previous ones. At 14,999 ms the link is ignored without renewing
  // its recorded time, so 1 ms later, at 15,000, it opens again.
  for (const [elapsed, expected] of [
    [0, [link]],
    [14_999, []],
    [1, [link]],
  ] as const) {
    mock.timers.tick(elapsed);
    system.continueActivity("NSUserActivityTypeBrowsingWeb", {}, link);
    assert.deepEqual(await takeOpened(), expected);
  }
});

test("opens an emailed sign-up link in the browser, also if an administrator has added its workspace", async () => {
  const url = `https://larkspur.${PRODUCTION_ROOT}/`;
  const state = getState();
  for (const [servers, page] of [
    [[], "confirm?token=new"],
    [[{ url, title: "Larkspur" }], "set-password"],
  ] as const) {
    desktopStore.set(rootStateAtom, { ...state, servers });
    system.continueActivity("NSUserActivityTypeBrowsingWeb", {}, url + page);
    assert.deepEqual(await takeOpened(), [url + page]);
  }
  // Removes the workspace again, because the next test needs its link to be parked as unknown.
  desktopStore.set(rootStateAtom, state);
});

test("keeps a link that waits for its workspace across a relaunch", async () => {
  const link = `https://larkspur.${PRODUCTION_ROOT}/notes`;
  launchAgain(link);
  await settle();
  repersistUnroutedPendingLaunchIntent();
  assert.deepEqual(consumePendingUpdateLaunchIntent().args, [link]);
  clearPendingLaunchIntent();
});

test("saves links for the next start during an update install, except integration links", async () => {
  const [queued, later] = pages(2) as [string, string];
  launchAgain(queued);
  // Claimed before the queued link's promise step runs, so that link is saved when its turn comes.
  // The links sent after the settle are saved on arrival instead.
  claimTerminalAction("update-install");
  await settle();
  launchAgain(later, "ai.palvix.desktop://integration-bootstrap#code=secret", CALLBACK);
  assert.deepEqual(await takeOpened(), []);
  assert.deepEqual(consumePendingUpdateLaunchIntent().args, [queued, later, CALLBACK]);
  clearPendingLaunchIntent();
});

test("does not open a link during shutdown even if saving it fails", async (context) => {
  // Nothing can be created below /dev/null, so saving the link fails.
  context.mock.method(app, "getPath", () => "/dev/null/profile");
  launchAgain(...pages(1));
  // Released before queued work could run, so a link wrongly queued after the failed save would
  // open and fail the test.
  releaseTerminalAction("update-install");
  assert.deepEqual(await takeOpened(), []);
});

test("on OS shutdown, neither relaunches nor saves links, but records an interrupted sign-in", async () => {
  const relaunch = mock.method(app, "relaunch", () => {});
  cancelPendingRelaunchForSystemShutdown();
  claimTerminalAction("quit");
  launchAgain(...pages(1));
  // Checked before the callback is sent, since an interrupted sign-in does leave a record.
  assert.equal(existsSync(join(app.getPath("userData"), "pending-update-launch-intents.json")), false);
  launchAgain(CALLBACK);
  assert.deepEqual(await takeOpened(), []);
  assert.deepEqual(consumePendingUpdateLaunchIntent(), {
    args: [],
    authenticationInterrupted: true,
    reopen: true,
  });
  assert.equal(relaunch.mock.callCount(), 0);
});
