/*
 * Checks how a link to an unknown workspace is parked and later opened, using the real store with
 * mocked timers. What happens is recorded in one shared list: "refresh" for a sync request,
 * "sign-in" for the add-server action, and the page name when the parked link opens. Each test
 * parks a link and then replaces the server list, since that change makes the parking code look
 * again for a matching workspace.
 */
import assert from "node:assert/strict";
import { beforeEach, mock, test } from "node:test";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import type { WorkspaceEntry } from "../../store/accounts/accounts.shared.ts";
import {
  PALVIX_WORKSPACE_SYNC_REQUESTED,
  SIDE_BAR_ADD_NEW_SERVER_CLICKED,
} from "../../store/actions.shared.ts";
import {
  desktopStore,
  getState,
  INITIAL_STATE,
  listen,
  markStoreReady,
  rootStateAtom,
} from "../../store/store.shared.ts";
import { parkWorkspaceSignInLink } from "./deepLinkParking.ts";

const WORKSPACE = "https://larkspur.palvix.test/";
const ACCOUNT = { accessToken: "", refreshToken: "", userHash: "mara", email: "", expiresAt: 0 };

mock.timers.enable({ apis: ["setTimeout", "Date"] });
markStoreReady();
const events: string[] = [];
listen(PALVIX_WORKSPACE_SYNC_REQUESTED, () => events.push("refresh"));
listen(SIDE_BAR_ADD_NEW_SERVER_CLICKED, () => events.push("sign-in"));

const park = (page: string) => parkWorkspaceSignInLink(WORKSPACE + page, async () => events.push(page));
/**
 * Replaces the whole server list, so a workspace set earlier is gone unless it is passed again.
 */
const setWorkspaces = (url: string) => desktopStore.set(rootStateAtom, { ...getState(), servers: [{ url }] });

/**
 * Starts from the initial state, so it also removes workspaces added earlier in the same test.
 * Parking counts the user as signed in only with both the flag and at least one account.
 */
function signIn(): void {
  const palvix = { ...INITIAL_STATE.palvix, isAuthenticated: true, accounts: [ACCOUNT] };
  desktopStore.set(rootStateAtom, { ...INITIAL_STATE, palvix });
}

beforeEach(() => {
  desktopStore.set(rootStateAtom, INITIAL_STATE);
  // Cleared after the store reset, so events caused by the reset itself are discarded too.
  events.length = 0;
});

test("when signed out, shows sign-in immediately, and opens only the latest link, once, after it", () => {
  park("first");
  park("second");
  setWorkspaces("https://tidewater.palvix.test/");
  assert.deepEqual(events.splice(0), ["sign-in", "sign-in"]);
  setWorkspaces(WORKSPACE);
  setWorkspaces(WORKSPACE);
  assert.deepEqual(events, ["second"]);
});

test("when signed in, waits 8 s for a workspace sync before showing sign-in", () => {
  signIn();
  park("in time");
  // 7999 + 1 ms reaches the 8 s limit after the link has opened, which shows that opening it also
  // cancels the sign-in timer.
  mock.timers.tick(7999);
  setWorkspaces(WORKSPACE);
  mock.timers.tick(1);
  assert.deepEqual(events.splice(0), ["refresh", "in time"]);

  signIn();
  park("late");
  mock.timers.tick(8000);
  setWorkspaces(WORKSPACE);
  assert.deepEqual(events, ["refresh", "sign-in", "late"]);
});

test("shows a hidden workspace again, and never asks for a sign-in, which would not help", () => {
  signIn();
  const entry = { serverId: "larkspur", chatUrl: WORKSPACE, accountUserHash: "mara" } as WorkspaceEntry;
  const palvix = { ...getState().palvix, hiddenWorkspaceIds: ["larkspur"], hiddenWorkspaces: [entry] };
  desktopStore.set(rootStateAtom, { ...getState(), palvix });
  park("hidden");
  mock.timers.tick(8000);
  assert.deepEqual([events, getState().palvix.hiddenWorkspaceIds], [[], []]);
  setWorkspaces(WORKSPACE);
  assert.deepEqual(events, ["hidden"]);
});

test("drops a parked link after 10 minutes, even if the machine was asleep", () => {
  park("slept");
  // Moves the clock without firing timers, as sleep does, so the wall-clock check must drop the
  // link. Exactly 10 minutes already counts as expired.
  mock.timers.setTime(Date.now() + 10 * MS_PER_MINUTE);
  setWorkspaces(WORKSPACE);
  assert.deepEqual(events, ["sign-in"]);
});
