/*
 * Exercises `FloatingWindow` against a simulated Electron: its message channel, its failure
 * reports and its placement on Windows displays. Each test gets an instance from `open`, which
 * records callbacks in `events` and hands out `receive` to play the page and `tick` to move time.
 * Failures are run twice, once on a live window and once after `destroy`, which must silence them.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import type { Rectangle } from "electron";
import { displayControls } from "../../../runtime/shell/windows/displays.ts";
import { windowControls } from "../../../runtime/shell/windows/windowControls.ts";
import { freshModules } from "../../testing/freshModules.ts";
import type { FakeWebContents } from "../../testing/testElectron.ts";
import type { FloatingWindow, FloatingWindowOptions } from "./floatingWindow.ts";

async function open(t: TestContext, options: Partial<FloatingWindowOptions> = {}) {
  // Only `setTimeout` is mocked, so `settle`, which uses `setImmediate`, still runs in real time.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const load = freshModules(import.meta.url, {
    electron: import.meta.resolve("../../testing/testElectron.ts"),
  });
  const module = await load<typeof import("./floatingWindow.ts")>("./floatingWindow.ts");
  const events: string[] = [];
  const floating: FloatingWindow = new module.FloatingWindow({
    page: "native-card.html",
    bridge: "nativeCard.bridge.js",
    readyChannel: "native-card/ready",
    readyTimeoutMs: 4000,
    onReady: () => events.push("ready"),
    onFailure: ({ kind }) => events.push(kind),
    ...options,
  });
  t.after(() => floating.destroy());
  const page = floating.window.webContents as unknown as FakeWebContents;
  // Gives the main frame an identity, so that a message from another frame can be told apart by
  // its `frameToken`.
  Object.assign(page.mainFrame, { processId: 1, frameToken: "main" });
  const receive = (channel: string, args: unknown[] = [], senderFrame: unknown = page.mainFrame) =>
    page.ipc.emit(channel, { sender: page, senderFrame }, ...args);
  return { floating, page, events, receive, tick: (ms: number) => t.mock.timers.tick(ms) };
}

test("sends to its page only once that is ready, and ignores other frames and bad arguments", async (t) => {
  const { floating, page, events, receive, tick } = await open(t);
  const heights: number[] = [];
  floating.on("native-card/resize", (height) => heights.push(height));
  // Sent before the page is ready, so it is dropped and not queued: `page.sent` holds only the
  // later message with 2.
  floating.send("native-card/state", 1);
  receive("native-card/ready", [], { processId: 1, frameToken: "child" });
  assert.deepEqual(events, []);
  receive("native-card/ready");
  floating.send("native-card/state", 2);
  receive("native-card/resize", [40]);
  receive("native-card/resize", ["tall"]);
  // Passes the 4000 ms ready timeout, to show that becoming ready has cancelled it.
  tick(5000);
  assert.deepEqual([events, page.sent, heights], [["ready"], [["native-card/state", 2]], [40]]);
});

type Opened = Awaited<ReturnType<typeof open>>;

// Each key is the failure kind expected in `events`, and its function provokes that failure.
for (const [failure, act] of Object.entries<(opened: Opened) => void>({
  "not-ready": ({ tick }) => tick(4000),
  crashed: ({ page }) => page.emitRenderProcessGone("crashed"),
  "load-failed": ({ page }) => page.loads[0]!.reject(new Error("missing")),
  // Also runs on an instance that was destroyed before, hence the check.
  closed: ({ floating: { window } }) => window.isDestroyed() || window.destroy(),
  // The first spell ends after 4999 ms, 1 ms short of the limit, and must leave no timer behind.
  // Only the second lasts the full 5000 ms, so exactly one report is expected.
  unresponsive: ({ floating, tick }) => {
    floating.window.emit("unresponsive");
    tick(4999);
    floating.window.emit("responsive");
    tick(5000);
    floating.window.emit("unresponsive");
    tick(5000);
  },
})) {
  test(`reports "${failure}", but nothing after it was destroyed`, async (t) => {
    // The other cases get 60 seconds to become ready, since their page never does. The
    // unresponsive case alone advances 14,999 ms and would otherwise report "not-ready" first.
    const options = { unresponsiveTimeoutMs: 5000, readyTimeoutMs: failure === "not-ready" ? 4000 : 60_000 };
    const failing = await open(t, options);
    act(failing);
    await settle();
    assert.deepEqual(failing.events, [failure]);

    // `open` enables the mock timers again, which throws while they are still enabled.
    t.mock.timers.reset();
    const destroyed = await open(t, options);
    destroyed.floating.destroy();
    act(destroyed);
    await settle();
    assert.deepEqual(destroyed.events, []);
  });
}

test("on Windows, reaches any display in one move, which does not count as the user's", async (t) => {
  t.mock.property(process, "platform", "win32");
  const { id, bounds } = displayControls.list()[0]!;
  // Lays out four displays side by side with scale factors 1.5, 1, 2.5 and 1, each 1920 wide, so a
  // move between neighbours always changes the scale.
  displayControls.change(id, { bounds: { x: 0, y: 0, width: 1920, height: 1200 }, scaleFactor: 1.5 });
  t.after(() => displayControls.change(id, { bounds, scaleFactor: 1 }));
  for (const [x, scaleFactor] of [
    [1920, 1],
    [3840, 2.5],
    [5760, 1],
  ] as const) {
    const display = displayControls.add({ bounds: { x, y: 0, width: 1920, height: 1080 }, scaleFactor });
    t.after(() => displayControls.remove(display.id));
  }
  const userMoves: Rectangle[] = [];
  const { floating } = await open(t, { onUserMove: () => userMoves.push(floating.window.getBounds()) });
  const { window } = floating;
  const place = (x: number) => ({ x, y: 1000, width: 460, height: 48 });
  // Jumps between displays in both directions and includes edges: 1920 is the left edge of the
  // second display, and 7220 plus the width of 460 ends at 7680, the right edge of the last.
  for (const x of [2650, 730, 6490, 1920, 4570, 7220, 0]) {
    floating.placeAt(place(x));
    assert.deepEqual(window.getBounds(), place(x));
  }

  // Disturbs the bounds during `show`: 690 by 72 is 460 by 48 times 1.5. `showAt` must still end
  // at the requested place without reporting a user move.
  window.once("show", () => window.setBounds({ x: 10, y: 1500, width: 690, height: 72 }));
  floating.showAt(place(2650));
  assert.deepEqual([window.getBounds(), userMoves], [place(2650), []]);

  // Moves the window from outside `FloatingWindow`, as a user would, so `onUserMove` must fire.
  windowControls.place(window.id, place(4570));
  assert.deepEqual([window.getBounds(), userMoves.at(-1)], [place(4570), place(4570)]);
});
