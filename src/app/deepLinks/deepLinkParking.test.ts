import assert from "node:assert/strict";
import { beforeEach, mock, test } from "node:test";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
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
const happened: string[] = [];
listen(PALVIX_WORKSPACE_SYNC_REQUESTED, () => happened.push("refresh"));
listen(SIDE_BAR_ADD_NEW_SERVER_CLICKED, () => happened.push("sign-in"));

const park = (page: string) => parkWorkspaceSignInLink(WORKSPACE + page, async () => happened.push(page));
const setWorkspaces = (...urls: string[]) =>
  desktopStore.set(rootStateAtom, { ...getState(), servers: urls.map((url) => ({ url, title: "" })) });

function signIn(): void {
  const palvix = { ...INITIAL_STATE.palvix, isAuthenticated: true, accounts: [ACCOUNT] };
  desktopStore.set(rootStateAtom, { ...INITIAL_STATE, palvix });
}

beforeEach(() => {
  desktopStore.set(rootStateAtom, INITIAL_STATE);
  happened.length = 0;
});

test("without an account sign-in is shown at once, and the latest link opens after it, once", () => {
  park("first");
  park("second");
  setWorkspaces("https://tidewater.palvix.test/");
  assert.deepEqual(happened.splice(0), ["sign-in", "sign-in"]);
  setWorkspaces(WORKSPACE);
  setWorkspaces(WORKSPACE);
  assert.deepEqual(happened, ["second"]);
});

test("with an account, a refresh has 8 seconds to bring the workspace", () => {
  signIn();
  park("in time");
  mock.timers.tick(7999);
  setWorkspaces(WORKSPACE);
  mock.timers.tick(1);
  assert.deepEqual(happened.splice(0), ["refresh", "in time"]);

  signIn();
  park("late");
  mock.timers.tick(8000);
  setWorkspaces(WORKSPACE);
  assert.deepEqual(happened, ["refresh", "sign-in", "late"]);
});

test("after 10 minutes it is forgotten, also when the machine slept through them", () => {
  park("slept");
  mock.timers.setTime(Date.now() + 10 * MS_PER_MINUTE);
  setWorkspaces(WORKSPACE);
  assert.deepEqual(happened, ["sign-in"]);
});
