/*
 * Makes takes fail, at the start or while streaming, and checks what the user sees and what
 * becomes of the meeting. The tables describe one failure per row, produced through the capture's
 * answers, the service's refusals or the state of the computer. The later tests follow a meeting
 * that is held for "Try again" until it is resumed or closed. Starts depend on a test clock, so
 * `manualStart` runs alongside `advance` instead of being awaited first.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { controls } from "../../../runtime/shell/controls.ts";
import { startTestTranscriber } from "../../testing/media/testTranscriber.ts";

type Transcriber = Awaited<ReturnType<typeof startTestTranscriber>>;

/**
 * Names an existing meeting by its hash. A start with it requests `weekly/detail` and
 * `weekly/start`, where other tests get a new meeting, `new1`.
 */
const WEEKLY = { platform: "External Meeting", processName: "manual", zorbelMeetingHash: "weekly" };

const CONNECTION =
  "Zorbel couldn’t connect to the transcription service. Check your connection and try again.";
const WORKSPACE = "Open a Zorbel workspace and sign in to a stable account, then try again.";

/**
 * Only the named step is rejected; other calls get `false`. The rejection is made when the step is
 * reached, and it recurs on each retry until a test replaces `answer`.
 */
const failCapture = (step: string, message: string) => (zorbel: Transcriber) => {
  zorbel.capture.answer = (call) => call === step && Promise.reject(new Error(message));
};
/**
 * Refuses only the requests that mention external transcription. Each one gets a fresh `Response`,
 * so repeated attempts are refused as well.
 */
const refuseCreation = (status: number) => (zorbel: Transcriber) => {
  zorbel.service.refuse = (request) =>
    request.includes("external-transcription") ? new Response(null, { status }) : undefined;
};

interface Failure {
  readonly name: string;
  readonly platform?: NodeJS.Platform;
  readonly version?: string;
  /**
   * Runs once the transcriber exists and before the start. The test awaits it, so it may be
   * asynchronous.
   */
  readonly prepare: (zorbel: Transcriber) => unknown;
  /** The sentence on the card "Transcription Failed". */
  readonly sentence: string;
  readonly button?: string;
  /**
   * Milliseconds that pass on the test clock while the start is pending. The connection failures
   * need 45 s before their card is checked.
   */
  readonly advance?: number;
}

const failures: Failure[] = [
  {
    name: "the computer is locked",
    prepare: () => controls.power.setIdleState("locked"),
    sentence: "Unlock your computer, then try starting transcription again.",
  },
  { name: "no workspace is signed in", prepare: ({ signIn }) => signIn("", []), sentence: WORKSPACE },
  {
    name: "the capture page hangs",
    prepare: failCapture(
      "prepare",
      "Audio capture prepare timed out; check capture permissions and try again",
    ),
    sentence:
      "Audio capture did not finish starting. Check Zorbel’s microphone and recording permissions in your system settings, then try again.",
  },
  {
    name: "there is no microphone",
    prepare: failCapture("prepare", "NotFoundError: Requested device not found"),
    sentence:
      "Zorbel couldn’t find a microphone. Connect one, or check your sound input settings, then try again.",
  },
  {
    name: "the microphone is in use on a Mac",
    prepare: failCapture("prepare", "NotReadableError: Could not start audio source"),
    sentence:
      "Zorbel could not start the microphone. Close other apps using it, check its connection, or choose another microphone.",
  },
  {
    name: "the sound of the computer cannot be recorded on Windows",
    platform: "win32",
    prepare: failCapture("prepare", "system: NotAllowedError: Permission denied"),
    sentence: "Zorbel could not capture system audio. Check your audio output and try again.",
  },
  { name: "the account has lost its session", prepare: ({ signIn }) => signIn(""), sentence: WORKSPACE },
  {
    name: "the service refuses to create the meeting",
    prepare: refuseCreation(422),
    sentence:
      "Zorbel’s server rejected the transcription request (HTTP 422). Please try again or contact support.",
  },
  {
    name: "the service cannot create the meeting",
    prepare: refuseCreation(500),
    sentence: CONNECTION,
    advance: 45_000,
  },
  {
    name: "the service cannot be reached",
    // Rejects every request instead of answering it, with the error of an aborted fetch. No HTTP
    // status exists here, yet the sentence is the same as for status 500.
    prepare: ({ service }) => {
      service.refuse = () => Promise.reject(new DOMException("This operation was aborted", "AbortError"));
    },
    sentence: CONNECTION,
    advance: 45_000,
  },
  {
    name: "the user may not transcribe the meeting",
    prepare: failCapture("start", "mic: transcription integrity stopped (FORBIDDEN)"),
    sentence: "Only the meeting’s attendees can transcribe it. Ask its organizer to add you.",
    button: "OK",
  },
];

