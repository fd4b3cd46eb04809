/*
 * Drives the camera bubble through a real capture session and grant, with a test double for
 * Electron and a mocked clock. Each test calls `setUp`, which starts a grant and returns functions
 * that act as the recording page, as the bubble's own page and as the clock. The tests then check
 * when a bubble is allowed, which positions reach the recording page, and what happens to the
 * window, the pending request and the clip when the camera is lost. Displays are shared state, so
 * a test that changes them puts them back.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { type TestContext, test } from "node:test";
import { session as electronSession, type WebContents, type WebFrameMain } from "electron";
import { displayControls } from "../../../../runtime/shell/windows/displays.ts";
import { LOCAL_APP_SCHEME } from "../../../ipc/localPages.ts";
import { freshModules } from "../../../testing/freshModules.ts";
import { BrowserWindow } from "../../../testing/testElectron.ts";
import type { CaptureGrant, GrantedSource } from "../../captureGrant.ts";
import type { CaptureSession } from "../../captureSession.ts";
import type { CameraBubble, CameraBubbleRequest } from "./cameraBubble.ts";

const FIRST = displayControls.list()[0]!.id;
const CENTRE = { x: 0.5, y: 0.5 };
/**
 * Consents to a bubble that the clip itself shows. `QUIET` below leaves that field out, which
 * counts as no consent.
 */
const RECORDED = { position: CENTRE, allowCapturedPreview: true };
const SCREEN = { displayId: FIRST, isScreen: true };

interface Options {
  readonly platform?: NodeJS.Platform;
  readonly version?: string;
  readonly source?: Partial<GrantedSource>;
  readonly purpose?: CaptureGrant["purpose"];
}

/** Starts the grant of a page that records a clip. */
async function setUp(t: TestContext, options: Options = {}) {
  const { platform = "linux", version = "", source = SCREEN, purpose = "clip" } = options;
  // Time stands still unless a test calls `tick`, so the 16 ms and 200 ms timers of the placement
  // fire at exact moments.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  // Patched before the modules are loaded, so that code reading the platform during import would
  // see it too.
  t.mock.property(process, "platform", platform);
  t.mock.method(process, "getSystemVersion", () => version);
  for (const level of ["log", "warn"] as const) t.mock.method(console, level, () => {});
  // The loaded modules get the same Electron double that is imported above. That is why
  // `findWindow` can see the windows they open.
  const load = freshModules(import.meta.url, {
    electron: import.meta.resolve("../../../testing/testElectron.ts"),
  });
  const grants = await load<typeof import("../../captureGrant.ts")>("../../captureGrant.ts");
  const sessions = await load<typeof import("../../captureSession.ts")>("../../captureSession.ts");
  const bubbles = await load<typeof import("./cameraBubble.ts")>("./cameraBubble.ts");
  const session: CaptureSession = new sessions.CaptureSession({
    update: () => {},
    recordCreationFailure: () => {},
  });
  const stopClip = t.mock.fn();
  const bubble: CameraBubble = new bubbles.CameraBubble(session, { stopClip });
  t.after(() => {
    bubble.cleanupClipCameraOverlay();
    // The next test's modules do not know that this session serves pages already.
    const { protocol } = electronSession.fromPartition("zorbel-clip-camera-overlay");
    if (protocol.isProtocolHandled(LOCAL_APP_SCHEME)) protocol.unhandle(LOCAL_APP_SCHEME);
  });

  // Positions sent to the recording page, oldest first. The tests use `splice(1)` to take out
  // everything after the first report.
  const heard: unknown[] = [];
  const frame = {
    processId: 1,
    frameToken: "page",
    isDestroyed: () => false,
    send: (_channel: string, position: unknown) => heard.push(position),
  } as unknown as WebFrameMain;
  const owner = Object.assign(new EventEmitter(), { isDestroyed: () => false }) as unknown as WebContents;
  const grant = new grants.CaptureGrant(frame, owner, {
    displayId: null,
    name: "Notes",
    isScreen: false,
    ...source,
  });
  grant.purpose = purpose;
  session.startGrant(grant);

  // The newest window, or undefined once the bubble has been destroyed.
  const findWindow = () => (BrowserWindow.getAllWindows() as BrowserWindow[]).at(-1);
  // Plays a message from the bubble's page, with its main frame as the sender. Needs an open
  // window.
  const receive = (channel: string, ...args: unknown[]) => {
    const page = findWindow()!.webContents;
    const event = { sender: page, senderFrame: page.mainFrame };
    page.ipc.emit(`clip-camera-overlay/${channel}`, event, ...args);
  };
  return {
    session,
    stopClip,
    heard,
    findWindow,
    receive,
    tick: (ms: number) => t.mock.timers.tick(ms),
    // Leaves out the "ready" message, so the request stays pending until the camera times out or
    // another request replaces it.
    request: (request: CameraBubbleRequest) => bubble.setClipCameraOverlayForFrame(frame, request),
    /** Resolves to whether the page's request was accepted. */
    async show(request: CameraBubbleRequest): Promise<boolean> {
      // Must not be awaited here, because the promise settles only after "ready". The window is
      // created synchronously during the call, so a missing window means that the request was
      // refused.
      const isShown = bubble.setClipCameraOverlayForFrame(frame, request);
      if (findWindow()) receive("ready");
      return isShown;
    },
  };
}

