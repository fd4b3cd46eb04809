import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { mock, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { app, type BrowserWindow, shell } from "electron";
import { applicationControls as system } from "../../../runtime/shell/applicationControls.ts";
import { emitVetoable } from "../../../runtime/shell/shellEvents.ts";
import {
  clearPendingLaunchIntent,
  consumePendingUpdateLaunchIntent,
} from "../../lifecycle/pendingLaunchIntent.ts";
import { cancelPendingRelaunchForSystemShutdown } from "../../lifecycle/relaunch.ts";
import { claimTerminalAction, releaseTerminalAction } from "../../lifecycle/terminalAction.ts";
import { registerRootWindow } from "../../rootWindow/rootWindow.ts";
import { markDeepLinkRoutingReady, setupDeepLinks } from "./deepLinks.ts";

const CALLBACK = `ai.palvix.desktop://auth-callback#error=access_denied&state=${"s".repeat(32)}`;

/** No workspace has these pages of the service, so each ends in the browser, where it is easily seen. */
const pages = (count: number) =>
  Array.from({ length: count }, (_, number) => `https://palvix.test/${number}`);
const opened: string[] = [];
mock.method(shell, "openExternal", async (url: string) => opened.push(url));

async function takeOpened(): Promise<string[]> {
  await settle();
  return opened.splice(0);
}

const launchAgain = (...links: string[]) =>
  emitVetoable(app, "second-instance", ["electron", "dist", ...links]);

mock.timers.enable({ apis: ["Date"], now: Date.now() });
await app.whenReady();
const window = { isDestroyed: () => false, once() {} } as unknown as BrowserWindow;
registerRootWindow(window, { isTransparent: false });

// One process: each test goes on where the one before it ended.

test("until the shell is there, the latest 32 links wait, each once", async () => {
  launchAgain(...pages(20));
  setupDeepLinks();
  launchAgain(...pages(33));
  assert.deepEqual(await takeOpened(), []);
  await markDeepLinkRoutingReady();
  assert.deepEqual(await takeOpened(), pages(33).slice(1));
});

test("afterwards, the first 32 of a flood are followed, each once", async () => {
  launchAgain(...pages(2), ...pages(33));
  assert.deepEqual(await takeOpened(), pages(32));
});

test("a universal link is an echo for 15 seconds after it went to the browser", async () => {
  const [link] = pages(1);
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

test("a link that an update's installation overtakes is saved, unlike an integration's secrets", async () => {
  const [overtaken, later] = pages(2) as [string, string];
  launchAgain(overtaken);
  claimTerminalAction("update-install");
  await settle();
  launchAgain(later, "ai.palvix.desktop://integration-bootstrap#code=secret", CALLBACK);
  assert.deepEqual(await takeOpened(), []);
  assert.deepEqual(consumePendingUpdateLaunchIntent().args, [overtaken, later, CALLBACK]);
  clearPendingLaunchIntent();
});

test("a link that cannot be saved is not followed either", async (context) => {
  context.mock.method(app, "getPath", () => "/dev/null/profile");
  launchAgain(...pages(1));
  releaseTerminalAction("update-install");
  assert.deepEqual(await takeOpened(), []);
});

test("when the session ends, no link keeps the process or is kept, only the loss of a sign-in", async () => {
  const relaunch = mock.method(app, "relaunch", () => {});
  cancelPendingRelaunchForSystemShutdown();
  claimTerminalAction("quit");
  launchAgain(...pages(1));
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
