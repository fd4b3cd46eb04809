/*
 * Checks the early mount of the home tab against a fake page that records its calls. The tests
 * share one signed-in server, and cover the cases where nothing stays mounted, then the grace
 * period with and without adoption.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { session } from "electron";
import { HOME_TAB_ID } from "../../servers/server.shared.ts";
import { getServerId, getServerPartition } from "../../servers/serverIdentity.shared.ts";
import { buildViewKey } from "../../servers/viewKey.shared.ts";
import { setCurrentViewState } from "../../state/settings/currentView.shared.ts";
import { SERVERS_LOADED } from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";
import { advanceTime, pageOf, SERVER_URL, tab, takeEvents } from "../../testing/testViews.ts";
import { mountSelectedHomeAhead } from "./earlyHomeMount.ts";
import { hasHeldEvents, releaseHeldEvents } from "./events.ts";
import { setWebContentsViewAttachHandler } from "./mount.ts";

const server = { url: SERVER_URL, workspaceUserId: 1, lastPath: `${SERVER_URL}documents` };
const home = tab(HOME_TAB_ID, getServerId(server));
// Mounting may read the session's cookies, so the fake session answers with none.
Object.assign(session.fromPartition(getServerPartition(server)).cookies, { get: async () => [] });
dispatch({ type: SERVERS_LOADED, payload: { servers: [server], selected: home.serverId } });

test("mounts nothing for the sign-in view, and holds no events after a failed mount", () => {
  setCurrentViewState("add-new-server");
  mountSelectedHomeAhead();
  assert.equal(pageOf(home), undefined);

  setCurrentViewState({ url: home.serverId });
  // The handler throws during the mount, after the holding of events has begun, so this covers the
  // clean-up as well.
  setWebContentsViewAttachHandler(() => assert.fail());
  mountSelectedHomeAhead();
  setWebContentsViewAttachHandler(null);
  assert.deepEqual([pageOf(home), hasHeldEvents(buildViewKey(home))], [undefined, false]);
});

test("loads lastPath in the home view, and unmounts it after 30 seconds unless adopted", async () => {
  for (const isAdopted of [false, true]) {
    mountSelectedHomeAhead();
    await advanceTime(29_999);
    // The page is loading by now, yet no event has reached the host, because they are still held.
    assert.deepEqual([pageOf(home)?.calls, takeEvents()], [[`load ${server.lastPath}`], []]);
    if (isAdopted) releaseHeldEvents(buildViewKey(home));
    // This completes the 30,000 ms. The first round ends unmounted, so the second can mount
    // afresh.
    await advanceTime(1);
    assert.equal(pageOf(home) !== undefined, isAdopted);
  }
});
