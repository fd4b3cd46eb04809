/*
 * Runs the picture-in-picture polyfill against a stubbed page whose `open` hands back a fake
 * window. A loaded page returns the polyfill together with records of the feature strings and of
 * 'enter' and 'leave', and the tests compare these after each request. Waiting for a window's DOM
 * uses mocked timers, so time passes only when a test ticks. The last test covers the separate
 * visibility events.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { loadWorkspaceBridge, settle } from "../../testing/testBridge.ts";

class FakeWindow extends EventTarget {
  readonly calls: unknown[][] = [];
  closed = false;
  /**
   * A head makes the first readiness check succeed, so no timer has to fire. A document without
   * one keeps the polyfill polling.
   */
  document: { head?: object } = { head: {} };
  resizeTo = (...size: number[]) => void this.calls.push(["resizeTo", ...size]);
  focus = () => void this.calls.push(["focus"]);

  close(): void {
    this.closed = true;
    this.dispatchEvent(new Event("beforeunload"));
    this.dispatchEvent(new Event("pagehide"));
  }
}

function loadPage(
  t: TestContext,
  { isAuthorized = true, opened = (): FakeWindow | null => new FakeWindow() } = {},
) {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const features: string[] = [];
  const { window, takeMessages } = loadWorkspaceBridge({
    globals: {
      open(url: string, target: string, given: string) {
        assert.deepEqual([url, target], ["about:blank", "_blank"]);
        features.push(given);
        return opened();
      },
    },
    answer: () => isAuthorized,
  });
  const pip = window.documentPictureInPicture;
  const events: string[] = [];
  for (const type of ["enter", "leave"]) pip.addEventListener(type, () => events.push(type));
  return { pip, features, events, takeMessages };
}

test("opens a window of the requested size, scaled down to fit its layout", async (t) => {
  const { pip, features } = loadPage(t);
  // The first row is limited by its width: min(460/800, 300/450) is 0.575, and 450 × 0.575 rounds
  // to 259. The third is taller than wide, so the vertical layout applies. A zero or missing side
  // takes the horizontal default.
  for (const [options, expected] of [
    [{ width: 800, height: 450 }, "width=460,height=259"],
    [{ width: 200, height: 100 }, "width=200,height=100"],
    [{ width: 300, height: 600 }, "width=230,height=460"],
    [{ width: 0 }, "width=460,height=300"],
    [undefined, "width=460,height=300"],
  ] as const) {
    const opened: FakeWindow = await pip.requestWindow(options);
    assert.equal(features.pop(), expected);
    // Without this, the next request would resize the open window and add no feature string.
    opened.close();
  }
});

test("uses the open window again, and emits one 'leave' when it closes", async (t) => {
  const { pip, features, events, takeMessages } = loadPage(t);
  const opened: FakeWindow = await pip.requestWindow();
  // Drops the messages of the first opening, so the check below shows that reuse asks for no new
  // authorization.
  takeMessages();
  assert.equal(await pip.requestWindow({ width: 200, height: 100 }), opened);
  assert.deepEqual([features.length, takeMessages()], [1, []]);
  assert.deepEqual(opened.calls, [["resizeTo", 200, 100], ["focus"]]);
  // As before a navigation, which the main process cancels.
  opened.dispatchEvent(new Event("beforeunload"));
  assert.equal(pip.window, opened);
  opened.close();
  assert.deepEqual([events, pip.window], [["enter", "leave"], null]);
});

test("rejects with the reason if no window opens", async (t) => {
  const unfinished = Object.assign(new FakeWindow(), { document: {} });
  const closed = Object.assign(new FakeWindow(), { closed: true });
  // Each row gets one step further than the row before: authorization, opening, the closed check,
  // then polling.
  for (const [options, reason] of [
    [{ isAuthorized: false }, "PiP window request was not authorized"],
    [{ opened: () => null }, "Failed to open PiP window"],
    [{ opened: () => closed }, "PiP window was closed"],
    [{ opened: () => unfinished }, "Timed out waiting for PiP window DOM"],
  ] as const) {
    const { pip, events } = loadPage(t, options);
    const refused = assert.rejects(pip.requestWindow(), (error: Error) => error.message === reason);
    // Covers the polyfill's 50 checks at 16 ms. Settling first lets it set its next timer before
    // the tick.
    for (let check = 0; check < 50; check += 1) {
      await settle();
      t.mock.timers.tick(16);
    }
    await refused;
    assert.deepEqual([events, pip.window], [[], null], reason);
    // Mock timers cannot be enabled twice, and the next page enables them again.
    t.mock.timers.reset();
  }
  assert.equal(unfinished.closed, true);
});

test("dispatches an event when the user leaves the page's tab or returns, and only then", () => {
  const document = Object.assign(new EventTarget(), { readyState: "loading", visibilityState: "visible" });
  const states: string[] = [];
  document.addEventListener("zorbel:workspace-visibility", (event) =>
    states.push((event as CustomEvent<{ state: string }>).detail.state),
  );
  const { window, push } = loadWorkspaceBridge({ globals: { document } });
  // Only the first "hidden" and the last "visible" change the state. The first value equals the
  // initial state, the second "hidden" is a repeat, and "minimized" is not a known state.
  for (const state of ["visible", "hidden", "hidden", "minimized", "visible"]) {
    push("pip/set-visibility", state);
  }
  assert.deepEqual([states, window.__desktopWorkspaceVisibility], [["hidden", "visible"], "visible"]);
});
