/*
 * Checks how long a quit waits for clips and how it stops each capture. `quit()` starts the
 * release against small fakes that log calls, and its `measure()` advances the mocked clock in
 * steps of 100 ms until the release resolves. One test takes its session, stopper and clips from
 * `setUpCaptures()` instead, to see what the page receives.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { setUpCaptures } from "../testing/media/testCaptures.ts";
import type { CaptureGrant } from "./captureGrant.ts";
import { releaseCapturesAtQuit } from "./releaseAtQuit.ts";

function quit(
  t: TestContext,
  {
    grant,
    cameraOnly = null,
    isSaving = false,
    hasUnspooledTake = false,
    hasLiveTake = () => false,
  }: {
    grant?: Partial<CaptureGrant>;
    cameraOnly?: object | null;
    isSaving?: boolean;
    hasUnspooledTake?: boolean;
    hasLiveTake?: () => boolean;
  },
) {
  // Must precede the release, whose waits would otherwise run on real time.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  t.mock.method(console, "warn", () => {});
  const calls: string[] = [];
  // Tests may change this object after the release has begun, since the release reads it again at
  // each poll.
  const session = { grant, clips: { grantlessClipRecording: cameraOnly }, endGrant() {} };
  const recordings = {
    sendClipRecordingCommand: (command: string) => calls.push(command),
    stopGrantlessClipRecording: () => calls.push("stop camera"),
    hasClip: () => grant?.purpose === "clip",
    isSaving,
  };
  const stopper = {
    requestStopActiveScreenShare() {},
    // The default shows up in `calls` when the release passes no intent.
    forceStopSharingWorkspace: (_grant: unknown, _reason: string, intent = "fail-closed") =>
      calls.push(intent),
  };
  const released = releaseCapturesAtQuit(session as never, stopper as never, recordings as never, {
    hasUnspooledTake: () => hasUnspooledTake,
    hasLiveTake,
  });
  /** Returns how long the quit has waited. */
  async function measure(): Promise<number> {
    let isReleased = false;
    void released.then(() => {
      isReleased = true;
    });
    for (let waitedMs = 0; ; waitedMs += 100) {
      // Lets pending promise callbacks run before the clock moves, or a finished wait would be
      // measured as too long. `setImmediate` is not mocked.
      await settle();
      if (isReleased) return waitedMs;
      t.mock.timers.tick(100);
    }
  }
  return { session, recordings, calls, measure };
}

test("a quit does not wait without a clip, and stops a plain share by force", async (t) => {
  const { calls, measure } = quit(t, { grant: { purpose: "screen-share" } });
  assert.deepEqual([await measure(), calls], [0, ["fail-closed"]]);
});

test("a recording clip gets 3 s to let go, and its page may then keep unsaved work", async (t) => {
  const { calls, measure } = quit(t, { grant: { purpose: "clip" }, cameraOnly: {} });
  // Both clips are waited for at the same time, so the limit is 3000 ms and not 6000.
  assert.deepEqual([await measure(), calls], [3000, ["stop camera", "stop", "user-quit"]]);
});

test("a clip that lets go in time ends the wait, and is then saved", async (t) => {
  const { session, recordings, calls, measure } = quit(t, { grant: { purpose: "clip" } });
  // The first check has already seen the grant, so the stop takes one poll of 100 ms. The save
  // never ends and uses its full 2000 ms, hence 2100.
  session.grant = undefined;
  recordings.isSaving = true;
  assert.deepEqual([await measure(), calls], [2100, ["stop"]]);
});

for (const isSaving of [true, false]) {
  test(`a quit while a page shares its screen and ${isSaving ? "saves" : "records"} a clip does not reload the page`, async (t) => {
    const { page, session, stopper, clips, grants, share, tick } = setUpCaptures(t);
    const report = (status: "recording" | "saving") =>
      clips.setClipRecordingStateForFrame(page.frame, { status, elapsedMs: 0 });
    for (const source of ["Slides", "Window"]) {
      share(source);
      page.reportCapture("active");
    }
    grants.setScreenCapturePurposeForFrame(page.frame, "clip");
    report("recording");
    if (isSaving) report("saving");
    const spool = { hasUnspooledTake: () => false, hasLiveTake: () => false };
    const released = releaseCapturesAtQuit(session, stopper, clips, spool);
    if (!isSaving) report("saving");
    tick(100);
    await settle();
    assert.equal(page.received.at(-1), "screen-sharing/stop");
    page.reportCapture("tracked-stop");
    clips.setClipRecordingStateForFrame(page.frame, null);
    tick(100);
    await released;
    // No load means that no forced stop has reloaded the page.
    assert.deepEqual([session.grant, page.loads], [undefined, []]);
  });
}

test("a clip that only its page holds gets 15 s to be saved", async (t) => {
  const { measure } = quit(t, { isSaving: true, hasUnspooledTake: true });
  assert.equal(await measure(), 15_000);
});

test("a saved clip gets 0.5 s to be released, so that the next start does not offer it", async (t) => {
  let polls = 0;
  // Polls one and two still see the take and the third does not, so there are two waits of 100 ms.
  const { measure } = quit(t, { hasLiveTake: () => ++polls < 3 });
  assert.equal(await measure(), 200);
  // `quit()` enables the mocked timers again, which fails while they are on.
  t.mock.timers.reset();
  assert.equal(await quit(t, { hasLiveTake: () => true }).measure(), 500);
});
