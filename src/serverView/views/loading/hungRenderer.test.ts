/*
 * Follows a hang from the 'unresponsive' event to the dialog, the answer and the reload, with a
 * fake page and an artificial clock. Ending a page's process is only recorded as "crash", so the
 * tests emit 'render-process-gone' themselves, early or late, to steer what happens next.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { messageBoxControls as dialogs } from "../../../../runtime/shell/dialogs/messageBoxRegistry.ts";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import {
  advanceTime,
  host,
  mount,
  mountLoaded,
  SERVER_URL,
  settle,
  tab,
  takeEventNames,
} from "../../../testing/testViews.ts";
import { recordObservedWorkspaceMediaState } from "../../../workspaceContents/mediaOwnership.ts";
import { setActiveServerWebContentsView } from "../activation.ts";
import { unmountServerWebContentsView } from "../unmount.ts";
import { reloadServerWebContentsView } from "./reload.ts";

async function mountShown() {
  const page = await mountLoaded();
  setActiveServerWebContentsView(tab());
  return page;
}

async function answer(button: string): Promise<void> {
  // Fails on a missing dialog as well as on a second one.
  assert.equal(dialogs.list().length, 1);
  dialogs.answer(dialogs.list()[0]!.id, { button });
  await settle();
}

test("prompts once per hang, and closes the dialog when the page responds or is unmounted", async () => {
  const page = await mountShown();
  page.emit("unresponsive");
  page.emit("unresponsive");
  await answer("Wait");
  // "Wait" covers the rest of this hang, so neither the repeated event nor a further minute brings
  // the dialog back.
  page.emit("unresponsive");
  await advanceTime(60_000);
  assert.deepEqual(dialogs.list(), []);

  for (const end of [() => page.emit("responsive"), () => unmountServerWebContentsView(tab())]) {
    // Starts each round with a responsive page, since a hang that was already prompted for would
    // not prompt again.
    page.emit("responsive");
    page.emit("unresponsive");
    assert.equal(dialogs.list().length, 1);
    end();
    await settle();
    // The dialog closes without an answer, and the page is neither crashed nor reloaded.
    assert.deepEqual([dialogs.list(), page.calls], [[], []]);
  }
});

test("reloads a hung page in a new process, unless the old one takes too long to exit", async () => {
  const page = await mountShown();
  // An active meeting makes the dialog's text mention what a reload would interrupt.
  recordObservedWorkspaceMediaState(page.contents, { state: "meeting-active" });
  page.emit("unresponsive");
  assert.match(dialogs.list()[0]!.detail, /call or recording/);
  await answer("Reload");
  page.emit("render-process-gone", { reason: "killed", exitCode: 1 });
  page.emit("did-stop-loading");
  await settle();
  assert.deepEqual(page.calls.splice(0), ["crash", "reload"]);
  // The 'did-stop-loading' emitted after the crash is missing here, because it is not forwarded as
  // a success while the page has a failure.
  assert.deepEqual(takeEventNames(), ["render-process-gone", "did-start-navigation"]);

  page.emit("unresponsive");
  await answer("Wait");
  reloadServerWebContentsView(tab());
  // Ten seconds is past the limit for the old process, so its exit no longer triggers a reload.
  await advanceTime(10_000);
  page.emit("render-process-gone", { reason: "killed", exitCode: 1 });
  await settle();
  assert.deepEqual(page.calls, ["crash"]);
});

test("loads a page again that hung before its first load committed", async () => {
  // `mount` leaves the first load unfinished, unlike `mountLoaded`.
  const page = mount();
  setActiveServerWebContentsView(tab());
  page.emit("unresponsive");
  await answer("Reload");
  page.emit("render-process-gone", { reason: "killed", exitCode: 1 });
  page.cancelLoad();
  await advanceTime(MS_PER_MINUTE);
  // No page has committed, so the URL is loaded again where the other test expects "reload".
  assert.deepEqual(page.calls, [`load ${SERVER_URL}`, "crash", `load ${SERVER_URL}`]);
});

test("prompts for a hidden page's hang only if the page is visible a minute later", async () => {
  const page = await mountShown();
  for (const isVisibleInTime of [false, true]) {
    host.minimize();
    page.emit("unresponsive");
    // One millisecond short of the minute: there is no dialog yet, even for the window just
    // restored.
    await advanceTime(59_999);
    if (isVisibleInTime) host.restore();
    assert.deepEqual(dialogs.list(), []);
    await advanceTime(1);
    assert.deepEqual([dialogs.list().length, page.calls], [isVisibleInTime ? 1 : 0, []]);
    // Ends the hang, so that the second round starts a new minute.
    page.emit("responsive");
  }
});

test("does not prompt while DevTools is open", async () => {
  const page = await mountShown();
  page.contents.openDevTools();
  page.emit("unresponsive");
  await advanceTime(60_000);
  assert.deepEqual(dialogs.list(), []);
});
