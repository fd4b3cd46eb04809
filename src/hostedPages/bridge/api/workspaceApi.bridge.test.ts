/*
 * Exercises the API of hosted pages from both of its sides. A test loads a new bridge, calls
 * members as a page would, and plays the main process through `main.answer`, which answers calls,
 * and `push`, which sends messages. `takeMessages` returns what the bridge has sent, as lists of a
 * channel and its arguments, and empties that store, so tests have to call it in step with their
 * actions.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { loadWorkspaceBridge, PAGE_ROOT, settle } from "../../../testing/testBridge.ts";

const CALL_ID = "0f8fad5b-d9cb-469f-a165-70867728950e";
const RING = { meeting_hash: "m", kind: "call", caller_name: "Ana", expires_at: 1 };
const MEETING = { meetingHash: "m", title: null };
const CLIP = { mimeType: "video/webm", durationMs: 1, source: "screen" };
const BYTES = new Uint8Array([1]);

function fail(): never {
  throw new Error("The handler failed");
}

/** Returns a callback, and the argument lists that it has been called with. */
function record(): [(...args: unknown[]) => void, unknown[][]] {
  const calls: unknown[][] = [];
  // The clone keeps the arguments as they were at the call, and gives objects from the page's
  // realm this realm's prototypes, which strict `deepEqual` compares. The returned array is live,
  // so later calls show up in it.
  return [(...args) => void calls.push(structuredClone(args)), calls];
}

test("tells the page what this system supports", () => {
  const windows = (version: string) => ({ platform: "win32", getSystemVersion: () => version });
  const linux = (env: object, ozone?: string) => ({
    platform: "linux",
    env,
    argv: ozone ? [`--zorbel-ozone-platform=${ozone}`] : [],
  });
  // Pairs what differs from the default process with the features expected. `{}` expects
  // `neverAsked`, which exists on macOS alone, so the default platform is "darwin". "10.0" lacks a
  // build number and gets no overlay. On Linux, the command-line switch takes away the overlay,
  // while the session's variables take away computer control, even when spelled "Wayland".
  const cases: [object, string][] = [
    [{}, "calls neverAsked notificationSettings overlay overlayCaptured control"],
    [{ mas: true }, "calls neverAsked notificationSettings overlay overlayCaptured"],
    [windows("10.0.19041"), "calls notificationSettings overlay control"],
    [windows("10.0.18363"), "calls notificationSettings control"],
    [windows("10.0"), "calls notificationSettings control"],
    [linux({}), "overlay overlayCaptured control"],
    [linux({}, "wayland"), "control"],
    [linux({ WAYLAND_DISPLAY: "wayland-0" }), "overlay overlayCaptured"],
    [linux({ XDG_SESSION_TYPE: "Wayland" }), "overlay overlayCaptured"],
  ];
  for (const [process, expected] of cases) {
    const { api } = loadWorkspaceBridge({ process });
    // Two of these need `in`, as the page looks at whether the member exists: one that is present
    // but `undefined` would still count.
    const features = {
      calls: api.capabilities.includes("call-island-v1"),
      neverAsked: "getMediaAccessNeverAsked" in api,
      notificationSettings: "openNotificationSettings" in api,
      overlay: api.supportsClipCameraOverlay,
      overlayCaptured: api.clipCameraOverlayIncludedInCapture,
      control: api.supportsComputerControl,
    };
    const supported = Object.entries(features).flatMap(([name, isSupported]) => (isSupported ? [name] : []));
    assert.equal(supported.join(" "), expected, JSON.stringify(process));
  }
});

