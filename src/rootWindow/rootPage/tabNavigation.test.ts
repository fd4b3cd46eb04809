/*
 * Feeds page events to the tab navigation through a fake window built from event emitters, and
 * records the tab URLs that are sent. The steps run in order on one instance, so each starts from
 * the mounted and hung state that the earlier ones left. The last part checks the limit on waiting
 * requests.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { test } from "node:test";
import type { BrowserWindow } from "electron";
import { createTabNavigation } from "./tabNavigation.ts";

test("requests wait while the root page is loading, hung or crashed, and reach it once", () => {
  const sent: unknown[] = [];
  const ipc = new EventEmitter();
  const webContents = Object.assign(new EventEmitter(), {
    ipc,
    isDestroyed: () => false,
    send: (_channel: string, _reference: string, tabUrl: string) => sent.push(tabUrl),
  });
  const window = { webContents, isDestroyed: () => false } as unknown as BrowserWindow;
  const { watchRootPage, navigateTab, getWaitingUrls } = createTabNavigation();
  watchRootPage(window);

  const mount = () => ipc.emit("root-window/renderer-ready", {});
  const emit = (event: string) => () => webContents.emit(event);
  // Each step raises its event and then requests a tab named after the step. The third item lists
  // what the page receives from both, including requests held back by earlier steps.
  const steps: [name: string, run: () => void, received: string[]][] = [
    ["first load", emit("did-navigate"), []],
    ["mounted", mount, ["first load", "mounted"]],
    ["reload", emit("did-navigate"), []],
    ["second load", emit("did-navigate"), []],
    ["mounted again", mount, ["reload", "second load", "mounted again"]],
    ["hang", emit("unresponsive"), []],
    ["recovery", emit("responsive"), ["hang", "recovery"]],
    ["second hang", emit("unresponsive"), []],
    ["crash", emit("render-process-gone"), []],
    ["load after the crash", emit("did-navigate"), []],
    ["hang while loading", emit("unresponsive"), []],
    ["recovery while loading", emit("responsive"), []],
  ];
  for (const [tabUrl, run, received] of steps) {
    run();
    navigateTab({ serverReference: "here", tabUrl });
    // Emptying the record at each step means that a request sent twice would show up as an extra
    // entry in a later step.
    assert.deepEqual(sent.splice(0), received, tabUrl);
  }
  // The five steps from "second hang" on deliver nothing. The final "responsive" does not release
  // them, because the page has not mounted since the crash.
  const waiting = steps.slice(-5).map(([tabUrl]) => tabUrl);
  assert.deepEqual(getWaitingUrls(), waiting);
  mount();
  assert.deepEqual(sent.splice(0), waiting);

  webContents.emit("did-navigate");
  // Makes 33 requests, "0" to "32", which is one more than can wait. The oldest is dropped, so 32
  // arrive, starting with "1".
  for (let count = 0; count <= 32; count += 1) navigateTab({ serverReference: "here", tabUrl: `${count}` });
  mount();
  assert.deepEqual([sent.length, sent[0]], [32, "1"]);
});
