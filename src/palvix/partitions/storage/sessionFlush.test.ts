/*
 * Checks the debounced flush of a session that two tabs share, using a mocked clock and bare event
 * emitters as pages. The rows of the table form one continuous timeline, so each row depends on
 * the timers left by those before it.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { test } from "node:test";
import { session, type WebContents } from "electron";
import { mockClock } from "../../../testing/accounts/testPartitions.ts";
import { installWorkspaceSessionFlush } from "./sessionFlush.ts";

test("flushes 2 seconds after the last navigation of any tab, and at once when a tab closes", async (t) => {
  const advanceTime = mockClock(t);
  const shared = session.fromPartition("tabs");
  const flushes = t.mock.method(shared, "flushStorageData").mock;
  const tabs = [1, 2].map(() => Object.assign(new EventEmitter(), { session: shared }));
  for (const tab of tabs) installWorkspaceSessionFlush(tab as unknown as WebContents);

  // The load in row two moves the flush from 2000 to 3999 ms, and the fragment change in row three
  // does not move it again. The closing tab flushes at once and cancels the timer set for `/b`, so
  // the count stays at 3.
  for (const [tab, event, path, waitMs, expected] of [
    [0, "did-navigate", "/a", 1999, 0],
    [1, "did-finish-load", "", 1999, 0],
    [0, "did-navigate-in-page", "/a#fragment", 1, 1],
    [0, "did-navigate-in-page", "/a#other", 5000, 1],
    [0, "did-navigate-in-page", "/a?query", 2000, 2],
    [0, "did-navigate", "/b", 0, 2],
    [1, "destroyed", "", 0, 3],
    [0, "did-navigate-in-page", "/b", 5000, 3],
  ] as const) {
    tabs[tab]!.emit(event, {}, `https://a.example${path}`);
    await advanceTime(waitMs);
    assert.equal(flushes.callCount(), expected, `${event} ${path}`);
  }
});
