/*
 * Drives a fake page through hangs by emitting Electron's events by hand, and checks the message
 * boxes and the calls the page receives. Time is advanced artificially, so the waits of ten
 * seconds and a minute cost nothing.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { messageBoxControls as boxes } from "../../../runtime/shell/messageBoxRegistry.ts";
import { host, mountLoaded, pass, settle, tab, takeEventNames } from "../../testing/testViews.ts";
import { recordObservedWorkspaceMediaState } from "../../workspaceContents/mediaOwnership.ts";
import { setActiveServerWebContentsView } from "./activation.ts";
import { reloadServerWebContentsView } from "./reload.ts";
import { unmountServerWebContentsView } from "./unmount.ts";

async function mountShown() {
  const page = await mountLoaded();
  setActiveServerWebContentsView(tab());
  return page;
}

async function answer(button: string): Promise<void> {
  // Requiring exactly one box also catches a question that was asked twice.
  assert.equal(boxes.list().length, 1);
  boxes.answer(boxes.list()[0]!.id, { button });
  await settle();
}

test("each hang is asked about once, and the question goes with the hang or the view", async () => {
  const page = await mountShown();
  page.emit("unresponsive");
  page.emit("unresponsive");
  await answer("Wait");
  // Still the same hang, as no 'responsive' came in between. Even a minute later, nothing is asked
  // again.
  page.emit("unresponsive");
  await pass(60_000);
  assert.deepEqual(boxes.list(), []);

  for (const end of [() => page.emit("responsive"), () => unmountServerWebContentsView(tab())]) {
    // Ends the previous hang, so that the next 'unresponsive' counts as a new one.
    page.emit("responsive");
    page.emit("unresponsive");
    assert.equal(boxes.list().length, 1);
    end();
    await settle();
    assert.deepEqual([boxes.list(), page.calls], [[], []]);
  }
});

test("a hung page is reloaded in a new process, unless the old one takes too long to go", async () => {
  const page = await mountShown();
  recordObservedWorkspaceMediaState(page.contents, { state: "meeting-active" });
  page.emit("unresponsive");
  assert.match(boxes.list()[0]!.detail, /call or recording/);
  await answer("Reload");
  // The fake page only records the crash, so the end of its process has to be emitted here. The
  // reload waits for it.
  page.emit("render-process-gone", { reason: "killed", exitCode: 1 });
  page.emit("did-stop-loading");
  await settle();
  // `splice(0)` also empties the list, so the last assertion sees only the second round.
  assert.deepEqual(page.calls.splice(0), ["crash", "reload"]);
  assert.deepEqual(takeEventNames(), ["render-process-gone", "did-start-navigation"]);

  page.emit("unresponsive");
  await answer("Wait");
  reloadServerWebContentsView(tab());
  // The process goes only after ten seconds, which is too late: the crash is recorded, but no
  // reload follows.
  await pass(10_000);
  page.emit("render-process-gone", { reason: "killed", exitCode: 1 });
  await settle();
  assert.deepEqual(page.calls, ["crash"]);
});

test("a hang that nobody sees is asked about only if it is seen a minute later", async () => {
  const page = await mountShown();
  for (const isSeenInTime of [false, true]) {
    host.minimize();
    page.emit("unresponsive");
    await pass(59_999);
    if (isSeenInTime) host.restore();
    // Restoring the window does not bring up the question by itself. It appears at 60,000 ms, one
    // millisecond later.
    assert.deepEqual(boxes.list(), []);
    await pass(1);
    assert.deepEqual([boxes.list().length, page.calls], [isSeenInTime ? 1 : 0, []]);
    page.emit("responsive");
  }
});

test("a page that is being debugged may stand still", async () => {
  const page = await mountShown();
  // Without this, the visible page would be asked about at once.
  page.contents.openDevTools();
  page.emit("unresponsive");
  await pass(60_000);
  assert.deepEqual(boxes.list(), []);
});
