/*
 * Checks that each press of a back or forward button moves the active page by exactly one step.
 * Presses arrive as the window's 'app-command', as a message from the page, or as both, and the
 * fake history records the resulting steps.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { BrowserWindow } from "electron";
import { installMainRuntime } from "../../platform/mainRuntime.ts";
import { TestPage } from "../../testing/testPages.ts";
import { followHistoryCommands } from "./historyCommands.ts";

test("one press of a mouse button goes one page, whether Electron, the page or both report it", async (t) => {
  // Only `Date` is faked. `setImmediate` stays real, because the loop below waits with it.
  t.mock.timers.enable({ apis: ["Date"], now: 1_000_000 });
  const channels = new EventEmitter();
  installMainRuntime({ channels, listPages: () => [] } as never);
  const window = new EventEmitter();
  followHistoryCommands(window as unknown as BrowserWindow);
  const steps: string[] = [];
  const navigationHistory = {
    canGoBack: () => true,
    canGoForward: () => true,
    goBack: () => steps.push("back"),
    goForward: () => steps.push("forward"),
  };
  const page = Object.assign(new TestPage(t).show(), { navigationHistory });
  const hidden = Object.assign(new TestPage(t, "hidden"), { navigationHistory });
  const report = (direction: string, sender = page) =>
    channels.emit("workspace-view/history-button", { sender, senderFrame: sender.mainFrame }, direction);

  for (const [press, expected] of [
    [() => window.emit("app-command", {}, "browser-backward"), ["back"]],
    [() => report("forward"), ["forward"]],
    [() => [window.emit("app-command", {}, "browser-forward"), report("forward")], ["forward"]],
    [() => window.emit("app-command", {}, "media-play-pause"), []],
    [() => report("back", hidden), []],
  ] as const) {
    press();
    // The step happens after an awaited confirmation, so a few turns must pass first.
    for (let turn = 0; turn < 5; turn += 1) await nextTurn();
    assert.deepEqual(steps.splice(0), expected);
    // Moves past the repeat window, or the first case's command would swallow the second case's
    // report.
    t.mock.timers.tick(1000);
  }
});