test("members that never reject unwrap the answer, and fall back on bad arguments or a failure", async () => {
  const { api, main, takeMessages } = loadWorkspaceBridge();
  const accepted = { accepted: true };
  const take = { ...CLIP, takeId: "take-0001", chunkCount: 1, bytes: BYTES };
  // `bad` is null for members without arguments. `result` is what the page gets for `answer`, and
  // the last value is what it gets after bad arguments or a failure.
  type Case = [string, good: unknown[], bad: unknown[] | null, answer: unknown, result: unknown, unknown];
  const cases: Case[] = [
    ["setScreenCaptureSourceKind", ["window", true], ["tab"], accepted, true, false],
    ["setScreenCapturePurpose", ["clip"], ["film"], accepted, true, false],
    ["setClipRecordingState", [{ status: "paused", elapsedMs: 0 }], [{}], accepted, true, false],
    ["setClipCameraOverlay", [null], [{ position: { x: 2, y: 0 } }], accepted, true, false],
    ["setIncomingCall", [RING, CALL_ID], [RING, "no-uuid"], accepted, true, false],
    ["stopTranscription", [], null, accepted, true, false],
    ["appendClipSpoolChunk", ["take-0001", 0, BYTES, CLIP], ["take", 0, BYTES, CLIP], true, true, false],
    ["takeRecoveredClip", [], null, take, take, null],
    [
      "startTranscription",
      [MEETING],
      [{ meetingHash: "m".repeat(32) }],
      { result: "busy" },
      "busy",
      "unavailable",
    ],
    ["setTranscribableMeeting", [MEETING], [7], accepted, undefined, undefined],
    ["setActiveCall", [{ meetingHash: "m" }], ["call"], accepted, undefined, undefined],
  ];
  for (const [member, good, bad, answer, result, fallback] of cases) {
    main.answer = () => answer;
    assert.deepEqual(structuredClone(await api[member](...good)), result, member);
    assert.deepEqual(takeMessages()[0]?.slice(1), good, member);
    // The array is filled from left to right, so `takeMessages` runs after the call has settled.
    // Its empty result shows that nothing was sent.
    if (bad) assert.deepEqual([await api[member](...bad), takeMessages()], [fallback, []], member);
    // The loop assigns to `main.answer` itself, so the good arguments meet first a handler that
    // throws, then an answer of `undefined`.
    for (main.answer of [fail, () => undefined]) {
      assert.equal(await api[member](...good), fallback, member);
    }
    // The next member's check reads the first message, which would otherwise be one of these
    // failed attempts.
    takeMessages();
  }
});

test("the other members reject arguments outside the contract without sending them", async () => {
  const { api, takeMessages } = loadWorkspaceBridge();
  const cases = [
    ["openUrlInNewTab", "file:///etc/passwd", "server-view/open-url-in-new-tab"],
    ["openUrlInNewTab", "https://ana@there.example/", "server-view/open-url-in-new-tab"],
    ["moveLiveSessionToTab", "mailto:ana@there.example", "server-view/move-live-session-to-tab"],
    ["prepareOutgoingCall", "fax", "outgoing-call/prepare"],
    ["setClipUnsavedState", "yes", "clip/set-unsaved-state"],
    ["requestComputerControl", { action: "format_disk" }, "computer-control/execute"],
  ] as const;
  for (const [member, argument, channel] of cases) {
    // The call runs before `assert.rejects` does, so a member that threw instead of returning a
    // rejected promise would fail the test.
    await assert.rejects(api[member](argument), { message: `Invalid IPC arguments for ${channel}` });
  }
  assert.deepEqual(takeMessages(), []);
});

test("shortens a caller's name instead of dropping the call", async () => {
  const { api, takeMessages } = loadWorkspaceBridge();
  await api.setIncomingCall({ ...RING, caller_name: "a".repeat(300) });
  assert.deepEqual(takeMessages(), [["incoming-call/set", { ...RING, caller_name: "a".repeat(200) }]]);
});

test("forwards only badges that the side bar can show", () => {
  const { api, takeMessages } = loadWorkspaceBridge();
  // 12,345 is capped at 9999, while "•", `undefined` and 0 go through as they are. The last four
  // values send nothing at all.
  for (const badge of [12_345, "•", undefined, 0, -1, 2.5, "3", null]) api.setBadge(badge);
  assert.deepEqual(
    takeMessages(),
    [9999, "•", undefined, 0].map((badge) => [
      "action-bus/action-forwarded",
      { type: "workspace-view/unread-changed", payload: { url: PAGE_ROOT, badge } },
    ]),
  );
});

