/*
 * Follows a call intent from the page that started or accepted a call, through the one tab it may
 * open, to the one page that then gets its media. The tests prepare an intent, open the tab from
 * the source and put a new page at the same URL to ask for the microphone or camera. Asking is not
 * a pure query: the first matching page claims the intent, so the order of the assertions matters.
 * Intents are kept at module level, so each test uses its own pages.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { Session } from "electron";
import type { IncomingCallState } from "../ipc/contracts/callContracts.shared.ts";
import { PRODUCTION_ROOT, REGIONAL_AUTHORITY } from "../palvixProtocol/serviceHostNames.shared.ts";
import { HERE, TestPage, THERE } from "../testing/testPages.ts";
import {
  bindOutgoingCall,
  cancelOutgoingCallIntent,
  consumeIncomingCallTabOpen,
  hasIncomingCallMediaIntent,
  hasPreparedIncomingCall,
  prepareIncomingCall,
  prepareNotifierIncomingCall,
  prepareOutgoingCall,
  preserveIncomingCallHomeHandoff,
} from "./callIntents.ts";
import { forgetWorkspaceUserGesture } from "./userGestures.ts";

const INVITE_URL = `${HERE}meetings/m1/live?prejoin=skip`;
const VOICE_URL = `${INVITE_URL}&call=voice`;
const VIDEO_URL = `${INVITE_URL}&call=video`;
/**
 * Without a call_kind the call counts as voice, which is why VOICE_URL is the default below. The
 * expires_at has no effect, since an intent's minute starts when it is prepared.
 */
const RING: IncomingCallState = { meeting_hash: "m1", kind: "call", caller_name: "Jonah", expires_at: 1 };

function accept(t: TestContext, ring: Partial<IncomingCallState> = {}): TestPage {
  const source = new TestPage(t);
  assert.ok(prepareIncomingCall(source.contents, { ...RING, ...ring }));
  return source;
}

const openAt = (t: TestContext, url: string, server = HERE) =>
  Object.assign(new TestPage(t, "call", server), { url });
const opensTab = ({ contents }: TestPage, url = VOICE_URL) => consumeIncomingCallTabOpen(contents, url);
const getsMicrophone = ({ contents }: TestPage) => hasIncomingCallMediaIntent(contents, ["audio"]);
const getsCamera = ({ contents }: TestPage) => hasIncomingCallMediaIntent(contents, ["audio", "video"]);

test("an outgoing call is bound once, by its own id, and then opens one tab", (t) => {
  const source = new TestPage(t);
  const id = prepareOutgoingCall(source.contents, "voice")!;
  // An unbound intent has no meeting hash, and encoding undefined would give the path
  // /meetings/undefined/live, so this URL needs an explicit refusal.
  assert.equal(opensTab(source, VOICE_URL.replace("m1", "undefined")), false);
  assert.equal(bindOutgoingCall(source.contents, "another", "m1"), false);
  assert.equal(bindOutgoingCall(source.contents, id, "m1"), true);
  assert.equal(bindOutgoingCall(source.contents, id, "m2"), false);
  assert.equal(hasPreparedIncomingCall(source.contents, "m1"), false);
  assert.deepEqual([opensTab(source), opensTab(source)], [true, false]);

  // Cancelling by meeting hash still works after the tab has opened.
  cancelOutgoingCallIntent(source.contents, "m1");
  assert.equal(getsMicrophone(openAt(t, VOICE_URL)), false);
});

test("a page cannot cancel an incoming call's intent", (t) => {
  const { contents } = accept(t, { call_id: "ring" });
  cancelOutgoingCallIntent(contents, "m1");
  assert.equal(hasPreparedIncomingCall(contents, "m1", "ring"), true);
  assert.equal(hasPreparedIncomingCall(contents, "m1"), false);
});

test("opens a tab only for the call's own live URL", (t) => {
  // The first URL passes because a trailing slash, further parameters and a fragment are ignored.
  // A user name needs its own check because it is not part of a URL's origin.
  for (const [url, isAccepted] of [
    [`${HERE}meetings/m1/live/?call=video&from=chat&prejoin=skip#top`, true],
    [VOICE_URL, false],
    [INVITE_URL, false],
    [`${HERE}meetings/m1/live?call=video`, false],
    [VIDEO_URL.replace("m1", "m2"), false],
    [VIDEO_URL.replace(HERE, THERE), false],
    [VIDEO_URL.replace("//", "//mara@"), false],
    ["not a URL", false],
  ] as const) {
    assert.equal(opensTab(accept(t, { call_kind: "video" }), url), isAccepted, url);
  }
});