const WINDOW = { displayId: null, isScreen: false };
const UNKNOWN_SCREEN = { displayId: null, isScreen: true };
const QUIET = { position: CENTRE };

// The 19040 row captures a window and has consent, so only missing support for the overlay can
// refuse it. Under 19041 the bubble is kept out of the capture, so neither consent nor a known
// display is needed. On Linux a captured screen would show the bubble, so both are required.
for (const [platform, version, source, request, isShown] of [
  ["linux", "", SCREEN, QUIET, false],
  ["linux", "", SCREEN, RECORDED, true],
  ["linux", "", UNKNOWN_SCREEN, RECORDED, false],
  ["linux", "", WINDOW, QUIET, true],
  ["darwin", "27.0", SCREEN, QUIET, false],
  ["darwin", "27.0", SCREEN, RECORDED, true],
  ["win32", "10.0.19040", WINDOW, RECORDED, false],
  ["win32", "10.0.19041", SCREEN, QUIET, true],
  ["win32", "10.0.19041", UNKNOWN_SCREEN, QUIET, true],
] as const) {
  const captured = source.isScreen ? `screen ${source.displayId}` : "a window";
  const consent = request === RECORDED ? "with" : "without";
  test(`${platform} ${version}: ${isShown ? "shows" : "refuses"} a bubble over ${captured}, ${consent} consent`, async (t) => {
    const { show, findWindow } = await setUp(t, { platform, version, source });
    // A refused request must leave no visible window behind, and an accepted one must be shown.
    assert.deepEqual([await show(request), findWindow()?.isVisible() ?? false], [isShown, isShown]);
  });
}