test("holds back 'logged out' for two seconds, unless the page asks for it at once", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { api, takeMessages } = loadWorkspaceBridge();
  // The steps share one clock and build on each other. Step 1 cancels the `false` waiting since
  // step 0. Step 3 comes 1000 ms after step 2 and waits 1000 more: "yes" does not count as
  // `immediate`, and repeating `false` does not restart the wait, so one `false` leaves at 2000.
  // The string in step 4 is ignored. Step 5 ends 1 ms early, and step 6 sends a single `false`, so
  // the waiting one was dropped.
  const steps: [args: unknown[], thenWait: number, forwarded: boolean[]][] = [
    [[false], 1000, []],
    [[true], 5000, [true]],
    [[false], 1000, []],
    [[false, { immediate: "yes" }], 1000, [false]],
    [["false"], 5000, []],
    [[false], 1999, []],
    [[false, { immediate: true }], 5000, [false]],
  ];
  for (const [index, [args, wait, forwarded]] of steps.entries()) {
    api.setUserLoggedIn(...args);
    t.mock.timers.tick(wait);
    const actions = takeMessages() as [string, { payload: { userLoggedIn: boolean } }][];
    assert.deepEqual(
      actions.map(([, { payload }]) => payload.userLoggedIn),
      forwarded,
      `step ${index}`,
    );
  }
});

test("a clipboard write leaves the page only while it is visible, focused and activated", async () => {
  const spoilers: ((window: ReturnType<typeof loadWorkspaceBridge>["window"]) => unknown)[] = [
    ({ navigator }) => Object.assign(navigator.userActivation, { isActive: false }),
    ({ document }) => Object.assign(document, { visibilityState: "hidden" }),
    ({ document }) => Object.assign(document, { hasFocus: () => false }),
  ];
  for (const spoil of spoilers) {
    // Spoiling changes the window for good, hence a new bridge for each condition.
    const { api, window, takeMessages } = loadWorkspaceBridge({ answer: () => true });
    assert.equal(await api.writeTextToClipboard("text"), true);
    // The window is still focused here: text of 1,000,001 characters is refused with the same
    // message.
    await assert.rejects(api.writeTextToClipboard("a".repeat(1_000_001)), /require a focused workspace/);
    spoil(window);
    await assert.rejects(api.writeTextToClipboard("text"), /require a focused workspace/);
    assert.equal(takeMessages().length, 1);
  }
});

test("subscriptions pass on well-formed messages until they are removed", () => {
  const { api, push } = loadWorkspaceBridge();
  // The lists after `good` must not reach the callback. The deep link's second argument is
  // `undefined` because no code verifier came before it.
  const cases: [string, channel: string, good: unknown[], ...bad: unknown[][]][] = [
    ["onClipRecordingCommand", "clip-recording/command", ["pause"], ["rewind"]],
    [
      "onClipCameraOverlayPosition",
      "clip-camera-overlay/position",
      [{ x: 0, y: 1 }],
      [{ x: 2, y: 0 }],
      [null],
    ],
    ["onCallCommand", "call-island/page-command", ["leave"], ["hold"]],
    [
      "onIncomingCallAction",
      "incoming-call/action",
      ["accept", "m", CALL_ID],
      ["snooze", "m"],
      ["accept", "m", "!"],
    ],
    ["onIntegrationOAuthDeepLink", "integration-oauth/deep-link", ["link", undefined], [7]],
    ["onOpenClipRecorder", "clip-recorder/open", []],
  ];
  for (const [member, channel, good, ...bad] of cases) {
    const [callback, calls] = record();
    const unsubscribe = api[member](callback);
    // Bad messages go first, so one that slipped through would stand before the good one in
    // `calls`. The push after `unsubscribe` must add nothing.
    for (const args of [...bad, good]) push(channel, ...args);
    assert.equal(unsubscribe(), undefined);
    push(channel, ...good);
    assert.deepEqual(calls, [good], member);
  }
});

