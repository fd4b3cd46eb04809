import assert from "node:assert/strict";
import { test } from "node:test";
import { getNativeScreenSharingState } from "../state/live/captureState.ts";
import { pickWindow, setUpCaptures } from "../testing/media/testCaptures.ts";
import { hasServerWebContentsActiveCapture } from "../workspaceContents/mediaOwnership.ts";
import { notePageLeaving } from "../workspaceContents/pageState.ts";
import { createStopActions } from "./stopActions.ts";

/** Reads what the native surfaces show. */
function readShown(): string {
  const { isSharing, sourceName, isStopPending, stopFailed } = getNativeScreenSharingState();
  const stop = stopFailed ? " (stop failed)" : "";
  return isSharing ? `${sourceName}${isStopPending ? " (stopping)" : stop}` : "nothing";
}

test("follows what the page reports about the first source and about later ones", (t) => {
  const cases: [steps: string, shown: string][] = [
    ["A capture-failed", "nothing"],
    ["A tracked-stop", "A"],
    ["A active capture-failed", "A"],
    ["A active tracked-stop", "nothing"],
    ["A active B active", "B"],
    ["A active B capture-failed", "A"],
    ["A active B tracked-stop capture-failed", "nothing"],
    ["A active B C capture-failed capture-failed", "A"],
    ["A active B tracked-stop C capture-failed capture-failed", "nothing"],
  ];
  const { page, session, share } = setUpCaptures(t);
  for (const [steps, shown] of cases) {
    for (const step of steps.split(" ")) {
      if (step.length === 1) assert.ok(share(step), steps);
      else page.reportCapture(step);
    }
    assert.equal(readShown(), shown, steps);
    assert.equal(hasServerWebContentsActiveCapture(page.contents), shown !== "nothing");
    session.endGrant();
  }
});

test("only the page in front may capture, one page at a time, and none once a quit has begun", (t) => {
  const { page, other, session, grants, share } = setUpCaptures(t);
  assert.equal(grants.activateScreenSharingOverlayForGrantedFrame(other.frame, pickWindow("X")), false);
  assert.ok(share("A"));
  other.show();
  assert.equal(grants.activateScreenSharingOverlayForGrantedFrame(other.frame, pickWindow("X")), false);
  assert.equal(readShown(), "A");

  page.show().navigate();
  assert.equal(readShown(), "nothing");
  session.isScreenSharingShutdownPending = true;
  assert.equal(share("A"), false);
});

test("a stop that the page ignores can be tried again, and is forced where sharing must not go on", (t) => {
  const { page, stopper, share, tick } = setUpCaptures(t);
  share("A");
  page.reportCapture("active");
  stopper.requestStopActiveScreenShare();
  assert.deepEqual([readShown(), page.received], ["A (stopping)", ["screen-sharing/stop"]]);
  tick(1500);
  assert.equal(readShown(), "A (stop failed)");
  tick(4000);
  assert.deepEqual([readShown(), page.loads], ["A", []]);

  stopper.requestStopActiveScreenShare({ forceOnFailure: true });
  tick(1500);
  assert.deepEqual([readShown(), page.loads], ["A (stopping)", ["reload ignoring the cache"]]);
  // The page would rather keep its document.
  const preventDefault = t.mock.fn();
  page.emit("will-prevent-unload", { preventDefault });
  assert.equal(preventDefault.mock.callCount(), 1);
  tick(1500);
  assert.deepEqual([readShown(), page.loads.slice(1)], ["nothing", ["terminated", "reload"]]);
});

test("a capture that the page never confirms is stopped by force", (t) => {
  const { page, share, tick } = setUpCaptures(t);
  share("A");
  page.reportCapture("active");
  share("B");
  tick(30_000);
  assert.equal(readShown(), "B (stopping)");
  tick(1500);
  assert.deepEqual(page.loads, ["reload ignoring the cache"]);
});

test("a forced stop does not send the page's form again", (t) => {
  const { page, session, stopper, share } = setUpCaptures(t);
  notePageLeaving(page.contents, true);
  page.startLoad(page.url).navigate();
  share("A");
  stopper.forceStopSharingWorkspace(session.grant!, "unconfirmed");
  assert.deepEqual(page.loads, [page.url]);
});

test("unlocking the screen does not weaken the stop that waking up has begun", (t) => {
  const { page, stopper, share, tick } = setUpCaptures(t);
  share("A");
  page.reportCapture("active");
  stopper.requestStopActiveScreenShare();
  stopper.retryScreenSharingStopAfterResume({ forceOnFailure: true });
  tick(1000);
  stopper.retryScreenSharingStopAfterResume({ forceOnFailure: false });
  tick(1500);
  assert.deepEqual([readShown(), page.loads], ["A (stopping)", ["reload ignoring the cache"]]);
});

test("at a user's quit, a page with unsaved work keeps its document", (t) => {
  const { page, session, stopper, share, tick } = setUpCaptures(t);
  share("A");
  stopper.forceStopSharingWorkspace(session.grant!, "quitting", "user-quit");
  page.emit("will-prevent-unload", { preventDefault: () => assert.fail("unloaded anyway") });
  tick(60_000);
  assert.deepEqual(page.loads, ["reload ignoring the cache"]);
});

test("nothing is captured without the pill", (t) => {
  const { page, pill, share } = setUpCaptures(t);
  pill.isBroken = true;
  assert.equal(share("A"), false);
  assert.equal(readShown(), "nothing");

  pill.isBroken = false;
  assert.ok(share("A"));
  pill.isBroken = true;
  page.reportCapture("active");
  assert.deepEqual([pill.recordCreationFailure.mock.callCount(), page.loads], [1, []]);
  assert.equal(share("B"), false);
  assert.deepEqual(page.loads, ["reload ignoring the cache"]);
});

test("a Stop that was offered for one share stops neither the next one nor another source", (t) => {
  const { page, session, stopper, clips, share } = setUpCaptures(t);
  const { captureScreenSharingStopAction } = createStopActions(session, stopper, clips);
  captureScreenSharingStopAction()();
  share("A");
  const stopA = captureScreenSharingStopAction();
  share("B");
  stopA();
  assert.deepEqual(page.received, []);
  captureScreenSharingStopAction()();
  assert.deepEqual(page.received, ["screen-sharing/stop"]);
});
