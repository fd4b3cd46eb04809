/*
 * Loads the bridge script into a simulated page and checks what the page gets, what the main
 * process is told and what is logged. The press and touch tests send all their cases to one
 * bridge, so there the order of the cases matters. In the other tables each case loads its own
 * bridge.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type BridgeSetting, loadWorkspaceBridge, PAGE_ROOT, settle } from "../../testing/testBridge.ts";

const blank = { location: { href: "about:blank" } };

test("only a workspace page gets the API, and only a picture-in-picture window may close itself", () => {
  // An opener or the launch argument makes a blank page a picture-in-picture window, which has
  // neither the API nor the protection. A subframe lacks only the API.
  const cases: [string, BridgeSetting, hasApi: boolean, isProtected: boolean][] = [
    ["main frame", {}, true, true],
    ["subframe", { process: { isMainFrame: false } }, false, true],
    ["not the top window", { process: { isMainFrame: undefined }, globals: { top: {} } }, false, true],
    ["blank page", { globals: blank }, true, true],
    ["blank page with an opener", { globals: { ...blank, opener: {} } }, false, false],
    ["marked window", { globals: blank, process: { argv: ["--zorbel-document-pip-window"] } }, false, false],
  ];
  for (const [name, setting, hasApi, isProtected] of cases) {
    const { api, window, startUpMessages, logs } = loadWorkspaceBridge(setting);
    // `close` is in the simulated window only if the bridge has defined it, so its presence shows
    // that the protection ran.
    assert.deepEqual(
      [api !== undefined, startUpMessages.length > 0, "close" in window, logs],
      [hasApi, hasApi, isProtected, []],
      name,
    );
  }
});

test("a start-up step that fails is logged, and the later steps still run", () => {
  // Without `crypto` the capture observer throws. The API is exposed by a later step, so finding
  // it proves that the start-up went on.
  const { api, logs } = loadWorkspaceBridge({ globals: { crypto: undefined } });
  assert.deepEqual(logs, ["[Zorbel] Failed to observe media capture"]);
  assert.ok(api);
});

test("asks for the server URL up to five times, and uses the page's root until it is known", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const failure = new Error("gone");
  const known = "https://known.example/";
  // The delays of 100, 300, 900 and 2700 ms add up to questions at 0, 100, 400, 1300 and 4000 ms.
  // An empty last answer and a failed one are logged differently.
  const cases = [
    { answers: [undefined, failure, known], askedAt: [0, 100, 400], url: known, logged: [] },
    {
      answers: [failure],
      askedAt: [0, 100, 400, 1300, 4000],
      url: PAGE_ROOT,
      logged: ["[Zorbel] Workspace server URL is unavailable"],
    },
    {
      answers: Array(5).fill(failure),
      askedAt: [0, 100, 400, 1300, 4000],
      url: PAGE_ROOT,
      logged: ["[Zorbel] Failed to learn the workspace server URL"],
    },
  ];
  for (const { answers, ...expected } of cases) {
    let now = 0;
    const askedAt: number[] = [];
    const { api, logs, takeMessages } = loadWorkspaceBridge({
      answer() {
        // `push` returns the new length, so the first question reads index 0. Questions past the
        // end of `answers` get undefined.
        const answer = answers[askedAt.push(now) - 1];
        if (answer === failure) throw failure;
        return answer;
      },
    });
    // Pending promises settle before the clock moves, and `now` rises before the tick so that a
    // question records its own time. Running on to 10 seconds would reveal a sixth question.
    while (now < 10_000) {
      await settle();
      now += 100;
      t.mock.timers.tick(100);
    }
    api.setBadge(1);
    const [, action] = takeMessages().at(-1) as [string, { payload: { url: string } }];
    assert.deepEqual({ askedAt, url: action.payload.url, logged: logs }, expected);
  }
});

test("reports trusted presses without a mouse, at most one in 100 ms", () => {
  const { dispatch, takeMessages } = loadWorkspaceBridge();
  // The press at 60 is only 50 ms after the one at 10. The one at 110 passes because the dropped
  // press did not restart the interval. Likewise, the last case passes only if the ignored events
  // at 500 did not count.
  const cases: [type: string, event: object, isReported: boolean][] = [
    ["pointerdown", { timeStamp: 10 }, true],
    ["pointerdown", { timeStamp: 60 }, false],
    ["pointerdown", { timeStamp: 110, pointerType: "pen" }, true],
    ["pointerdown", { timeStamp: 500, isTrusted: false }, false],
    ["pointerdown", { timeStamp: 500, isPrimary: false }, false],
    ["pointerdown", { timeStamp: 500, pointerType: "mouse" }, false],
    ["mousedown", { timeStamp: 500, detail: 1 }, false],
    ["mousedown", { timeStamp: 500, detail: 0, isTrusted: false }, false],
    ["mousedown", { timeStamp: 500, detail: 0 }, true],
  ];
  for (const [type, event, isReported] of cases) {
    dispatch(type, { isTrusted: true, isPrimary: true, pointerType: "touch", ...event });
    const expected = isReported ? [["workspace-view/trusted-touch-gesture"]] : [];
    assert.deepEqual(takeMessages(), expected, JSON.stringify(event));
  }
});

test("in a picture-in-picture window, reports touches that end where they began", () => {
  const process = { argv: ["--zorbel-document-pip-window"] };
  const { dispatch, takeMessages } = loadWorkspaceBridge({ globals: blank, process });
  // A shift of 3 still counts as a tap, but 4 makes it a drag even if the finger returns to 0. The
  // closing `pointercancel` of two cases ends the open touch before the next case.
  for (const [name, events, isReported] of [
    ["tap", [["pointerdown"], ["pointermove", 3], ["pointerup", 3]], true],
    ["drag", [["pointerdown"], ["pointermove", 4], ["pointerup", 0]], false],
    ["scroll", [["pointerdown"], ["pointercancel"], ["pointerup"]], false],
    ["mouse", [["pointerdown", 0, { pointerType: "mouse" }], ["pointerup"]], false],
    ["another finger", [["pointerdown"], ["pointerup", 0, { pointerId: 2 }], ["pointercancel"]], false],
    ["script", [["pointerdown"], ["pointerup", 0, { isTrusted: false }], ["pointercancel"]], false],
    ["assistive technology", [["mousedown", 0, { detail: 0 }]], true],
  ] as [string, [type: string, screenX?: number, event?: object][], boolean][]) {
    for (const [type, screenX = 0, event] of events) {
      const finger = { isTrusted: true, isPrimary: true, pointerType: "touch", pointerId: 1 };
      dispatch(type, { ...finger, screenX, screenY: 0, ...event });
    }
    assert.deepEqual(takeMessages(), isReported ? [["pip/press"]] : [], name);
  }
});

test("keeps Chromium from going back by itself, and reports the button unless 'app-command' does", () => {
  for (const [platform, button, reported] of [
    ["darwin", 3, "back"],
    ["win32", 4, "forward"],
    ["linux", 3, undefined],
    ["darwin", 0, undefined],
  ] as const) {
    const { dispatch, takeMessages } = loadWorkspaceBridge({ process: { platform } });
    let isPrevented = false;
    dispatch("mouseup", { isTrusted: true, button, preventDefault: () => (isPrevented = true) });
    assert.deepEqual(takeMessages(), reported ? [["workspace-view/history-button", reported]] : []);
    // The default is prevented for both side buttons, on Linux too, where nothing is reported.
    assert.equal(isPrevented, button !== 0);
  }
});
