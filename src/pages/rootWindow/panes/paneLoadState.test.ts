import assert from "node:assert/strict";
import { test } from "node:test";
import type { WorkspaceViewEventName } from "../../../ipc/workspaceViewEvent.shared.ts";
import { HOME_TAB_ID } from "../../../servers/server.shared.ts";
import { INITIAL_LOAD_STATE, reduceLoadState } from "./paneLoadState.ts";

type Happening = readonly [WorkspaceViewEventName, Record<string, unknown>?];

const starts: Happening = ["did-start-navigation", { isMainFrame: true, isSameDocument: false }];
const fails = (errorCode: number, more = {}): Happening => [
  "did-fail-load",
  { errorCode, isMainFrame: true, loadRecoveryPending: false, ...more },
];
const crashes: Happening = ["render-process-gone", { reason: "repeated-unexpected-destroyed" }];

function show(tabId: string, happenings: readonly Happening[]): string {
  const { failure, isLoading } = happenings
    .map(([event, data = {}]) => ({ key: "", serverId: "", tabId, event, data }))
    .reduce(reduceLoadState, INITIAL_LOAD_STATE);
  return failure ?? (isLoading ? "loading" : "page");
}

test("a pane shows what its view's events add up to", () => {
  const cases: [string, Happening[], string, string?][] = [
    ["a load", [starts, ["dom-ready"]], "page"],
    ["a step within the page", [["dom-ready"], ["did-start-navigation", { isSameDocument: true }]], "page"],
    ["no such host", [starts, fails(-105, { loadRecoveryPending: true }), ["did-stop-loading"]], "load"],
    ["a frame that fails", [starts, fails(-105, { isMainFrame: false })], "loading"],
    ["a load that was given up", [starts, fails(-3)], "page"],
    ["one that will be tried again", [starts, fails(-3, { loadRecoveryPending: true })], "loading"],
    ["no try left", [starts, fails(-3, { loadRecoveryPending: true }), ["load-retry-exhausted"]], "load"],
    ["a crash", [starts, ["dom-ready"], crashes], "crash"],
    ["a reload after it", [crashes, starts], "loading", "crash"],
    ["a reload that succeeds", [crashes, starts, ["dom-ready"]], "page"],
    ["a failed page that is put away", [fails(-105), ["discarded"]], "loading"],
  ];
  for (const [name, happenings, inTab, inHome = inTab] of cases) {
    assert.deepEqual([show("tab", happenings), show(HOME_TAB_ID, happenings)], [inTab, inHome], name);
  }
});
