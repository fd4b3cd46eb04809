import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { type TestContext, test } from "node:test";
import type { WebContents, WebFrameMain } from "electron";
import { displayControls } from "../../../runtime/shell/windows/displays.ts";
import { freshModules } from "../../testing/freshModules.ts";
import { BrowserWindow } from "../../testing/testElectron.ts";
import type { GrantedSource } from "../captureGrant.ts";
import type { CaptureSession } from "../captureSession.ts";
import type { CapturePill } from "./capturePill.ts";

/** The first display is 1920 × 1080 with a panel at the top. The second is to its right. */
const FIRST = displayControls.list()[0]!.id;
const SECOND = displayControls.add({ bounds: { x: 1920, y: 0, width: 1000, height: 800 } }).id;

/**
 * Platform and system version are replaced before the modules are loaded, so code that reads them
 * while loading sees the values of the case too. Time in `setTimeout` moves only through `tick`.
 */
async function setUp(t: TestContext, platform: NodeJS.Platform = "linux", version = "") {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  t.mock.property(process, "platform", platform);
  t.mock.method(process, "getSystemVersion", () => version);
  for (const level of ["warn", "error"] as const) t.mock.method(console, level, () => {});
  const load = freshModules(import.meta.url, {
    electron: import.meta.resolve("../../testing/testElectron.ts"),
  });
  const { CaptureGrant } = await load<typeof import("../captureGrant.ts")>("../captureGrant.ts");
  const sessions = await load<typeof import("../captureSession.ts")>("../captureSession.ts");
  const pills = await load<typeof import("./capturePill.ts")>("./capturePill.ts");
  // The session and the pill need each other. These callbacks may name `pill` before it is
  // declared because they read it only when called; a call from within the session's constructor
  // would throw.
  const session: CaptureSession = new sessions.CaptureSession({
    update: () => pill.update(),
    recordCreationFailure: (error) => pill.recordCreationFailure(error),
  });
  const forceStopSharingWorkspace = t.mock.fn();
  const commands = { stop: t.mock.fn(), sendClipCommand: t.mock.fn() };
  const pill: CapturePill = new pills.CapturePill(session, { forceStopSharingWorkspace } as never, commands);
  t.after(() => pill.tearDown());

  const findWindow = () => (BrowserWindow.getAllWindows() as BrowserWindow[]).at(-1);
  // Delivers a message as if the pill's own main frame had sent it. It needs an existing window
  // and throws without one.
  function receive(channel: string): void {
    const page = findWindow()!.webContents;
    page.ipc.emit(`screen-sharing-overlay/${channel}`, { sender: page, senderFrame: page.mainFrame });
  }
  return {
    session,
    forceStopSharingWorkspace,
    commands,
    findWindow,
    receive,
    tick: (ms: number) => t.mock.timers.tick(ms),
    /** Starts a share and lets the pill's page become ready. */
    share(source: Partial<GrantedSource> = {}): void {
      const frame = { origin: "", isDestroyed: () => false } as WebFrameMain;
      // The owner is a real event emitter, so listeners can be attached to it like to a page.
      const owner = Object.assign(new EventEmitter(), { isDestroyed: () => false }) as unknown as WebContents;
      const window = { displayId: null, name: "Notes", isScreen: false };
      // By default a window is shared whose display is unknown; `source` overrides single fields.
      session.startGrant(new CaptureGrant(frame, owner, { ...window, ...source }));
      session.broadcastOverlayState();
      // In some cases no window is created, and then there is no page to report ready.
      if (findWindow()) receive("ready");
    },
    /** Where the pill is shown, as "x,y width×height". */
    readPlace(): string {
      const window = findWindow();
      if (!window?.isVisible()) return "hidden";
      const { x, y, width, height } = window.getBounds();
      return `${x},${y} ${width}×${height}`;
    },
  };
}

const screenOf = (displayId: number | null) => ({ displayId, isScreen: true });