for (const [name, ring, url, expected] of [
  ["a voice call gives the microphone", {}, VOICE_URL, [true, false]],
  ["a video call gives the camera too", { call_kind: "video" }, VIDEO_URL, [true, true]],
  ["an invitation gives no media", { kind: "invite", call_kind: "video" }, INVITE_URL, [false, false]],
] as const) {
  test(`${name}, and only the first page at its URL gets any`, (t) => {
    assert.ok(opensTab(accept(t, ring), url));
    // These two are refused for their workspace and their query. A refused page must not claim the
    // intent, or the right page would get nothing afterwards.
    assert.equal(getsMicrophone(openAt(t, url, THERE)), false);
    assert.equal(getsMicrophone(openAt(t, `${url}&other`)), false);
    const page = openAt(t, url);
    assert.deepEqual([getsMicrophone(page), getsCamera(page)], expected);
    assert.equal(getsMicrophone(openAt(t, url)), false);
    forgetWorkspaceUserGesture(page.contents);
    assert.equal(getsMicrophone(page), false);
  });
}

test("a call on the regional host keeps its media in a tab that opens on the workspace's own host", (t) => {
  const [own, regional] = [PRODUCTION_ROOT, REGIONAL_AUTHORITY].map((root) => `https://larkspur.${root}/`);
  const source = new TestPage(t, "home", own);
  // The tab's URL must have the origin that the source shows now, so the source has to be on the
  // regional host.
  source.url = regional!;
  assert.ok(prepareIncomingCall(source.contents, RING));
  assert.ok(opensTab(source, VOICE_URL.replace(HERE, regional!)));
  assert.equal(getsMicrophone(openAt(t, VOICE_URL.replace(HERE, own!).replace("m1", "m2"), own)), false);
  assert.equal(getsMicrophone(openAt(t, VOICE_URL.replace(HERE, own!), own)), true);
});

test("an intent lasts a minute from its last step", (t) => {
  t.mock.timers.enable({ apis: ["Date"] });
  const source = new TestPage(t);
  const id = prepareOutgoingCall(source.contents, "voice")!;
  const page = openAt(t, VOICE_URL);
  for (const step of [
    () => bindOutgoingCall(source.contents, id, "m1"),
    () => opensTab(source),
    () => getsMicrophone(page),
  ]) {
    // Binding and opening each renew the minute, but claiming does not. Prepared at 0, the intent
    // is bound at 59,999, opened at 119,998 and claimed at 179,997, so it expires at 179,998.
    t.mock.timers.tick(59_999);
    assert.ok(step());
  }
  t.mock.timers.tick(1);
  assert.equal(getsMicrophone(page), false);
});

test("the 33rd intent displaces the first", (t) => {
  const sources = Array.from({ length: 33 }, () => accept(t));
  assert.deepEqual([opensTab(sources[0]!), opensTab(sources[1]!)], [false, true]);
});

test("the source may navigate once the tab is open, and close only after a hand-off from Home", (t) => {
  const early = accept(t);
  early.navigate();
  assert.equal(opensTab(early), false);

  for (const isHandedOff of [false, true]) {
    const source = accept(t);
    opensTab(source);
    if (isHandedOff) preserveIncomingCallHomeHandoff(source.contents, VOICE_URL);
    // Once the tab is open, forgetting the source's gesture must leave the intent in place.
    // Destroying the source still ends it unless it was handed off.
    forgetWorkspaceUserGesture(source.contents);
    const page = openAt(t, VOICE_URL);
    assert.equal(getsMicrophone(page), true);
    source.destroy();
    assert.equal(getsMicrophone(page), isHandedOff);
  }
});

test("a notifier's intent is limited to its session, and replaced by the workspace's next one", (t) => {
  // Sessions are compared by identity, so an empty object is enough.
  const session = {} as Session;
  const inSession = (url: string) => Object.assign(openAt(t, url), { session });
  prepareNotifierIncomingCall({ serverReference: HERE, session, callKind: "voice", targetUrl: VOICE_URL });
  prepareNotifierIncomingCall({ serverReference: HERE, session, callKind: "video", targetUrl: VIDEO_URL });
  // Both intents have the key HERE, so the second replaced the first and the voice URL matches
  // nothing.
  assert.equal(getsMicrophone(inSession(VOICE_URL)), false);
  assert.equal(getsCamera(openAt(t, VIDEO_URL)), false);
  assert.deepEqual([getsCamera(inSession(VIDEO_URL)), getsCamera(inSession(VIDEO_URL))], [true, false]);
});
