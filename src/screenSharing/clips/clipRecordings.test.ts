/*
 * Drives `ClipRecordings` with reports and commands as pages and the pill would send them, on a
 * mocked clock. Most tests start with `record`, let the capture end with "tracked-stop", and then
 * read with `readShown` what is left to show. A second page, `other`, competes for the capture.
 * Two things are checked apart from the display: `isSaving`, whether a clip is still being saved,
 * and `isProtected`, whether the page still counts as having an active capture.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { getNativeScreenSharingState } from "../../state/live/captureState.ts";
import { type CapturingPage, setUpCaptures } from "../../testing/media/testCaptures.ts";
import { hasServerWebContentsActiveCapture } from "../../workspaceContents/mediaOwnership.ts";

const MINUTE = 60_000;

function setUp(t: TestContext) {
  const captures = setUpCaptures(t);
  const { page, clips, grants, share } = captures;

  /** "recording 5" is a clip of 5 seconds, "camera recording 5" one without a captured screen, "none" no clip. */
  function report(text: string, from: CapturingPage = page): boolean {
    // "camera recording 5" gives the status "recording" and 5 seconds, thus `elapsedMs` 5000 with
    // `cameraOnly` set. For other texts `cameraOnly` is left out, not false.
    const [status, seconds] = text.replace("camera ", "").split(" ");
    const state = {
      status: status as "recording",
      elapsedMs: Number(seconds ?? 0) * 1000,
      ...(text.startsWith("camera") && { cameraOnly: true }),
    };
    return clips.setClipRecordingStateForFrame(from.frame, status === "none" ? null : state);
  }

  /** The page captures for a clip, but has not reported any yet. */
  function captureForClip(from = page): void {
    from.show();
    assert.ok(share("Window", from));
    from.reportCapture("active");
    // Without this purpose the capture would count as a screen share, and its end would leave no
    // clip to save.
    assert.ok(grants.setScreenCapturePurposeForFrame(from.frame, "clip"));
  }

  function record(from = page): void {
    captureForClip(from);
    assert.ok(report("recording 5", from));
  }

  const isProtected = ({ contents }: CapturingPage) => hasServerWebContentsActiveCapture(contents);
  return { ...captures, report, captureForClip, record, isProtected };
}

/** Reads what the pill and the tray show. */
function readShown(): string {
  // The parts come in a fixed order and those that do not apply are dropped, so "" means that
  // nothing is shown.
  const { isSharing, isClipSaving, isClipStopPending, isClipRecordingWithoutGrant, clip, stopFailed } =
    getNativeScreenSharingState();
  return [
    isSharing && "capture",
    isClipRecordingWithoutGrant && "camera",
    clip && `${clip.status} ${clip.elapsedMs / 1000}`,
    isClipSaving && "after the capture",
    isClipStopPending && "stopping",
    stopFailed && "stop failed",
  ]
    .filter(Boolean)
    .join(", ");
}

test("shows a clip from its countdown until it is saved", (t) => {
  const { page, pill, clips, onPausedChange, report, record, isProtected } = setUp(t);
  record();
  assert.equal(readShown(), "capture, recording 5");
  const { updates } = pill;
  assert.ok(report("recording 5"));
  assert.equal(pill.updates, updates, "an unchanged report changes nothing");

  clips.sendClipRecordingCommand("pause");
  assert.deepEqual(page.received, ["clip-recording/command pause"]);
  // `onPausedChange` is called when the pause begins or ends, not for each report: once with true
  // here, and once with false for the next line.
  report("paused 6");
  report("recording 6");
  assert.deepEqual(
    onPausedChange.mock.calls.map(({ arguments: [isPaused] }) => isPaused),
    [true, false],
  );

  clips.sendClipRecordingCommand("stop");
  // The second stop is sent to the page too, which makes three messages with the pause, but it
  // does not start the fallback timer again.
  clips.sendClipRecordingCommand("stop");
  assert.equal(readShown(), "capture, recording 6, stopping");
  assert.equal(page.received.length, 3);
  report("saving 7");
  // The capture ends while the last report is "saving 7", so that report is carried over to the
  // clip that is being saved.
  page.reportCapture("tracked-stop");
  assert.equal(readShown(), "saving 7, after the capture");
  assert.ok(clips.isSaving && isProtected(page));
  report("saving 8");
  assert.equal(readShown(), "saving 8, after the capture");
  assert.ok(report("none"));
  assert.equal(readShown(), "");
  assert.ok(!clips.isSaving && !isProtected(page));
});

