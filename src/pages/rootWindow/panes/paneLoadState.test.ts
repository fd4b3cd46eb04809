/*
 * Runs lists of view events through `reduceLoadState` and compares what the pane would show, once
 * for an ordinary tab and once for the home tab. `show` condenses the final state into one word,
 * which the table of cases lists as the expected result.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { WorkspaceViewEventName } from "../../../ipc/workspaceViewEvent.shared.ts";
import { HOME_TAB_ID } from "../../../servers/server.shared.ts";
import { INITIAL_LOAD_STATE, reduceLoadState } from "./paneLoadState.ts";

type ViewEvent = readonly [WorkspaceViewEventName, Record<string, unknown>?];

const starts: ViewEvent = ["did-start-navigation", { isMainFrame: true, isSameDocument: false }];
/**
 * Builds a main-frame failure with no retry pending. The `more` fields come last, so a case can
 * override either default.
 */
const fails = (errorCode: number, more = {}): ViewEvent => [
  "did-fail-load",
  { errorCode, isMainFrame: true, loadRecoveryPending: false, ...more },
];
const crashes: ViewEvent = ["render-process-gone", { reason: "repeated-unexpected-destroyed" }];

/**
 * A failure takes precedence over loading. After a crash and a new navigation, the home tab is
 * loading but still yields "crash", whereas an ordinary tab has dropped the failure and yields
 * "loading".
 */
function show(tabId: string, events: readonly ViewEvent[]): string {
  const { failure, isLoading } = events
    .map(([event, data = {}]) => ({ key: "", serverId: "", tabId, event, data }))
    .reduce(reduceLoadState, INITIAL_LOAD_STATE);
  return failure ?? (isLoading ? "loading" : "page");
}

test("reduceLoadState derives the pane's state from its view's events", () => {
  // Each case holds a name, the events, the result in a tab and, only where it differs, the result
  // in the home tab. In "retries exhausted", the pending -3 is ignored and leaves the state
  // loading, and the next event then turns it into "load".
  const cases: [string, ViewEvent[], string, string?][] = [
    ["a load", [starts, ["dom-ready"]], "page"],
    [
      "a same-document navigation",
      [["dom-ready"], ["did-start-navigation", { isSameDocument: true }]],
      "page",
    ],
    ["no such host", [starts, fails(-105, { loadRecoveryPending: true }), ["did-stop-loading"]], "load"],
    ["a subframe failure", [starts, fails(-105, { isMainFrame: false })], "loading"],
    ["a generic failure", [starts, fails(-2)], "load"],
    ["a generic failure with a retry pending", [starts, fails(-2, { loadRecoveryPending: true })], "loading"],
    ["a sleep with a retry pending", [starts, fails(-331, { loadRecoveryPending: true })], "loading"],
    ["an aborted load", [starts, fails(-3)], "page"],
    ["an abort with a retry pending", [starts, fails(-3, { loadRecoveryPending: true })], "loading"],
    [
      "retries exhausted",
      [starts, fails(-3, { loadRecoveryPending: true }), ["load-retry-exhausted"]],
      "load",
    ],
    ["a crash", [starts, ["dom-ready"], crashes], "crash"],
    ["a reload after a crash", [crashes, starts], "loading", "crash"],
    ["a reload that succeeds", [crashes, starts, ["dom-ready"]], "page"],
    ["a failed page that is discarded", [fails(-105), ["discarded"]], "loading"],
  ];
  for (const [name, events, inTab, inHome = inTab] of cases) {
    assert.deepEqual([show("tab", events), show(HOME_TAB_ID, events)], [inTab, inHome], name);
  }
});