for (const { name, platform, version, prepare, sentence, button = "Try again", advance } of failures) {
  test(`says what to do if ${name}`, async (t) => {
    const zorbel = await startTestTranscriber(t, platform, version);
    await prepare(zorbel);
    // Kept as a promise and awaited only after the clock has moved, because the start may be
    // waiting for that time to pass.
    const started = zorbel.requests.manualStart();
    await zorbel.advance(advance);
    await started;
    assert.deepEqual(zorbel.readCards(), [`Transcription Failed | ${sentence} | ${button}`]);
    assert.equal(zorbel.readState().status, "idle");
    // Tells whether the failure came after a meeting had been created. The check works both ways:
    // such a meeting must be closed and its tab removed, and without one no close may be sent.
    const hasMeeting = zorbel.events.includes("capturing");
    assert.equal(zorbel.events.includes("POST new1/close"), hasMeeting);
    if (hasMeeting) assert.ok(zorbel.events.includes("tab/removed"));
  });
}

/**
 * Denied permissions lead to a dialog instead of a card. The last value is only the end of the
 * address that is opened, which is why the test compares with `endsWith`.
 */
const dialogs: [platform: NodeJS.Platform, version: string, error: string, detail: RegExp, url: string][] = [
  ["darwin", "15.1", "NotAllowedError: Permission denied", /^Allow microphone access/, "Privacy_Microphone"],
  [
    "darwin",
    "15.1",
    "system: NotAllowedError: Permission denied",
    /^Open System Settings/,
    "Privacy_AudioCapture",
  ],
  ["win32", "10.0.26100", "NotReadableError", /^Windows did not let/, "ms-settings:privacy-microphone"],
];

for (const [platform, version, error, detail, settingsPage] of dialogs) {
  test(`offers ${settingsPage} on ${platform}`, async (t) => {
    const zorbel = await startTestTranscriber(t, platform, version);
    failCapture("prepare", error)(zorbel);
    await Promise.all([zorbel.requests.manualStart(), zorbel.advance()]);
    // Gives the dialog time to open after the start has settled.
    await zorbel.advance();
    const [box] = controls.messageBoxes.list();
    assert.deepEqual(
      [box?.title, box?.message],
      ["Transcription Failed", "Zorbel couldn’t start transcribing."],
    );
    assert.match(box!.detail, detail);
    controls.messageBoxes.answer(box!.id, { button: "Open Settings" });
    await zorbel.advance();
    assert.ok(controls.systemShell.readOpenedUrls().at(-1)!.endsWith(settingsPage));
    // The dialog replaces the card, so the user is not told twice.
    assert.deepEqual(zorbel.readCards(), []);
  });
}

test("a permission dialog that is still open does not hide the problem of the next take", async (t) => {
  const zorbel = await startTestTranscriber(t);
  failCapture("prepare", "NotAllowedError: Permission denied")(zorbel);
  await Promise.all([zorbel.requests.manualStart(), zorbel.advance()]);
  await zorbel.advance();
  const [box] = controls.messageBoxes.list();
  // Lifts the failure, so that the next take can reach streaming while the first dialog is still
  // open.
  zorbel.capture.answer = () => undefined;
  await zorbel.startStreaming();
  zorbel.capture.callbacks!.onError("mic: unacknowledged transcription audio exceeded 30s");
  await zorbel.advance();
  assert.match(zorbel.readCards().join(), /^Transcription Stopped \| .* \| Try again$/);

  // Answers the old dialog late and without choosing a button. This must not release the meeting
  // that the newer card holds; only dismissing that card does.
  controls.messageBoxes.answer(box!.id, {});
  await zorbel.advance();
  assert.equal(zorbel.events.includes("POST new1/close"), false, "the meeting is held for another try");
  await zorbel.answerCard("dismiss");
  assert.ok(zorbel.events.includes("POST new1/close"));
});

test("does not ask for Screen Recording twice on an old macOS", async (t) => {
  const zorbel = await startTestTranscriber(t, "darwin", "13.6");
  controls.preferences.setMediaAccess("screen", "denied");
  const started = zorbel.requests.manualStart();
  await zorbel.advance(2000);
  const [box] = controls.messageBoxes.list();
  // After this answer the start fails with a card. The empty list below shows that no second
  // dialog followed.
  controls.messageBoxes.answer(box!.id, {});
  await zorbel.advance();
  await started;
  assert.deepEqual(controls.messageBoxes.list(), []);
  assert.match(zorbel.readCards()[0]!, /Allow Screen Recording for Zorbel .* \| Try again/);
});