test("only a clip that has something to save is shown after its capture", (t) => {
  const { page, clips, report, captureForClip } = setUp(t);
  // A clip is kept if its last report was past the countdown, or if a stop was requested and the
  // page has not said since that it has no clip. So "countdown 0" leaves nothing, "countdown 0,
  // stop" leaves a clip of 0 seconds, and "none" after the stop removes it again.
  for (const [steps, shown] of [
    ["recording 5, none", ""],
    ["countdown 0", ""],
    ["countdown 0, stop", "saving 0, after the capture"],
    ["countdown 0, stop, none", ""],
    ["stop", "saving 0, after the capture"],
    ["stop, none", ""],
    ["paused 3", "saving 3, after the capture"],
  ] as const) {
    captureForClip();
    for (const step of steps.split(", ")) {
      if (step === "stop") clips.sendClipRecordingCommand("stop");
      else report(step);
    }
    page.reportCapture("tracked-stop");
    assert.equal(readShown(), shown, steps);
    // Ends a clip that is still being saved, so that the next row starts with nothing shown.
    report("none");
  }
});

test("stops the capture itself if the recorder does not let go of it", (t) => {
  const { page, clips, report, record, tick } = setUp(t);
  record();
  clips.sendClipRecordingCommand("stop");
  // 100 ms before the 8 s limit for the first report after a stop. The report that follows
  // replaces that limit with one of 4 s.
  tick(7900);
  report("saving 7");
  tick(3900);
  // The page was already saving, so this report does not extend the 4 s: 3900 + 100 ms later the
  // capture is stopped.
  report("saving 8");
  assert.doesNotMatch(page.received.join(), /screen-sharing/);
  tick(100);
  assert.match(page.received.join(), /screen-sharing\/stop$/);
  // The page has not reacted to the stop message either, so it is reloaded.
  tick(1500);
  assert.deepEqual(page.loads, ["reload ignoring the cache"]);
  page.navigate();
  assert.equal(readShown(), "", "the clip went with its document");

  record();
  clips.sendClipRecordingCommand("stop");
  // This time no report comes at all, and the first limit of 8 s runs out.
  tick(8000);
  assert.match(page.received.join(), /screen-sharing\/stop$/);
});

test("stops the capture if the recorder cannot be told to stop", (t) => {
  const { page, clips, record } = setUp(t);
  record();
  // Messages to the page now throw, both the clip command and the request to stop the capture.
  page.send = () => {
    throw new Error("Render frame was disposed");
  };
  clips.sendClipRecordingCommand("stop");
  // The stop is still noted after the failed delivery, since the grant is the same one, so both
  // states show.
  assert.equal(readShown(), "capture, recording 5, stopping, stop failed");
});

test("a clip that is being saved is forgotten after 8 s without a report, or after 10 minutes", (t) => {
  const { page, report, record, isProtected, tick } = setUp(t);
  record();
  page.reportCapture("tracked-stop");
  tick(7900);
  assert.equal(readShown(), "saving 5, after the capture");
  tick(100);
  assert.equal(readShown(), "");
  assert.ok(!isProtected(page));

  record();
  page.reportCapture("tracked-stop");
  // 119 rounds of 5 s make 595 s. The reports are never 8 s apart, so the clip is still there, and
  // the last tick reaches 600 s only 5 s after a report. It is the total limit that ends it.
  for (let ms = 5000; ms < 10 * MINUTE; ms += 5000) {
    tick(5000);
    report("saving 5");
  }
  assert.notEqual(readShown(), "");
  tick(5000);
  assert.equal(readShown(), "");
});

test("a clip that is being saved leaves the pill to the next capture, but stays protected", (t) => {
  const { page, other, clips, report, record, isProtected, tick } = setUp(t);
  record();
  page.reportCapture("tracked-stop");
  record(other);
  assert.equal(readShown(), "capture, recording 5");
  // A minute without a report is far beyond 8 s, but that limit does not end a clip once another
  // capture has begun.
  tick(MINUTE);
  assert.ok(report("saving 6"));
  assert.equal(readShown(), "capture, recording 5");
  assert.ok(isProtected(page));

  other.reportCapture("tracked-stop");
  // The 5 seconds are those of `other`; the clip of `page` last reported 6.
  assert.equal(readShown(), "saving 5, after the capture");
  report("none");
  assert.deepEqual([clips.isSaving, isProtected(page), isProtected(other)], [true, false, true]);
  report("none", other);
  assert.equal(clips.isSaving, false);

  record();
  page.reportCapture("tracked-stop");
  record(other);
  // The limit of 10 minutes still holds for such a clip, though no report has come.
  tick(10 * MINUTE);
  assert.ok(!isProtected(page));
});

