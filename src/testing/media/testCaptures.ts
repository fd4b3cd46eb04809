/*
 * Connects the real capture session, stopper, clip recordings and grants to two fake pages and a
 * counting pill. A test starts a share through the grants, then plays the browser's part by
 * reporting capture states on a page. Time stands still until the test calls `tick`.
 */
import type { TestContext } from "node:test";
import { type DesktopCapturerSource, type WebFrameMain, webContents } from "electron";
import { CaptureGrants } from "../../screenSharing/captureGrants.ts";
import { CaptureSession } from "../../screenSharing/captureSession.ts";
import { ClipRecordings } from "../../screenSharing/clips/clipRecordings.ts";
import { ShareStopper } from "../../screenSharing/shareStopper.ts";
import { TestPage } from "../testPages.ts";

export const pickWindow = (name: string) => ({
  source: { id: `window:${name}:0`, name, display_id: "" } as DesktopCapturerSource,
  isPortalCapture: false,
});

/** A hosted page whose capture observer reports what the test says. */
export class CapturingPage extends TestPage {
  /** The messages that the page has received, with their arguments. */
  readonly received: string[] = [];
  isThrottled = true;
  /**
   * Object.assign extends `mainFrame` itself, so `frame` and `mainFrame` are one object. The
   * lookup by identity in setUpCaptures and the sender in reportCapture both rely on that.
   */
  readonly frame = Object.assign(this.mainFrame, {
    origin: new URL(this.url).origin,
    isDestroyed: () => this.isDestroyed(),
    // The arrow defers the lookup, since the `send` field below is not yet assigned when this
    // initialiser runs.
    send: (...message: string[]) => this.send(...message),
  }) as unknown as WebFrameMain;

  send = (...message: string[]): void => void this.received.push(message.join(" "));
  getBackgroundThrottling = () => this.isThrottled;
  setBackgroundThrottling(isThrottled: boolean): void {
    this.isThrottled = isThrottled;
  }

  reportCapture(state: string): void {
    this.ipc.emit("screen-sharing/state-changed", { senderFrame: this.mainFrame }, { state });
  }

  forcefullyCrashRenderer(): void {
    this.loads.push("terminated");
    this.emit("render-process-gone", {}, { reason: "killed" });
  }
}

/** Sets up screen sharing with two pages, of which the first is in front, and a mock clock. */
export function setUpCaptures(t: TestContext) {
  t.mock.timers.enable({ apis: ["setTimeout", "setImmediate", "Date"] });
  for (const level of ["warn", "error"] as const) t.mock.method(console, level, () => {});
  const pill = { isBroken: false, updates: 0, recordCreationFailure: t.mock.fn() };
  // `update` refers to the constant being initialised. While `isBroken` is false, the && below
  // stops before it reads `session`, so even a call during construction would not fail.
  const session: CaptureSession = new CaptureSession({
    update() {
      pill.updates += 1;
      // A broken pill fails only while a capture row is active, so an update after the last row
      // has gone succeeds. Failed updates are counted too.
      if (pill.isBroken && session.hasAnyActiveCaptureRow) throw new Error("No window");
    },
    recordCreationFailure: pill.recordCreationFailure,
  });
  const stopper = new ShareStopper(session);
  const onPausedChange = t.mock.fn();
  const clips = new ClipRecordings(session, stopper, { onPausedChange });
  const grants = new CaptureGrants(session, stopper);
  const page = new CapturingPage(t).show();
  const other = new CapturingPage(t, "other");
  // A frame that belongs to neither page gives undefined.
  t.mock.method(webContents, "fromFrame", (frame: WebFrameMain) =>
    [page, other].find((candidate) => candidate.frame === frame),
  );
  t.after(() => {
    session.endGrant();
    clips.tearDown();
  });
  // Shares from the front page by default; the name "A" gives the source id "window:A:0".
  const share = (name: string, from = page) =>
    grants.activateScreenSharingOverlayForGrantedFrame(from.frame, pickWindow(name));
  const tick = (ms: number) => t.mock.timers.tick(ms);
  return { pill, session, stopper, clips, onPausedChange, grants, page, other, share, tick };
}
