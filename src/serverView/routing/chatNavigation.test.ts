/*
 * Simulates a page arriving at a chat URL and checks what becomes of the tab. Each case compares
 * the requests to open another tab, the URL left in the entry, the number of store actions and the
 * script run in the page.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { listen } from "../../store/store.shared.ts";
import { HERE, loadTabs } from "../../testing/testPages.ts";
import type { WorkspaceViewEntry } from "../views/registry.ts";
import { handleChatUrlNavigation, setChatUrlNavigationHandler } from "./chatNavigation.ts";

const ROOM = `${HERE}chats/7`;
const MARKED = `${ROOM}?zorbel_sw_nav=1`;

test("keeps a tab that showed something else, and opens the service worker's chat in another", () => {
  loadTabs("notes*");
  type Case = [name: string, from: string, to: string, script: RegExp | undefined, opened?: string];
  // Only the first two rows count as a service worker's move to a room. The first came from a
  // document, so the page goes back and the room opens elsewhere, with the marker removed and
  // `reply=3` kept. The second was already in a chat and stays in place.
  const cases: Case[] = [
    ["from a document", `${HERE}notes`, `${MARKED}&reply=3`, /history\.back/, `${ROOM}?reply=3`],
    ["from another room", `${HERE}chats/8`, MARKED, /replaceState/],
    ["the same URL again", MARKED, MARKED, undefined],
    ["a thread", `${HERE}notes`, `${ROOM}/9?zorbel_sw_nav=1`, undefined],
    ["another value", `${HERE}notes`, `${ROOM}?zorbel_sw_nav=0`, undefined],
    ["no marker", `${HERE}notes`, ROOM, undefined],
  ];
  for (const [name, from, to, script, opened] of cases) {
    const scripts: string[] = [];
    // Serves both the page and its main frame, so either way of running a script is recorded.
    const executeJavaScript = async (code: string) => void scripts.push(code);
    const webContents = { executeJavaScript, mainFrame: { executeJavaScript } };
    const entry = { serverId: HERE, serverUrl: HERE, tabId: "notes", lastSeenUrl: from, webContents };
    const requests: unknown[] = [];
    setChatUrlNavigationHandler((...request) => requests.push(request));
    const actions: string[] = [];
    const stop = listen(
      () => true,
      ({ type }) => actions.push(type),
    );
    handleChatUrlNavigation(entry as unknown as WorkspaceViewEntry, to);
    stop();
    assert.deepEqual(
      [requests, entry.lastSeenUrl, actions.length],
      [
        opened ? [[HERE, { targetUrl: opened, excludeTabId: "notes" }]] : [],
        opened ? from : to,
        script && !opened ? 3 : 0,
      ],
      name,
    );
    assert.equal(scripts.length, script ? 1 : 0, name);
    if (script) assert.match(scripts[0]!, script);
  }
  // The handler is held by the module and would otherwise outlive this test.
  setChatUrlNavigationHandler(undefined);
});
