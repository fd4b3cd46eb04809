import assert from "node:assert/strict";
import { test } from "node:test";
import { type BridgeSetting, loadWorkspaceBridge, PAGE_ROOT, settle } from "../../testing/testBridge.ts";

const blank = { location: { href: "about:blank" } };

test("only a workspace page gets the API, and only a picture-in-picture window may close itself", () => {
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
    assert.deepEqual(
      [api !== undefined, startUpMessages.length > 0, "close" in window, logs],
      [hasApi, hasApi, isProtected, []],
      name,
    );
  }
});

test("a start-up step that fails is logged, and the later steps still run", () => {
  const { api, logs } = loadWorkspaceBridge({ globals: { crypto: undefined } });
  assert.deepEqual(logs, ["[Zorbel] Failed to observe media capture"]);
  assert.ok(api);
});

test("asks for the server URL up to five times, and uses the page's root until it is known", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const failure = new Error("gone");
  const known = "https://known.example/";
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
        const answer = answers[askedAt.push(now) - 1];
        if (answer === failure) throw failure;
        return answer;
      },
    });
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

test("reports trusted touches of the primary pointer, at most one in 100 ms", () => {
  const { dispatch, takeMessages } = loadWorkspaceBridge();
  const cases: [object, isReported: boolean][] = [
    [{ timeStamp: 10 }, true],
    [{ timeStamp: 60 }, false],
    [{ timeStamp: 110 }, true],
    [{ timeStamp: 500, isTrusted: false }, false],
    [{ timeStamp: 500, isPrimary: false }, false],
    [{ timeStamp: 500, pointerType: "mouse" }, false],
  ];
  for (const [event, isReported] of cases) {
    dispatch("pointerdown", { isTrusted: true, isPrimary: true, pointerType: "touch", ...event });
    const expected = isReported ? [["workspace-view/trusted-touch-gesture"]] : [];
    assert.deepEqual(takeMessages(), expected, JSON.stringify(event));
  }
});
