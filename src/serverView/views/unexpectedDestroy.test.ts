/*
 * Checks that a workspace view whose page is destroyed unexpectedly is rebuilt, and when that
 * stops happening by itself. The tests mount a loaded view, destroy its page, let the recovery run
 * with `settle`, and then examine the new view and the events sent to the host. Taking the events
 * also empties the expectation for the next check, so the order of losses and assertions matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  host,
  mountLoaded,
  OTHER_SERVER_ID,
  PLACE,
  pageOf,
  pass,
  SERVER_ID,
  SERVER_URL,
  settle,
  tab,
  takeEvents,
  viewOf,
} from "../../testing/testViews.ts";
import { getActiveKey } from "../../workspaceContents/workspaceContents.ts";
import { hideAllServerWebContentsViews, setActiveServerWebContentsView } from "./activation.ts";
import { setServerWebContentsViewBounds } from "./bounds.ts";
import { setWebContentsViewAttachHandler } from "./mount.ts";
import { navigateServerWebContentsView } from "./navigate.ts";
import { reloadServerWebContentsView } from "./reload.ts";
import { recoverUnexpectedlyDestroyedServerViews } from "./unexpectedDestroy.ts";
import { unmountAllForServer, unmountServerWebContentsView } from "./unmount.ts";

const ROOM = `${SERVER_URL}chats/studio`;

/**
 * Looks the page up anew each round, because every recovery builds another one. Where no view came
 * back, the next round throws, so this also proves that the one before recovered.
 */
async function lose(times: number): Promise<void> {
  for (let count = 0; count < times; count += 1) {
    pageOf()!.destroy();
    await settle();
  }
}

const takeLosses = () => takeEvents().flatMap(({ data }) => data.reason ?? []);

test("a lost view comes back where it was, shown and with the keyboard, but not in full screen", async () => {
  const page = await mountLoaded();
  setActiveServerWebContentsView(tab());
  page.emit("did-navigate-in-page", ROOM, true);
  page.emit("enter-html-full-screen");
  await lose(1);
  await settle();
  assert.deepEqual(pageOf()?.calls, [`load ${ROOM}`, "focus"]);
  assert.deepEqual([viewOf().getBounds(), viewOf().getVisible()], [PLACE, true]);
  assert.deepEqual([host.contentView.children, takeLosses()], [[viewOf()], []]);
});

test("what is asked of a view while it is lost holds for the one that comes back", async () => {
  const page = await mountLoaded();
  setActiveServerWebContentsView(tab());
  page.destroy();
  const bounds = { ...PLACE, width: 500 };
  setServerWebContentsViewBounds({ ...tab(), bounds });
  // The second address belongs to no workspace here. It must neither load nor displace ROOM, which
  // stays the only load of the new page.
  for (const url of [ROOM, "https://example.com/"]) navigateServerWebContentsView({ ...tab(), url });
  hideAllServerWebContentsViews();
  await settle();
  assert.deepEqual([pageOf()?.calls, viewOf().getBounds(), getActiveKey()], [[`load ${ROOM}`], bounds, null]);

  // Unmounting before `settle` catches the recovery while it is still pending, and must cancel it.
  pageOf()!.destroy();
  unmountServerWebContentsView(tab());
  await settle();
  assert.deepEqual(host.contentView.children, []);
});

test("the fourth loss within half a minute is the person's to mend, who then has three more", async () => {
  await mountLoaded();
  await lose(3);
  // Just past the half minute, so the first three losses no longer count and three more are
  // recovered silently.
  await pass(30_001);
  await lose(3);
  assert.deepEqual(takeLosses(), []);

  for (const mend of [
    () => reloadServerWebContentsView(tab()),
    () => recoverUnexpectedlyDestroyedServerViews(SERVER_ID),
    () => recoverUnexpectedlyDestroyedServerViews(SERVER_URL),
    () => mountLoaded(),
  ]) {
    // The three losses that ended the previous round make this the fourth, so it is reported and
    // no view remains.
    await lose(1);
    assert.deepEqual([takeLosses(), host.contentView.children], [["repeated-unexpected-destroyed"], []]);
    assert.equal(recoverUnexpectedlyDestroyedServerViews(OTHER_SERVER_ID), false);
    await mend();
    await lose(3);
  }

  await lose(1);
  unmountAllForServer(SERVER_ID);
  assert.equal(recoverUnexpectedlyDestroyedServerViews(SERVER_ID), false, "a removed workspace stays away");
});

test("a view that can't be built again says so, and waits for a reload", async () => {
  await mountLoaded();
  // Makes every attempt to build a view throw. The recovery and the reload below each fail once,
  // hence two reports.
  setWebContentsViewAttachHandler(() => assert.fail());
  await lose(1);
  reloadServerWebContentsView(tab());
  setWebContentsViewAttachHandler(null);
  assert.deepEqual([takeLosses(), pageOf()], [["unexpected-destroyed", "unexpected-destroyed"], undefined]);
  reloadServerWebContentsView(tab());
  assert.deepEqual(viewOf().getBounds(), PLACE);
});