test("each recorder subscriber acknowledges, even if another one throws", () => {
  const { api, push, takeMessages } = loadWorkspaceBridge();
  // The error must neither reach `push` nor keep the second subscriber from running, and this
  // subscriber's own acknowledgement is still sent.
  api.onOpenClipRecorder(fail);
  api.onOpenClipRecorder(() => {});
  push("clip-recorder/open");
  assert.deepEqual(takeMessages(), [["clip-recorder/open-ack"], ["clip-recorder/open-ack"]]);
});

test("hands over an integration's code verifier once, with the link that follows it", () => {
  const { api, push } = loadWorkspaceBridge();
  const [callback, calls] = record();
  api.onIntegrationOAuthDeepLink(callback);
  // The verifier comes on a channel of its own and is kept until a link takes it, so the second
  // link gets `undefined`.
  push("integration-oauth/code-verifier", "secret");
  push("integration-oauth/deep-link", "first");
  push("integration-oauth/deep-link", "second");
  assert.deepEqual(calls, [
    ["first", "secret"],
    ["second", undefined],
  ]);
});

test("a transcription subscriber gets the newest state exactly once", async () => {
  const { api, main, push } = loadWorkspaceBridge();
  const [answered, pushed] = [{ status: "starting" }, { status: "streaming" }];
  // `meanwhile` runs after subscribing but before the answer arrives, which `settle` waits for.
  // Unsubscribing at the end keeps later pushes away from this callback.
  async function subscribe(meanwhile: (unsubscribe: () => void) => unknown = () => {}) {
    const [callback, calls] = record();
    const unsubscribe = api.onTranscriptionState(callback);
    meanwhile(unsubscribe);
    await settle();
    unsubscribe();
    return calls.flat();
  }
  main.answer = () => answered;
  assert.deepEqual(await subscribe(), [answered]);
  assert.deepEqual(await subscribe((unsubscribe) => unsubscribe()), []);
  // The pushed state is newer than the answer still under way, so that answer is dropped.
  assert.deepEqual(await subscribe(() => push("external-meeting/state", pushed)), [pushed]);
  main.answer = fail;
  // When the question fails, the subscriber gets the state that was pushed last, in the step
  // before.
  assert.deepEqual(await subscribe(), [pushed]);
  // A malformed state is passed on as null, and the older state does not follow it.
  assert.deepEqual(await subscribe(() => push("external-meeting/state", "nonsense")), [null]);
});

test("computer control follows the main process where it is supported, and answers by itself elsewhere", async () => {
  const supported = loadWorkspaceBridge();
  const [callback, calls] = record();
  const id = supported.api.subscribeComputerControlStatus(callback);
  supported.push("computer-control/status-changed", { armed: true });
  supported.api.unsubscribeComputerControlStatus(id);
  supported.push("computer-control/status-changed", { armed: false });
  // `splice` empties the record while reading it, so the second half can use the same callback.
  assert.deepEqual(calls.splice(0), [[{ armed: true }]]);

  // Here the bridge answers without the main process: it numbers the subscription itself, calls
  // nobody back on subscribing, and hands the same status to the caller and the subscriber once
  // access is requested.
  const { api, takeMessages } = loadWorkspaceBridge({ process: { mas: true } });
  assert.equal(api.subscribeComputerControlStatus(callback), "computer-control-1");
  assert.equal(calls.length, 0);
  const { success, error, status } = structuredClone(await api.requestComputerControlAccess());
  assert.equal(error, "Computer control is unavailable in the Mac App Store version of Zorbel.");
  assert.deepEqual(
    [success, status.platformSupported, calls, takeMessages()],
    [false, false, [[status]], []],
  );
});
