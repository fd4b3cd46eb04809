/*
 * Checks when tab requests are passed on or held back, using event emitters in place of the root
 * window and its web contents. One sequence runs through the unwatched, waiting, ready and
 * reloading states, so each step depends on the ones before it.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import type { BrowserWindow } from "electron";
import { registerRootWindow } from "../../rootWindow/rootWindow.ts";
import { createTabNavigation } from "./tabNavigation.ts";

test("requests wait until the root page has reloaded, but at most 20 s", async (t) => {
  // Only setTimeout is mocked; the setImmediate used for settling stays real and lets the pending
  // promises finish.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const sent: unknown[] = [];
  const ipc = new EventEmitter();
  const webContents = Object.assign(new EventEmitter(), {
    ipc,
    isDestroyed: () => false,
    send: (_channel: string, _reference: string, tabUrl: string) => sent.push(tabUrl),
  });
  const window = Object.assign(new EventEmitter(), { webContents, isDestroyed: () => false });
  registerRootWindow(window as unknown as BrowserWindow, { isTransparent: false });

  const { navigateTab, watchRootRendererReadiness } = createTabNavigation();
  const navigate = async (...urls: string[]) => {
    for (const tabUrl of urls) navigateTab({ serverReference: "here", tabUrl, options: {} });
    await settle();
    // Empties the list, so each assertion sees only what was sent since the last one.
    return sent.splice(0);
  };
  assert.deepEqual(await navigate("unwatched"), ["unwatched"]);
  watchRootRendererReadiness();
  assert.deepEqual(await navigate("1", "2"), []);
  ipc.emit("root-window/renderer-ready", {});
  assert.deepEqual(await navigate("3"), ["1", "2", "3"]);
  webContents.emit("did-navigate");
  assert.deepEqual(await navigate("4"), []);
  t.mock.timers.tick(20_000);
  await settle();
  assert.deepEqual(sent, ["4"]);
});
