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
const mayListen = ({ contents }: TestPage) => hasServerWebContentsUserMediaAuthority(contents, ["audio"]);

test("a grant that isn't used lapses after ten seconds, but keeps its page until an observer has seen it go", (t) => {
  t.mock.timers.enable({ apis: ["Date"] });
  const page = new TestPage(t);
  markServerWebContentsUserMediaGrant(page.contents, ["audio"]);
  t.mock.timers.tick(10_000);
  assert.equal(mayListen(page), true);
  assert.equal(hasServerWebContentsUserMediaAuthority(page.contents, ["audio", "video"]), false);
  assert.equal(hasServerWebContentsUserMediaAuthority(page.contents, []), false);
  t.mock.timers.tick(1);
  assert.equal(mayListen(page), false);

  page.report(microphone("inactive"));
  assert.equal(hasLiveOrUnverifiedMediaOwnership(page.id), true);
  page.report({ state: "observer-ready" }, microphone("inactive"));
  assert.equal(hasLiveOrUnverifiedMediaOwnership(page.id), false);
});

test("only a page whose device went away while in use may take another without asking", (t) => {
  for (const [states, isAllowed] of [
    [["active", "inactive-source-ended"], true],
    [["active", "inactive-source-ended", "inactive"], true],
    [["active", "inactive-source-ended", "active", "inactive"], false],
    [["inactive-source-ended"], false],
  ] as const) {
    assert.equal(mayListen(new TestPage(t).report(...states.map(microphone))), isAllowed, states.join());
  }
});

test("what a page holds ends with its document, and not with a load that comes to nothing", (t) => {
  const failure = (code: number, isMainFrame: boolean) => [
    "did-fail-provisional-load",
    {},
    code,
    "",
    "",
    isMainFrame,
  ];
  for (const [[event, ...details], isKept] of [
    [["did-navigate"], false],
    [["render-process-gone"], false],
    [failure(-105, true), false],
    [failure(-3, true), true],
    [failure(-105, false), true],
    [["did-navigate-in-page"], true],
  ] as const) {
    const page = new TestPage(t).joinMeeting().report(microphone("active"));
    setServerWebContentsUnsavedClip(page.contents, true);
    page.emit("media-started-playing");
    page.emit(event as string, ...details);
    const held = [isServerWebContentsOccupied(page.contents), isWorkspaceMediaPlaying(page.id)];
    assert.deepEqual(held, [isKept, isKept], `${event} ${details}`);
  }
});

test("neither a frame within the page nor a malformed report counts", (t) => {
  const page = new TestPage(t);
  const send = (senderFrame: object, report: object) =>
    page.ipc.emit("workspace-media/state-changed", { senderFrame }, report);
  send({ ...page.mainFrame, frameToken: "embedded" }, { state: "meeting-active" });
  send(page.mainFrame, { state: "meeting-active", mediaType: "audio" });
  assert.equal(hasLiveOrUnverifiedMediaOwnership(page.id), false);
});

test("a floating picture keeps its page alive without occupying it; a shared screen does both", (t) => {
  const { contents, id } = new TestPage(t);
  const read = () => [hasLiveOrUnverifiedMediaOwnership(id), isServerWebContentsOccupied(contents)];
  markServerWebContentsMediaSensitive(contents, "picture-in-picture");
  assert.deepEqual(read(), [true, false]);
  markServerWebContentsMediaSensitive(contents, "screen-share");
  clearServerWebContentsMediaSensitive(contents, "picture-in-picture");
  assert.deepEqual(read(), [true, true]);
  clearServerWebContentsMediaSensitive(contents, "screen-share");
  assert.deepEqual(read(), [false, false]);
});

test("listeners hear of changes, and of nothing else", (t) => {
  const page = new TestPage(t);
  const heard: boolean[] = [];
  t.after(subscribeWorkspaceMediaStateChange(() => heard.push(isServerWebContentsOccupied(page.contents))));
  page.navigate();
  page.report({ state: "observer-ready" });
  markServerWebContentsUserMediaGrant(page.contents, ["video"]);
  for (const isUnsaved of [false, true, true]) setServerWebContentsUnsavedClip(page.contents, isUnsaved);
  page.destroy();
  assert.deepEqual(heard, [true, false]);
  assert.equal(setServerWebContentsUnsavedClip(page.contents, true), false);
});
