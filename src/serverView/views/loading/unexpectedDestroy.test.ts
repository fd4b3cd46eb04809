/*
 * Follows a view from an unexpected destroy to its recreation, its blocking or its cancellation.
 * The tests destroy the tab's fake page, let the deferred recovery run with `settle`, and then
 * inspect the replacement page's calls, the host window's children and the failure reasons sent.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  advanceTime,
  host,
  mountLoaded,
  OTHER_SERVER_ID,
  pageOf,
  SERVER_ID,
  SERVER_URL,
  settle,
  tab,
  takeEvents,
  VIEW_BOUNDS,
  viewOf,
} from "../../../testing/testViews.ts";
import { getActiveKey } from "../../../workspaceContents/workspaceContents.ts";
import { hideAllServerWebContentsViews, setActiveServerWebContentsView } from "../activation.ts";
import { setWebContentsViewAttachHandler } from "../mount.ts";
import { setServerWebContentsViewBounds } from "../placement/bounds.ts";
import { unmountAllForServer, unmountServerWebContentsView } from "../unmount.ts";
import { navigateServerWebContentsView } from "./navigate.ts";
import { reloadServerWebContentsView } from "./reload.ts";
import { recoverUnexpectedlyDestroyedServerViews } from "./unexpectedDestroy.ts";

const ROOM = `${SERVER_URL}chats/studio`;

/**
 * Looks the page up afresh in each round, because a recovery replaces it. The `settle` lets that
 * recovery run, so the next round has a page to destroy.
 */
async function destroyPage(times: number): Promise<void> {
  for (let count = 0; count < times; count += 1) {
    pageOf()!.destroy();
    await settle();
  }
}

const takeFailureReasons = () => takeEvents().flatMap(({ data }) => data.reason ?? []);

test("recreates a destroyed view at its URL and bounds, active and focused, not in full screen", async () => {
  const page = await mountLoaded();
  setActiveServerWebContentsView(tab());
  page.emit("did-navigate-in-page", ROOM, true);
  // The bounds expected below are those from before full screen.
  page.emit("enter-html-full-screen");
  await destroyPage(1);
  await settle();
  assert.deepEqual(pageOf()?.calls, [`load ${ROOM}`, "focus"]);
  assert.deepEqual([viewOf().getBounds(), viewOf().getVisible()], [VIEW_BOUNDS, true]);
  assert.deepEqual([host.contentView.children, takeFailureReasons()], [[viewOf()], []]);
});

test("applies requests made while a view is destroyed to the recreated view", async () => {
  const page = await mountLoaded();
  setActiveServerWebContentsView(tab());
  page.destroy();
  const bounds = { ...VIEW_BOUNDS, width: 500 };
  setServerWebContentsViewBounds({ ...tab(), bounds });
  for (const url of [ROOM, "https://example.com/"]) navigateServerWebContentsView({ ...tab(), url });
  // Hiding the views withdraws the pending activation, so the recreated page gets no `focus` call
  // and the active key stays null.
  hideAllServerWebContentsViews();
  await settle();
  assert.deepEqual([pageOf()?.calls, viewOf().getBounds(), getActiveKey()], [[`load ${ROOM}`], bounds, null]);

  pageOf()!.destroy();
  // Unmounts before the deferred recovery has run, which cancels it.
  unmountServerWebContentsView(tab());
  await settle();
  assert.deepEqual(host.contentView.children, []);
});

test("blocks recovery on the fourth destroy in 30 seconds, until a manual one resets the count", async () => {
  await mountLoaded();
  // Three destroys are within the limit. After 30,001 ms they no longer count, so three more are
  // recovered as well.
  await destroyPage(3);
  await advanceTime(30_001);
  await destroyPage(3);
  assert.deepEqual(takeFailureReasons(), []);

  // Every round starts with three destroys on record, so one more makes four and blocks recovery.
  // The manual recovery clears the record, and the three destroys after it bring the count back to
  // three for the next round.
  for (const recover of [
    () => reloadServerWebContentsView(tab()),
    () => recoverUnexpectedlyDestroyedServerViews(SERVER_ID),
    () => recoverUnexpectedlyDestroyedServerViews(SERVER_URL),
    () => mountLoaded(),
  ]) {
    await destroyPage(1);
    assert.deepEqual(
      [takeFailureReasons(), host.contentView.children],
      [["repeated-unexpected-destroyed"], []],
    );
    assert.equal(recoverUnexpectedlyDestroyedServerViews(OTHER_SERVER_ID), false);
    await recover();
    await destroyPage(3);
  }

  await destroyPage(1);
  unmountAllForServer(SERVER_ID);
  assert.equal(recoverUnexpectedlyDestroyedServerViews(SERVER_ID), false, "removed, so not recovered");
});

test("reports a failed recovery and waits for a reload", async () => {
  await mountLoaded();
  setWebContentsViewAttachHandler(() => assert.fail());
  await destroyPage(1);
  // The throwing handler fails both the automatic attempt and this manual one, hence two reasons.
  // The second failure stores the recovery again, so the last reload can still use it.
  reloadServerWebContentsView(tab());
  setWebContentsViewAttachHandler(null);
  assert.deepEqual(
    [takeFailureReasons(), pageOf()],
    [["unexpected-destroyed", "unexpected-destroyed"], undefined],
  );
  reloadServerWebContentsView(tab());
  assert.deepEqual(viewOf().getBounds(), VIEW_BOUNDS);
});
