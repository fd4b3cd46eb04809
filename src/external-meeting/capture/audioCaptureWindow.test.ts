/*
 * Runs the capture window against a fake Electron, with the test playing the hidden page. `open`
 * creates the capture and its helpers, `load` completes the page's loading, `answer` resolves the
 * script that the main process ran last, and `send` emits the page's messages. Timeouts are mocked
 * and pass only through `tick`, while `settle` lets pending promises run between steps. Callbacks
 * are collected as strings in `events`, so that a test can check both what was reported and what
 * was held back.
 */
import assert from "node:assert/strict";
import { mock, type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { BaseWindow, desktopCapturer, type Streams, session, type WebFrameMain } from "electron";
import { controls } from "../../../runtime/shell/controls.ts";
import { freshModules } from "../../testing/freshModules.ts";
import type { FakeWebContents } from "../../testing/testElectron.ts";

const load = freshModules(import.meta.url, {
  electron: import.meta.resolve("../../testing/testElectron.ts"),
});
const { AudioCaptureWindow } =
  await load<typeof import("./audioCaptureWindow.ts")>("./audioCaptureWindow.ts");

for (const level of ["warn", "error"] as const) mock.method(console, level, () => {});

const MICROPHONE = { micDeviceId: null, micLabel: null };
const START = { ...MICROPHONE, wsBaseUrl: "wss://a.test", meetingHash: "m", accessToken: "t", userId: 1 };
const CANCELLED = { name: "AbortError", message: "Audio capture startup was cancelled" };

function open(t: TestContext) {
  // `setImmediate` is left out, so `settle` still works while the time limits stand still.
  t.mock.timers.enable({ apis: ["setTimeout", "setInterval"] });
  const events: string[] = [];
  const capture = new AudioCaptureWindow({
    onAuthExpired: () => events.push("auth expired"),
  });
  const getWindows = () => BaseWindow.getAllWindows();
  const getPage = () => (getWindows()[0] as unknown as { webContents: FakeWebContents }).webContents;
  // `getPage` takes the first window there is, so one left over from an earlier test would be
  // mistaken for this test's page.
  t.after(() => {
    for (const window of getWindows()) window.destroy();
  });
  return {
    capture,
    events,
    getWindows,
    getPage,
    start: () =>
      capture.start(START, {
        onError: (message) => events.push(message),
        onStatus: (...status) => events.push(status.join(" ")),
      }),
    /** Lets the page load. */
    async load() {
      // The window is created only after `start` or `prepare` has got past its earlier waits, such
      // as the stop of a previous page.
      await settle();
      const page = getPage();
      Object.assign(page.mainFrame, { processId: 1, frameToken: "main" });
      page.loads[0]!.resolve(undefined);
      // Lets the capture go on from loading to its `prepare` or `start` script, which `answer`
      // then expects to find.
      await settle();
      return page;
    },
    // Messages are accepted only from the page's own main frame, hence the sender.
    send: (channel: string, ...args: unknown[]) =>
      getPage().ipc.emit(channel, { sender: getPage(), senderFrame: getPage().mainFrame }, ...args),
    tick: (milliseconds: number) => t.mock.timers.tick(milliseconds),
  };
}

/** Answers the page's latest script. */
function answer({ scripts }: FakeWebContents, call: string, value: unknown = undefined): void {
  const script = scripts.at(-1)!;
  // Fails at once if the capture is at another step than the test assumes, instead of resolving
  // the wrong script.
  assert.ok(script.text.includes(`audioCapture.${call}`), script.text);
  script.resolve(value);
}

test("starts in the prepared page and passes its messages on", async (t) => {
  const { capture, events, getWindows, load, start, send } = open(t);
  const prepared = capture.prepare(MICROPHONE);
  const page = await load();
  const fallback = { chosenLabel: "Desk", reason: "missing" };
  answer(page, "prepare", { ok: true, value: { label: " Built-in ", fallback } });
  assert.deepEqual(await prepared, { label: "Built-in", fallback });
  assert.ok(capture.isReadyToStart());
  // The capture window is visible to Electron but must not be offered in the app's list of
  // windows.
  assert.deepEqual(controls.menus.readWindowList(), []);

  const started = start();
  await settle();
  send("external-meeting/capture-status", "mic", "connected");
  answer(page, "start", { ok: true });
  await started;
  send("external-meeting/auth-expired");
  send("external-meeting/capture-error", "mic: lost");
  // One window and one load: `start` took over the prepared page.
  assert.deepEqual([getWindows().length, page.loads.length], [1, 1]);
  assert.deepEqual(events, ["mic connected", "auth expired", "mic: lost"]);

  const stopped = capture.stop();
  // The second call joins the stop in progress, so its limit of 1 ms has no effect.
  assert.equal(capture.stop(1), stopped);
  // Stopping has already dropped the callbacks, so this status is not passed on and `events` stays
  // at three.
  send("external-meeting/capture-status", "mic", "draining");
  answer(page, "stop");
  await stopped;
  assert.deepEqual([getWindows().length, events.length], [0, 3]);
  await capture.stop();
});

test("of the calls that wait for the same stop, only the last one counts", async (t) => {
  const { capture, load, start, getWindows } = open(t);
  const first = start();
  const page = await load();
  answer(page, "start", { ok: true });
  await first;
  // Both starts wait for the same stop of the running page. When it ends, this one finds that a
  // later call has replaced it. The rejection is expected before it happens, so that it is never
  // unhandled.
  const superseded = assert.rejects(start(), CANCELLED);
  const last = start();
  answer(page, "stop");
  await superseded;
  const next = await load();
  answer(next, "start", { ok: true });
  await last;
  assert.equal(getWindows().length, 1);

  const stopped = assert.rejects(start(), CANCELLED);
  // Here the later call is a stop, so the waiting start must not open a new window.
  void capture.stop();
  answer(next, "stop");
  await stopped;
  assert.deepEqual(getWindows(), []);
});

test("an error that the page reports while starting fails the start", async (t) => {
  const { load, start, send, events, getWindows } = open(t);
  const started = start();
  const page = await load();
  send("external-meeting/capture-error", "mic: refused");
  // The page claims success, but the error that it sent before counts. It is kept for the
  // rejection and does not reach `onError`, so `events` stays empty.
  answer(page, "start", { ok: true });
  const failed = assert.rejects(started, { message: "mic: refused" });
  await settle();
  answer(page, "stop");
  await failed;
  assert.deepEqual([events, getWindows()], [[], []]);
});

for (const phase of ["loading", "starting"]) {
  test(`stopping while the page is ${phase} cancels the start and leaves no window`, async (t) => {
    const { capture, load, start, getPage, getWindows } = open(t);
    const started = assert.rejects(start(), CANCELLED);
    if (phase === "starting") await load();
    else await settle();
    const stopped = capture.stop();
    const page = getPage();
    // Needed only in the loading phase; in the other, `load` has resolved it already.
    page.loads[0]!.resolve(undefined);
    answer(page, "stop");
    await Promise.all([stopped, started]);
    assert.deepEqual(getWindows(), []);
  });
}

test("a new start takes the place of one that is still waiting", async (t) => {
  const { load, start, getPage } = open(t);
  const first = assert.rejects(start(), CANCELLED);
  const page = await load();
  const second = start();
  answer(page, "stop");
  await first;
  const next = await load();
  // A page is reused only after `prepare`. One that was starting is drained and replaced.
  assert.notEqual(next, page);
  answer(next, "start", { ok: true });
  await second;
  assert.equal(getPage(), next);
});

test("gives each step a limited time, and closes the window all the same", async (t) => {
  const { capture, load, start, tick, getWindows } = open(t);
  const late = assert.rejects(start(), {
    message: "Audio capture start timed out; check capture permissions and try again",
  });
  await load();
  tick(45_000);
  // The start has now timed out and asked the page to stop. This lets the second limit begin
  // before the clock moves on.
  await settle();
  // The stop goes unanswered too, so the start fails only after 45 + 35 seconds. It still rejects
  // with its own error, not with that of the stop.
  tick(35_000);
  await late;
  assert.deepEqual(getWindows(), []);

  const started = start();
  answer(await load(), "start", { ok: true });
  await started;
  const rotated = assert.rejects(capture.reauthenticate("second"), {
    message: "Audio capture did not accept the refreshed transcription token",
  });
  tick(35_000);
  await rotated;
  // The given 20 seconds replace the default of 35. The stop rejects because audio may be lost,
  // yet the window is gone.
  const stopped = assert.rejects(capture.stop(20_000), {
    message: "Audio capture PCM tail did not finish its bounded drain.",
  });
  tick(20_000);
  await stopped;
  assert.deepEqual(getWindows(), []);
});

test("reports one failure of the running page, and a hang only after 15 seconds", async (t) => {
  const { load, start, tick, events, getWindows, getPage } = open(t);
  const started = start();
  answer(await load(), "start", { ok: true });
  await started;
  const [window] = getWindows();
  window!.emit("unresponsive" as never);
  tick(14_999);
  // One millisecond before the limit, this cancels the timer, so the next 15 seconds pass without
  // a report.
  window!.emit("responsive" as never);
  tick(15_000);
  assert.deepEqual(events, []);
  window!.emit("unresponsive" as never);
  tick(15_000);
  // The crash and the closing that follow are failures as well, but the hang has already been
  // reported for this start.
  getPage().emitRenderProcessGone("crashed");
  window!.destroy();
  assert.deepEqual(events, ["Audio capture became unresponsive; transcription integrity stopped."]);
});

test("a start without system audio fails with the reason for the user", async (t) => {
  let request!: (details: object, respond: (streams: Streams | null) => void) => void;
  const captureSession = session.fromPartition("persist:audio-capture");
  t.mock.method(captureSession, "setDisplayMediaRequestHandler", (handler: never) => {
    // Stopping clears the handler with null, which must not overwrite the one that the test calls.
    if (handler) request = handler;
  });
  const screens = t.mock.method(desktopCapturer, "getSources", async () => [] as unknown[] as never);
  const { load, start } = open(t);

  // Turns the handler's callback into a promise. A result of null means that the request was
  // refused.
  const ask = async (details: object): Promise<Streams | null> =>
    new Promise((resolve) => request({ audioRequested: true, videoRequested: true, ...details }, resolve));
  const starting = start();
  const page = await load();
  const frame = page.mainFrame as unknown as WebFrameMain;
  screens.mock.mockImplementation(async () => [{ id: "screen:0:0", display_id: "1" }] as never);
  assert.deepEqual(await ask({ frame }), { video: { id: "screen:0:0", display_id: "1" }, audio: "loopback" });
  screens.mock.mockImplementation(async () => []);
  assert.equal(await ask({ frame }), null);
  // Only the first refusal is kept.
  assert.equal(await ask({ frame: { processId: 2, frameToken: "other" } }), null);
  // The page only knows that permission was denied. The reason noted in the main process, that
  // there was no screen, takes precedence over it.
  answer(page, "start", { ok: false, error: "NotAllowedError: system: Permission denied" });
  const failed = assert.rejects(starting, {
    message: "No screen is currently available for system-audio capture. Unlock your computer and try again.",
  });
  await settle();
  answer(page, "stop");
  await failed;
});
