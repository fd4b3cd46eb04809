import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { type DesktopCapturerSource, type WebFrameMain, webContents } from "electron";
import { getNativeScreenSharingState } from "../state/live/captureState.ts";
import { TestPage } from "../testing/testPages.ts";
import { hasServerWebContentsActiveCapture } from "../workspaceContents/mediaOwnership.ts";
import { CaptureGrants } from "./captureGrants.ts";
import { CaptureSession } from "./captureSession.ts";
import { ShareStopper } from "./shareStopper.ts";
import { createStopActions } from "./stopActions.ts";

const pick = (name: string) => ({
  source: { id: `window:${name}:0`, name, display_id: "" } as DesktopCapturerSource,
  isPortalCapture: false,
});

class SharingPage extends TestPage {
  readonly received: string[] = [];
  readonly frame = Object.assign(this.mainFrame, {
    origin: new URL(this.url).origin,
    isDestroyed: () => this.isDestroyed(),
    send: (channel: string) => void this.received.push(channel),
  }) as unknown as WebFrameMain;

  reportCapture(state: string): void {
    this.ipc.emit("screen-sharing/state-changed", { senderFrame: this.mainFrame }, { state });
  }

  forcefullyCrashRenderer(): void {
    this.loads.push("terminated");
    this.emit("render-process-gone", {}, { reason: "killed" });
  }
}

function setUp(t: TestContext) {
  t.mock.timers.enable({ apis: ["setTimeout", "setImmediate", "Date"] });
  for (const level of ["warn", "error"] as const) t.mock.method(console, level, () => {});
  const pill = { isBroken: false, recordCreationFailure: t.mock.fn() };
  const session: CaptureSession = new CaptureSession({
    update() {
      if (pill.isBroken && session.hasCaptureRow) throw new Error("No window");
    },
    recordCreationFailure: pill.recordCreationFailure,
  });
  t.after(() => session.endGrant());
  const stopper = new ShareStopper(session);
  const grants = new CaptureGrants(session, stopper);
  const page = new SharingPage(t).show();
  t.mock.method(webContents, "fromFrame", (frame: WebFrameMain) =>
    [page, other].find((candidate) => candidate.frame === frame),
  );
  const other = new SharingPage(t, "other");
  const share = (name: string) => grants.grantCapture(page.frame, pick(name));
  const tick = (ms: number) => t.mock.timers.tick(ms);
  return { pill, session, stopper, grants, page, other, share, tick };
}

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
  const { page, session, share } = setUp(t);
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
  const { page, other, session, grants, share } = setUp(t);
  assert.equal(grants.grantCapture(other.frame, pick("X")), false);
  assert.ok(share("A"));
  other.show();
  assert.equal(grants.grantCapture(other.frame, pick("X")), false);
  assert.equal(readShown(), "A");

  page.show().navigate();
  assert.equal(readShown(), "nothing");
  session.isShutdownPending = true;
  assert.equal(share("A"), false);
});

test("a stop that the page ignores can be tried again, and is forced where sharing must not go on", (t) => {
  const { page, stopper, share, tick } = setUp(t);
  share("A");
  page.reportCapture("active");
  stopper.requestStop();
  assert.deepEqual([readShown(), page.received], ["A (stopping)", ["screen-sharing/stop"]]);
  tick(1500);
  assert.equal(readShown(), "A (stop failed)");
  tick(4000);
  assert.deepEqual([readShown(), page.loads], ["A", []]);

  stopper.requestStop({ forceOnFailure: true });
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
  const { page, share, tick } = setUp(t);
  share("A");
  page.reportCapture("active");
  share("B");
  tick(30_000);
  assert.equal(readShown(), "B (stopping)");
  tick(1500);
  assert.deepEqual(page.loads, ["reload ignoring the cache"]);
});

test("unlocking the screen does not weaken the stop that waking up has begun", (t) => {
  const { page, stopper, share, tick } = setUp(t);
  share("A");
  page.reportCapture("active");
  stopper.requestStop();
  stopper.retryPendingStop({ forceOnFailure: true });
  tick(1000);
  stopper.retryPendingStop({ forceOnFailure: false });
  tick(1500);
  assert.deepEqual([readShown(), page.loads], ["A (stopping)", ["reload ignoring the cache"]]);
});

test("at a user's quit, a page with unsaved work keeps its document", (t) => {
  const { page, session, stopper, share, tick } = setUp(t);
  share("A");
  stopper.forceStop(session.grant!, "quitting", "user-quit");
  page.emit("will-prevent-unload", { preventDefault: () => assert.fail("unloaded anyway") });
  tick(60_000);
  assert.deepEqual(page.loads, ["reload ignoring the cache"]);
});

test("nothing is captured without the pill", (t) => {
  const { page, pill, share } = setUp(t);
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
  const { page, session, stopper, share } = setUp(t);
  const { captureStopAction } = createStopActions(session, stopper, {} as never);
  captureStopAction()();
  share("A");
  const stopA = captureStopAction();
  share("B");
  stopA();
  assert.deepEqual(page.received, []);
  captureStopAction()();
  assert.deepEqual(page.received, ["screen-sharing/stop"]);
});
