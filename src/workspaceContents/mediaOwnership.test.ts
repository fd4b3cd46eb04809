/*
 * Drives test pages through grants, media reports, playback events and loads, then reads back what
 * the ownership predicates say about them. State is kept per page, so each test builds its own
 * pages and needs no reset between cases. The change listeners are shared by the whole module, so
 * the test that subscribes also unsubscribes when it ends.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { TestPage } from "../testing/testPages.ts";
import {
  clearServerWebContentsMediaSensitive,
  hasLiveOrUnverifiedMediaOwnership,
  hasServerWebContentsUserMediaAuthority,
  isServerWebContentsOccupied,
  isWorkspaceMediaPlaying,
  markServerWebContentsMediaSensitive,
  markServerWebContentsUserMediaGrant,
  setServerWebContentsUnsavedClip,
  subscribeWorkspaceMediaStateChange,
} from "./mediaOwnership.ts";

const microphone = (state: "active" | "inactive" | "inactive-source-ended") =>
  ({ mediaType: "audio", state }) as const;
const mayUseMicrophone = ({ contents }: TestPage) =>
  hasServerWebContentsUserMediaAuthority(contents, ["audio"]);

test("an unused grant expires after ten seconds, but counts as live until the observer clears it", (t) => {
  t.mock.timers.enable({ apis: ["Date"] });
  const page = new TestPage(t);
  markServerWebContentsUserMediaGrant(page.contents, ["audio"]);
  // The grace period includes its last millisecond: at 10,000 ms the `<=` check still holds, and
  // the single extra tick to 10,001 ms ends it.
  t.mock.timers.tick(10_000);
  assert.equal(mayUseMicrophone(page), true);
  // Every requested type must be held, and video was not granted. An empty request is refused too,
  // although `every` alone would accept it.
  assert.equal(hasServerWebContentsUserMediaAuthority(page.contents, ["audio", "video"]), false);
  assert.equal(hasServerWebContentsUserMediaAuthority(page.contents, []), false);
  t.mock.timers.tick(1);
  assert.equal(mayUseMicrophone(page), false);

  // The observer isn't ready yet, so this "inactive" leaves the expired grant in place. Below,
  // readiness is reported first, and the same "inactive" then clears it.
  page.report(microphone("inactive"));
  assert.equal(hasLiveOrUnverifiedMediaOwnership(page.id), true);
  page.report({ state: "observer-ready" }, microphone("inactive"));
  assert.equal(hasLiveOrUnverifiedMediaOwnership(page.id), false);
});

test("allows reacquiring a device without a prompt only if the source ended while in use", (t) => {
  // The right to recover survives a later "inactive", because the device is no longer active by
  // then. A new "active" withdraws it, and a source that ends without having been in use never
  // gives it.
  for (const [states, isAllowed] of [
    [["active", "inactive-source-ended"], true],
    [["active", "inactive-source-ended", "inactive"], true],
    [["active", "inactive-source-ended", "active", "inactive"], false],
    [["inactive-source-ended"], false],
  ] as const) {
    assert.equal(
      mayUseMicrophone(new TestPage(t).report(...states.map(microphone))),
      isAllowed,
      states.join(),
    );
  }
});

test("clears media state with the document, but not on an aborted, subframe or in-page load", (t) => {
  const failure = (code: number, isMainFrame: boolean) => [
    "did-fail-provisional-load",
    {},
    code,
    "",
    "",
    isMainFrame,
  ];
  // A main-frame failure with -105 puts an error page in place of the document, so the state goes.
  // The aborted load (-3), the subframe failure and the in-page navigation leave the document
  // where it is.
  for (const [[event, ...details], isKept] of [
    [["did-navigate"], false],
    [["render-process-gone", {}, { reason: "crashed" }], false],
    [failure(-105, true), false],
    [failure(-3, true), true],
    [failure(-105, false), true],
    [["did-navigate-in-page"], true],
  ] as const) {
    const page = new TestPage(t).joinMeeting().report(microphone("active"));
    setServerWebContentsUnsavedClip(page.contents, true);
    page.emit("media-started-playing");
    page.emit(event as string, ...details);
    // The first value comes from the media record and the second from the player count. Both must
    // be cleared together.
    const held = [isServerWebContentsOccupied(page.contents), isWorkspaceMediaPlaying(page.id)];
    assert.deepEqual(held, [isKept, isKept], `${event} ${details}`);
  }
});

test("counts a page as playing until its last player has paused", (t) => {
  const page = new TestPage(t);
  const isPlayingAfter = (event: string) => page.emit(event) && isWorkspaceMediaPlaying(page.id);
  // The leading pause has no player to match. It must not leave a count of -1, or the first start
  // would only bring it back to 0 and the page would seem silent.
  const events = [
    "media-paused",
    "media-started-playing",
    "media-started-playing",
    "media-paused",
    "media-paused",
  ];
  assert.deepEqual(events.map(isPlayingAfter), [false, true, true, true, false]);
});

test("ignores reports from subframes and malformed reports", (t) => {
  const page = new TestPage(t);
  const send = (senderFrame: object, report: object) =>
    page.ipc.emit("workspace-media/state-changed", { senderFrame }, report);
  // The copy differs from the main frame only in its token, which is enough for the report to be
  // dropped.
  send({ ...page.mainFrame, frameToken: "embedded" }, { state: "meeting-active" });
  // The sender is right this time, but a meeting state can't be combined with a media type.
  send(page.mainFrame, { state: "meeting-active", mediaType: "audio" });
  assert.equal(hasLiveOrUnverifiedMediaOwnership(page.id), false);
});

test("picture-in-picture keeps a page live but not occupied, while a screen share does both", (t) => {
  const { contents, id } = new TestPage(t);
  const read = () => [hasLiveOrUnverifiedMediaOwnership(id), isServerWebContentsOccupied(contents)];
  markServerWebContentsMediaSensitive(contents, "picture-in-picture");
  assert.deepEqual(read(), [true, false]);
  // Both flags are set at this point, so clearing one shows that the other is left alone.
  markServerWebContentsMediaSensitive(contents, "screen-share");
  clearServerWebContentsMediaSensitive(contents, "picture-in-picture");
  assert.deepEqual(read(), [true, true]);
  clearServerWebContentsMediaSensitive(contents, "screen-share");
  assert.deepEqual(read(), [false, false]);
});

test("notifies listeners only of actual changes", (t) => {
  const page = new TestPage(t);
  const notified: boolean[] = [];
  t.after(
    subscribeWorkspaceMediaStateChange(() => notified.push(isServerWebContentsOccupied(page.contents))),
  );
  // None of the next three calls notifies: there is no record to forget, readiness is not
  // announced, and neither is a grant.
  page.navigate();
  page.report({ state: "observer-ready" });
  markServerWebContentsUserMediaGrant(page.contents, ["video"]);
  // Only the step from false to true notifies. The first call matches the default, and the last
  // repeats what is already set.
  for (const isUnsaved of [false, true, true]) setServerWebContentsUnsavedClip(page.contents, isUnsaved);
  // The record is deleted before listeners run, so the listener reads false here.
  page.destroy();
  assert.deepEqual(notified, [true, false]);
  assert.equal(setServerWebContentsUnsavedClip(page.contents, true), false);
});