test("stays out of the picture where the OS cannot keep it out", async (t) => {
  // Centred, with 16 px below the pill: (1920 - 460) / 2 = 730 and 1080 - 48 - 16 = 1016. On the
  // second display, 1920 + (1000 - 460) / 2 = 2190 and 800 - 48 - 16 = 736.
  const [onFirst, onSecond] = ["730,1016 460×48", "2190,736 460×48"];
  // A shared window leaves the pill on the first display. For a shared screen, Linux moves it to
  // the other display, or hides it if the shared one is unknown. macOS 26.3 hides it even though
  // another display is free, while 27.0 and Windows 10.0.19041 show it on the shared display
  // itself. The Windows places are 48 px higher than the others.
  const cases: [NodeJS.Platform, version: string, source: Partial<GrantedSource>, place: string][] = [
    ["linux", "", {}, onFirst],
    ["linux", "", screenOf(FIRST), onSecond],
    ["linux", "", screenOf(SECOND), onFirst],
    ["linux", "", screenOf(null), "hidden"],
    ["darwin", "26.3", screenOf(SECOND), "hidden"],
    ["darwin", "27.0", screenOf(SECOND), onSecond],
    ["win32", "10.0.19040", screenOf(FIRST), "2190,688 460×48"],
    // The taskbar is elsewhere, or hides itself.
    ["win32", "10.0.19041", screenOf(FIRST), "730,968 460×48"],
  ];
  for (const [platform, version, source, place] of cases) {
    await t.test(`${platform} ${version} ${JSON.stringify(source)}`, async (t) => {
      const { share, readPlace } = await setUp(t, platform, version);
      share(source);
      assert.equal(readPlace(), place);
    });
  }
});

test("remembers where the user drags it on each display, but leaves the shared one", async (t) => {
  const { session, share, findWindow, readPlace, receive, tick } = await setUp(t);
  share(screenOf(FIRST));
  const window = findWindow()!;
  // Stands for a drag within the second display, which spans x from 1920 to 2920. Until 150 ms
  // have passed, the window counts as still moving.
  window.setBounds({ x: 2000, y: 100 });
  session.broadcastOverlayState();
  assert.equal(readPlace(), "2000,100 460×48", "a refresh leaves a moving window alone");
  tick(150);
  // This spot is on the first display, which is being shared, so the pill returns to its last
  // place on the second one.
  window.setBounds({ x: 300, y: 300 });
  tick(150);
  assert.equal(readPlace(), "2000,100 460×48");

  // Collapsing keeps the top left corner and changes only the size.
  receive("toggle-collapsed");
  assert.equal(readPlace(), "2000,100 92×30");
  window.close();
  assert.equal(readPlace(), "2000,100 92×30", "the user cannot close it");

  session.endGrant();
  assert.equal(readPlace(), "hidden");
  // A new share restores the dragged place, but not the collapsed state.
  share(screenOf(FIRST));
  assert.equal(readPlace(), "2000,100 460×48");
  session.endGrant();
  // Ending the share only has to hide the pill; after a minute without a share its window must be
  // gone.
  tick(60_000);
  assert.equal(findWindow(), undefined);
});

test("comes back after a failure, and the share ends with the fourth one in a row", async (t) => {
  const { session, share, findWindow, forceStopSharingWorkspace, tick } = await setUp(t);
  const crash = () => findWindow()!.webContents.emitRenderProcessGone("crashed");
  share();
  // The wait doubles with each crash. Checking 1 ms before the end and again at the end pins down
  // the exact delay.
  for (const delay of [1000, 2000, 4000]) {
    crash();
    tick(delay - 1);
    assert.equal(findWindow(), undefined);
    tick(1);
    assert.ok(findWindow());
  }
  // The fourth crash has to force the stop at once, without a timer. The stop is a mock and leaves
  // the grant in place, which is why the test ends it itself further down.
  crash();
  assert.deepEqual(
    [forceStopSharingWorkspace.mock.callCount(), session.isOverlayRecoveryExhausted],
    [1, true],
  );
  tick(60_000);
  assert.equal(findWindow(), undefined);
  session.endGrant();

  share();
  assert.ok(findWindow(), "the next share has a pill again");
  crash();
  // Long enough for the first delay of 1000 ms. The call count covers the whole test, so 1 means
  // that this crash was counted afresh and did not end the new share.
  tick(3000);
  assert.equal(forceStopSharingWorkspace.mock.callCount(), 1);
});