test("a report is about the clip that is recorded, and then about one that is still saved", (t) => {
  const { page, clips, report, captureForClip, record, isProtected } = setUp(t);
  record();
  page.reportCapture("tracked-stop");
  record();
  report("paused 6");
  assert.equal(readShown(), "capture, paused 6");
  // The recorded clip takes the first "none" and the saved one the second, because a page's
  // reports do not name their clip.
  report("none");
  assert.deepEqual([readShown(), clips.isSaving], ["capture", true]);
  report("none");
  assert.equal(clips.isSaving, false);
  page.reportCapture("tracked-stop");
  assert.ok(!isProtected(page));

  record();
  page.reportCapture("tracked-stop");
  captureForClip();
  // Nothing has been reported under the new capture, so this ends the saved clip. If it counted
  // for the new one, the stop below would leave nothing to save.
  report("none");
  clips.sendClipRecordingCommand("stop");
  page.reportCapture("tracked-stop");
  assert.equal(readShown(), "saving 0, after the capture", "only the earlier clip is over");
});

for (const isStoppedInPill of [true, false]) {
  test(`a clip that is stopped in the ${isStoppedInPill ? "pill" : "page"} leaves the page's screen share alone`, (t) => {
    const { page, clips, share, report, record, isProtected, tick } = setUp(t);
    // The page shares "Slides" before it captures for the clip, so there is a share to return to.
    share("Slides");
    page.reportCapture("active");
    record();
    if (isStoppedInPill) clips.sendClipRecordingCommand("stop");
    report("saving 7");
    const { purpose, sourceName } = getNativeScreenSharingState();
    assert.deepEqual([purpose, sourceName, readShown()], ["screen-share", "Slides", "capture"]);
    // Longer than both the 8 s and the 4 s limit: returning to the share has cleared the stop
    // timer, so the share is not stopped.
    tick(10_000);
    report("saving 7");
    assert.doesNotMatch(page.received.join(), /screen-sharing/);
    assert.ok(clips.isSaving);
    report("none");
    // The page stays protected by its screen share, not by the clip.
    assert.deepEqual([clips.isSaving, readShown(), isProtected(page)], [false, "capture", true]);

    record();
    report("saving 7");
    tick(10 * MINUTE);
    // The saved clip has expired, but the report is accepted because the page still captures. It
    // must not be taken for a new clip under the share.
    assert.ok(report("saving 8"));
    assert.equal(readShown(), "capture", "after 10 minutes, the reports of an upload change nothing");
  });
}

test("refuses the reports of a page that neither captures nor records, while another page captures", (t) => {
  const { other, report, record } = setUp(t);
  record();
  // While there is a capture, a report without `cameraOnly` from a page that does not own it fits
  // no clip.
  for (const state of ["recording 1", "saving 1", "none"]) assert.equal(report(state, other), false);
  assert.equal(readShown(), "capture, recording 5");
});

test("a clip of the camera alone is recorded without a capture, and protected while it is saved", (t) => {
  const { page, other, session, clips, report, record, isProtected } = setUp(t);
  // A camera clip cannot begin with its saving, so a page that has not recorded one is refused.
  assert.equal(report("camera saving 1"), false);
  assert.ok(report("camera recording 1"));
  assert.equal(readShown(), "camera, recording 1");
  assert.equal(session.hasAnyActiveCaptureRow, false);
  clips.stopGrantlessClipRecording();
  assert.deepEqual(page.received, ["clip-recording/command stop"]);
  report("camera saving 2");
  assert.equal(readShown(), "saving 2, after the capture");

  // The end of a clip does not carry `cameraOnly`, and still has to find the camera clip.
  report("none");
  assert.deepEqual([readShown(), clips.isSaving], ["", false]);

  // Saved while another page captures.
  report("camera recording 1", other);
  record();
  report("camera saving 2", other);
  assert.equal(readShown(), "capture, recording 5");
  assert.ok(isProtected(other));
});

test("a clip is forgotten when its page loses its document", (t) => {
  const { page, other, clips, report, record } = setUp(t);
  report("camera recording 1");
  page.navigate();
  assert.equal(readShown(), "");
  record();
  page.reportCapture("tracked-stop");
  record(other);
  // The clip of `page` is being saved out of sight at this point, and goes with its document too.
  page.navigate();
  assert.equal(clips.isSaving, false);
  other.reportCapture("tracked-stop");
  other.navigate();
  assert.equal(readShown(), "");
});

test("the page of a clip runs at full speed until its capture has another purpose", (t) => {
  const { page, grants, record, share } = setUp(t);
  record();
  assert.equal(page.isThrottled, false);
  grants.setScreenCapturePurposeForFrame(page.frame, "screen-share");
  assert.equal(page.isThrottled, true);
  grants.setScreenCapturePurposeForFrame(page.frame, "clip");
  // A new capture releases the hold even though the page is the same, as its purpose is not yet
  // "clip".
  share("Other window");
  assert.equal(page.isThrottled, true);
});