test("reports where it is dragged, and comes back to the captured display", async (t) => {
  const second = displayControls.add({ bounds: { x: 1920, y: 0, width: 1000, height: 800 } });
  const { show, findWindow, heard, tick } = await setUp(t);
  await show({ ...RECORDED, position: { x: 0, y: 1 } });
  const window = findWindow()!;
  const readPlace = () => [window.getBounds().x, window.getBounds().y];
  // Position 0 would start at -94 and is moved to the margin of 12. Position 1 would start at 1080
  // - 94 = 986 and is moved back to 880.
  assert.deepEqual(readPlace(), [12, 1080 - 188 - 12]);
  assert.equal(heard.length, 1);
  // Lets the interval after the first report run out, so that the next move is reported at once.
  tick(16);

  // The centre of the first move is 500 + 94 = 594 across and 446 + 94 = 540 down, half of 1080.
  // The other two moves fall within the interval and wait. The last one lies on the second
  // display, but is still measured against the captured one: 2494 / 1920 is limited to 1.
  for (const x of [500, 600, 2400]) window.setBounds({ x, y: 446 });
  assert.deepEqual(heard.splice(1), [{ x: 594 / 1920, y: 0.5 }]);
  tick(16);
  assert.deepEqual(heard.splice(1), [{ x: 1, y: 0.5 }], "only the latest of the moves in between");
  // With the 16 ms above this makes 215 ms since the last move, past the 200 ms after which the
  // bubble is pulled back. It lands at 1920 - 188 - 12 = 1720, and its new centre, 1814, is
  // reported.
  tick(199);
  assert.deepEqual(readPlace(), [1720, 446]);
  assert.deepEqual(heard.splice(1), [{ x: 1814 / 1920, y: 0.5 }]);

  tick(16);
  displayControls.change(FIRST, { bounds: { x: 0, y: 0, width: 960, height: 540 } });
  // The fractions are kept, not the pixels: half of 540 less 94 is 176. Across, 907 - 94 = 813
  // exceeds the last allowed start, 760.
  assert.deepEqual(readPlace(), [960 - 188 - 12, 176]);
  displayControls.change(FIRST, { bounds: { x: 0, y: 0, width: 1920, height: 1080 } });
  displayControls.remove(second.id);
});

type Bubble = Awaited<ReturnType<typeof setUp>>;

const crash = ({ findWindow }: Bubble) => findWindow()!.webContents.emitRenderProcessGone("crashed");
const fail = ({ receive }: Bubble) => receive("failed", "Camera disconnected during recording");

/**
 * One way to lose the bubble. Unless a row says otherwise, the request has consent and the clip is
 * expected to go on.
 */
interface End {
  readonly end: (bubble: Bubble) => unknown;
  readonly stopsClip?: boolean;
  readonly request?: CameraBubbleRequest;
  readonly options?: Options;
}

// The clip stops only if the camera is lost, the bubble was part of the capture and the grant is
// for a clip. The third and fourth rows each remove one of the last two conditions; the final two
// end the bubble on purpose.
for (const [reason, { end, stopsClip = false, request = RECORDED, options }] of Object.entries<End>({
  "a crash": { end: crash, stopsClip: true },
  "a failed camera": { end: fail, stopsClip: true },
  "a crash, though the clip does not need it": {
    end: crash,
    request: QUIET,
    options: { platform: "win32", version: "10.0.19041" },
  },
  "a crash, though nothing is recorded": { end: crash, options: { purpose: "screen-share" } },
  "a request to hide it": { end: ({ request }) => request(null) },
  "the end of the capture": { end: ({ session }) => session.endGrant() },
})) {
  test(`goes away after ${reason}${stopsClip ? ", and stops the clip" : ""}`, async (t) => {
    const bubble = await setUp(t, options);
    assert.equal(await bubble.show(request), true);
    // Awaited because hiding the bubble is itself an asynchronous request.
    await end(bubble);
    assert.equal(bubble.findWindow(), undefined);
    assert.equal(bubble.stopClip.mock.callCount(), stopsClip ? 1 : 0);
  });
}

test("a camera that does not open in time refuses the request, as does a newer request", async (t) => {
  const { request, stopClip, findWindow, tick } = await setUp(t);
  const first = request(RECORDED);
  const second = request(RECORDED);
  // Settles without any tick, since the second request hides the first bubble and thereby answers
  // it.
  assert.equal(await first, false);
  tick(7999);
  assert.ok(findWindow());
  tick(1);
  // The window is given up exactly 8000 ms after it was opened. The clip goes on, because this
  // camera was never seen.
  assert.deepEqual([await second, findWindow(), stopClip.mock.callCount()], [false, undefined, 0]);
});