test("shows one problem at a time, and the same one only once a minute", async (t) => {
  const zorbel = await startTestTranscriber(t);
  failCapture("prepare", "NotFoundError")(zorbel);
  const fail = () => Promise.all([zorbel.requests.manualStart(), zorbel.advance()]);
  // Two equal failures in a row leave one card. After it is dismissed, the same failure at 59 s
  // shows nothing, and one second later, when the minute is over, it shows a card again.
  await fail();
  await fail();
  assert.equal(zorbel.readCards().length, 1);
  await zorbel.answerCard("dismiss");
  await zorbel.advance(59_000);
  await fail();
  assert.deepEqual(zorbel.readCards(), []);
  await zorbel.advance(1000);
  await fail();
  assert.equal(zorbel.readCards().length, 1);
  // The capture still fails, so the retry fails too. Its card appears although the minute has only
  // just begun, because the user has asked for this attempt.
  await zorbel.answerCard("primary");
  assert.equal(zorbel.readCards().length, 1, "the failure of a retry is shown at once");
});

test("Try again continues in the meeting that the failed take had started", async (t) => {
  const zorbel = await startTestTranscriber(t);
  zorbel.orchestrator.start();
  // Fails at `start`, when the meeting has already been opened at the service. That leaves
  // something to hold for the retry.
  failCapture("start", "mic: transcription service did not become ready within 30s")(zorbel);
  const fail = () => Promise.all([zorbel.requests.manualStart({ meeting: WEEKLY }), zorbel.advance()]);
  // Keeps only the requests to the service. Each reading covers what was added since the previous
  // one, so an empty list means that nothing new was sent.
  const takeRequests = () => zorbel.takeEvents().filter((event) => /^(GET|POST)/.test(event));
  await fail();
  assert.deepEqual(takeRequests(), ["GET weekly/detail", "POST weekly/start"]);
  await zorbel.answerCard("primary");
  // The retry has failed as well, but it has neither fetched, started nor closed the meeting
  // again.
  assert.deepEqual(takeRequests(), [], "the meeting is held again");
  zorbel.capture.answer = () => undefined;
  await zorbel.answerCard("primary");
  assert.equal(zorbel.readState().status, "streaming");
  // The successful retry streams into the held meeting without a new start request. The single
  // close follows when the user stops.
  assert.deepEqual(takeRequests(), []);
  await Promise.all([zorbel.orchestrator.stopTranscription("toolbar-stop-click"), zorbel.advance()]);
  assert.deepEqual(takeRequests(), ["POST weekly/close"]);
});

test("a take that the user starts anew closes the card, and shows the same failure at once", async (t) => {
  const zorbel = await startTestTranscriber(t);
  zorbel.orchestrator.start();
  // Starts a take, checks that it streams with no card left over, and then breaks it. In the
  // second round the empty list proves that the new start has removed the first card.
  async function startAndInterrupt(): Promise<void> {
    await Promise.all([zorbel.requests.manualStart(), zorbel.advance()]);
    await zorbel.advance();
    assert.deepEqual([zorbel.readState().status, zorbel.readCards()], ["streaming", []]);
    zorbel.capture.callbacks!.onError("mic: unacknowledged transcription audio exceeded 30s");
    await zorbel.advance();
    assert.match(zorbel.readCards().join(), /^Transcription Stopped \| .* \| Try again$/);
  }
  await startAndInterrupt();
  await startAndInterrupt();
  // A new start is not a retry, so it gives up the meeting that was held for the first take.
  assert.ok(zorbel.events.includes("POST new1/close"), "the first meeting is no longer held");
});

/**
 * The ways in which a held meeting is given up. The interrupted take belongs to "ada", so signing
 * out that account has to release it.
 */
const releases: [name: string, act: (zorbel: Transcriber) => unknown][] = [
  ["the card is closed", ({ answerCard }) => answerCard("dismiss")],
  ["the card expires", ({ advance }) => advance(46_000)],
  ["its account signs out", ({ orchestrator }) => orchestrator.closeMeetingsForAccounts(["ada"])],
  ["its workspace is removed", ({ signIn, workspaces }) => signIn("", [workspaces[1]])],
  ["the application quits", ({ orchestrator }) => orchestrator.prepareForShutdown()],
];

for (const [name, act] of releases) {
  test(`closes the held meeting when ${name}`, async (t) => {
    const zorbel = await startTestTranscriber(t);
    zorbel.orchestrator.start();
    await zorbel.startStreaming();
    zorbel.capture.callbacks!.onError("mic: unacknowledged transcription audio exceeded 30s");
    await zorbel.advance();
    assert.match(zorbel.readCards()[0]!, /^Transcription Stopped \| .* \| Try again$/);
    assert.equal(zorbel.events.includes("POST new1/close"), false);
    // Signing out another account must leave the held meeting and its card alone.
    await zorbel.orchestrator.closeMeetingsForAccounts(["grace"]);
    assert.equal(zorbel.readCards().length, 1);

    await Promise.all([act(zorbel), zorbel.advance()]);
    await zorbel.advance();
    // Counts the requests, because two paths that both release the meeting must not close it
    // twice.
    assert.equal(zorbel.events.filter((event) => event === "POST new1/close").length, 1);
    if (name !== "the application quits") assert.deepEqual(zorbel.readCards(), []);
  });
}
