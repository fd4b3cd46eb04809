/*
 * Runs the main process's action bus against simulated pages and checks what crosses the border in
 * both directions. The bus is created once and the main store is shared by the tests, so only the
 * server list is reset before each one. A trusted page loads its own copy of the store modules and
 * connects through its bridge. Messages travel asynchronously, so the tests call `settle` before
 * they look at the outcome. What a page may see or send depends on how its contents was
 * registered: as a root page, an overlay or a hosted workspace.
 */
import assert from "node:assert/strict";
import { before, beforeEach, mock, test } from "node:test";
import type { WebContents } from "electron";
import { openPage, runtime, settle, type TestPageProcess } from "../testing/testPageProcesses.ts";
import * as actionBus from "./actionBus.ts";
import {
  ACTION_BUS_FORWARD_CHANNEL,
  ACTION_BUS_INITIAL_STATE_CHANNEL,
  INITIAL_STATE_BOUNDARY,
} from "./actionBusProtocol.shared.ts";
import * as actions from "./actions.shared.ts";
import { createMainActionBus } from "./mainStore.ts";
import {
  createRestrictedOverlayState,
  OVERLAY_ORIGINATED_ACTIONS,
  projectOverlayAction,
} from "./overlayProjection.shared.ts";
import { omitRefreshTokenFields } from "./refreshTokenFields.shared.ts";
import type { RootState } from "./rootState.shared.ts";
import { dispatch, getState, listen } from "./store.shared.ts";

/**
 * A page needs the connecting functions and the plain store, which live in two modules.
 */
type PageStore = typeof import("./pageStore.shared.ts") & typeof import("./store.shared.ts");

/** Runs in the main process after the initial state is read and before the reply is sent. */
let duringReply = () => {};

before(() => {
  createMainActionBus({
    registerInitialStateHandler: (handler) =>
      runtime.channels.handle(ACTION_BUS_INITIAL_STATE_CHANNEL, ({ sender }) => {
        // The state is read before the hook runs, so an action dispatched by the hook is missing
        // from this reply and has to reach the page separately.
        const state = handler(sender);
        duringReply();
        return state;
      }),
    registerRendererActionHandler: (handler) => runtime.channels.on(ACTION_BUS_FORWARD_CHANNEL, handler),
  });
});

const server = { url: "https://team.example.com/", id: "team" };

beforeEach(() => {
  // Resets the hook, so that a dispatch set up by one test does not run in the next.
  duringReply = () => {};
  // Replaces the server list, which also clears titles and badges left by earlier tests. Accounts
  // in the main store are not reset.
  dispatch({
    type: actions.SERVERS_LOADED,
    payload: { servers: [server, { url: "https://b.example.com/" }] },
  });
});

const titleOf = (state: RootState) => state.servers[0]?.pageTitle;
const changeTitle = (pageTitle: string) =>
  dispatch({ type: actions.WORKSPACE_VIEW_PAGE_TITLE_CHANGED, payload: { url: server.url, pageTitle } });

/**
 * The same function strips tokens from the state and from actions, since both can contain
 * accounts.
 */
const ROOT_PAGE_TRUST = { projectState: omitRefreshTokenFields, projectAction: omitRefreshTokenFields };

/**
 * Trust is granted before the page requests anything, because an unregistered page would be
 * treated differently.
 */
async function openTrustedPage(): Promise<TestPageProcess & { store: PageStore }> {
  const page = openPage();
  actionBus.markRendererAsTrustedDispatcher(page.contents, ROOT_PAGE_TRUST);
  // Loading through the page gives it modules of its own, so its state is separate from the main
  // store imported above.
  const store = {
    ...(await page.load<PageStore>(import.meta.resolve("./store.shared.ts"))),
    ...(await page.load<PageStore>(import.meta.resolve("./pageStore.shared.ts"))),
  };
  return { ...page, store };
}

test("delivers each action to a page exactly once, in the initial state or after it", async () => {
  const { store, bridge, contents } = await openTrustedPage();
  const observed: unknown[] = [];
  // Simulate a reload: the contents is already connected, so actions are sent before the new initial state.
  await bridge.invoke(ACTION_BUS_INITIAL_STATE_CHANNEL);
  // Deliberately not awaited: the next title change runs before the main process answers, so it is
  // part of the state that the page receives.
  const connected = store.connectRendererStore(bridge, ({ payload }) => observed.push(payload?.pageTitle));
  changeTitle("in the state");
  duringReply = () => changeTitle("after the state");
  await connected;
  assert.equal(titleOf(store.getState()), "after the state");
  changeTitle("live");
  await settle();
  // "in the state" was also sent as an action, because the page was already connected, but it must
  // not be observed a second time. The change made during the reply is not in the state and must
  // arrive as an action.
  assert.deepEqual(observed, ["after the state", "live"]);
  assert.equal(titleOf(store.getState()), "live");
  contents.emit("destroyed");
});

test("ignores actions from before the boundary that arrive after the initial state", async () => {
  const { store, bridge, contents } = await openTrustedPage();
  const state = await bridge.invoke(ACTION_BUS_INITIAL_STATE_CHANNEL);
  let deliver = (_message: unknown) => {};
  const disconnected = {
    send: () => {},
    invoke: async () => state,
    on: (_channel: string, listener: typeof deliver) => {
      deliver = listener;
      return () => {};
    },
  };
  const observed: string[] = [];
  const connected = store.connectRendererStore(disconnected, ({ type }) => observed.push(type));
  // Three moments are covered: before the state is there, after the state but ahead of the
  // boundary, and after the boundary. Only the last may reach the observer, because the state
  // already includes what came before the boundary.
  deliver({ type: "early" });
  await connected;
  deliver({ type: "overtaken" });
  deliver(INITIAL_STATE_BOUNDARY);
  deliver({ type: "new" });
  assert.deepEqual(observed, ["new"]);
  contents.emit("destroyed");
});

test("forwards a page's action to the main process and other pages, but not back to the sender", async () => {
  const [one, other] = [await openTrustedPage(), await openTrustedPage()];
  await Promise.all([one, other].map(({ store, bridge }) => store.connectRendererStore(bridge)));
  // Discards what connecting delivered, so the counts below cover just the sorted action.
  one.received.length = other.received.length = 0;
  const sorted = { type: actions.SIDE_BAR_SERVERS_SORTED, payload: ["https://b.example.com/", server.url] };
  one.store.dispatch(sorted);
  await settle();
  // The order must change in the main store and in both page stores. The sender applied its own
  // action locally, so it receives no message, while the other page receives one.
  for (const state of [getState(), one.store.getState(), other.store.getState()]) {
    assert.equal(state.servers[0]?.url, "https://b.example.com/");
  }
  assert.deepEqual([one.received.length, other.received.length], [0, 1]);

  // A local dispatch empties the server list in this page alone: the main store keeps its two
  // servers and the message counts stay the same.
  one.store.dispatchLocal({ type: actions.SERVERS_LOADED, payload: { servers: [] } });
  await settle();
  assert.equal(getState().servers.length, 2);
  assert.deepEqual([one.received.length, other.received.length], [0, 1]);
});

test("never sends refresh tokens to a page, and rejects actions from a page that contain one", async () => {
  const page = await openTrustedPage();
  const account = { accessToken: "access", userHash: "u1", email: "a@example.com", expiresAt: 1 };
  const accounts = [{ ...account, refreshToken: "SECRET" }];
  const loaded = { type: actions.PALVIX_ACCOUNTS_LOADED, payload: { accounts } } as const;
  // Dispatched before connecting, so the token is in the main state when the page asks for it. The
  // second dispatch below tests the same for a live action.
  dispatch(loaded);
  await page.store.connectRendererStore(page.bridge);
  dispatch({ ...loaded, payload: { accounts: [{ ...accounts[0]!, refreshToken: "SECRET2" }] } });
  await settle();
  assert.equal(page.received.length, 3, "boundary, state and action");
  // The pattern matches field names as well as values, so even an empty token field would fail.
  assert.doesNotMatch(JSON.stringify(page.received), /SECRET|refresh_?token/i);

  const listener = mock.fn();
  const undo = listen(actions.PALVIX_ACCOUNTS_LOADED, listener);
  // The first action contains a filled token and the second hides one inside a nested list. The
  // third has an empty token field, which carries no secret and is accepted, hence one call to the
  // listener.
  page.bridge.send(ACTION_BUS_FORWARD_CHANNEL, loaded);
  page.bridge.send(ACTION_BUS_FORWARD_CHANNEL, { type: "test", payload: { deep: [{ refresh_token: "x" }] } });
  page.bridge.send(ACTION_BUS_FORWARD_CHANNEL, {
    ...loaded,
    payload: { accounts: [{ ...account, refreshToken: "" }] },
  });
  await settle();
  undo();
  assert.equal(listener.mock.callCount(), 1);
});

test("ignores the workspaces that a page adds for an account that was just signed out", async () => {
  const { bridge, contents } = await openTrustedPage();
  const workspace = { url: "https://late.example.com/", accountUserHash: "u2" };
  // Reports whether the workspace is present in the main store after the page has asked for it.
  const addWorkspace = async () => {
    bridge.send(ACTION_BUS_FORWARD_CHANNEL, {
      type: actions.PALVIX_ADD_WORKSPACE,
      payload: { server: workspace },
    });
    await settle();
    return getState().servers.some(({ url }) => url === workspace.url);
  };
  const account = { accessToken: "a", refreshToken: "r", userHash: "u2", email: "", expiresAt: 1 };
  dispatch({ type: actions.PALVIX_ACCOUNTS_LOADED, payload: { accounts: [account] } });
  assert.equal(await addWorkspace(), true);
  dispatch({ type: actions.PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash: "u2" } });
  // False shows two things: the late action was ignored, and the workspace added a moment ago went
  // away with its account.
  assert.equal(await addWorkspace(), false);
  contents.emit("destroyed");
});

test("accepts a list of workspaces from a page that names no synced accounts", async () => {
  const { bridge, contents } = await openTrustedPage();
  const listener = mock.fn();
  const undo = listen(actions.PALVIX_WORKSPACES_LOADED, listener);
  // The payload omits the synced accounts, and the listener must still be called once.
  const payload = { workspaces: [] };
  bridge.send(ACTION_BUS_FORWARD_CHANNEL, { type: actions.PALVIX_WORKSPACES_LOADED, payload });
  await settle();
  undo();
  assert.equal(listener.mock.callCount(), 1);
  contents.emit("destroyed");
});

test("gives the overlay no accounts or workspaces, and accepts only its dialog actions", async () => {
  const page = openPage();
  actionBus.markRendererAsTrustedDispatcher(page.contents, {
    projectState: createRestrictedOverlayState,
    projectAction: projectOverlayAction,
    originatedActions: OVERLAY_ORIGINATED_ACTIONS,
  });
  const state = (await page.bridge.invoke(ACTION_BUS_INITIAL_STATE_CHANNEL)) as RootState;
  // The main store holds two servers at this point, so the empty list comes from the projection.
  assert.deepEqual([state.servers, state.palvix.accounts, state.palvix.isAuthenticated], [[], [], false]);
  assert.equal(state.palvix.rootDomain, getState().palvix.rootDomain);

  const dispatchedTypes: string[] = [];
  // Listens to every action type, so a wrongly accepted action would show up whatever its type.
  const undo = listen(
    () => true,
    ({ type }) => dispatchedTypes.push(type),
  );
  page.bridge.send(ACTION_BUS_FORWARD_CHANNEL, { type: actions.MENU_BAR_ABOUT_CLICKED });
  page.bridge.send(ACTION_BUS_FORWARD_CHANNEL, { type: actions.ABOUT_DIALOG_DISMISSED });
  await settle();
  undo();
  // Both actions are sent the same way, but just the one that dismisses the dialog is listed as
  // coming from the overlay.
  assert.deepEqual(dispatchedTypes, [actions.ABOUT_DIALOG_DISMISSED]);
  // The accepted action changes the main store and is still not sent to the overlay.
  assert.equal(page.received.length, 2, "boundary and state, no actions");
});

test("accepts only badges and sign-in states from a hosted page's main frame, for its own workspace", async () => {
  const page = openPage();
  // This is the second server, whereas the page is bound to the first. A badge that lands on the
  // first proves that the binding decides and not the URL in the payload.
  const url = "https://b.example.com/";
  const sendBadge = async (badge: unknown, change: object = {}) => {
    const payload = { url, badge, ...change };
    page.bridge.send(ACTION_BUS_FORWARD_CHANNEL, { type: actions.WORKSPACE_VIEW_UNREAD_CHANGED, payload });
    await settle();
    return getState().servers.map((workspace) => workspace.badge);
  };
  assert.deepEqual(await sendBadge(1), [undefined, undefined], "not bound to a workspace yet");
  actionBus.registerWorkspaceRendererActionScope(page.contents, server.url);
  assert.deepEqual(await sendBadge(2), [2, undefined]);
  // Too large, negative, fractional, text and null: each must leave the badge at 2.
  for (const badge of [10_000, -1, 2.5, "3", null]) assert.deepEqual(await sendBadge(badge), [2, undefined]);
  // The payload's URL is checked even though it does not choose the workspace: an empty one, one
  // of 4097 characters and a number are refused.
  for (const url of ["", "x".repeat(4097), 1]) assert.deepEqual(await sendBadge(3, { url }), [2, undefined]);
  // The badge itself is valid, so the action is refused because of the oversized extra field.
  assert.deepEqual(await sendBadge(3, { junk: "x".repeat(262_144) }), [2, undefined]);
  assert.deepEqual(await sendBadge("•"), ["•", undefined]);

  // The title action is not among those a hosted page may send, so the title stays undefined
  // although the page is bound.
  const payload = { url, badge: 1, userLoggedIn: true, pageTitle: "Forged" };
  page.bridge.send(ACTION_BUS_FORWARD_CHANNEL, { type: actions.WORKSPACE_VIEW_PAGE_TITLE_CHANGED, payload });
  await settle();
  assert.equal(titleOf(getState()), undefined);

  // Changes the identity of the main frame, as if another document had been loaded. Messages from
  // the old frame no longer match, so the badge stays and the state request gets just the root
  // domain and an empty server list.
  Object.assign(page.contents, { mainFrame: { processId: 0, frameToken: "next document" } });
  assert.deepEqual(await sendBadge(4), ["•", undefined]);
  assert.deepEqual(await page.bridge.invoke(ACTION_BUS_INITIAL_STATE_CHANNEL), {
    palvix: { rootDomain: getState().palvix.rootDomain },
    servers: [],
  });
});

test("connectRendererStore rejects and stops listening if the initial state request fails", async () => {
  const { store, bridge } = await openTrustedPage();
  const stopped = mock.fn();
  const failing = {
    ...bridge,
    // `on` returns the function that unsubscribes, so counting its calls shows whether the
    // listener was removed.
    on: () => stopped,
    invoke: () => Promise.reject(new Error("refused")),
  };
  // The original error must come through, not a replacement.
  await assert.rejects(store.connectRendererStore(failing), /refused/);
  assert.equal(stopped.mock.callCount(), 1);
});

test("ignores send errors for a destroyed page and revokes its trust", () => {
  const { contents } = openPage();
  Object.assign(contents, {
    send: () => {
      throw new Error("Object has been destroyed");
    },
  });
  actionBus.markRendererAsTrustedDispatcher(contents, ROOT_PAGE_TRUST);
  // `send` throws here as it does for a destroyed page. The test passes only if the error is
  // swallowed, since a page may go away at any time.
  actionBus.sendActionToRenderer(contents as WebContents, { type: "test" });
  // Trust is tied to the lifetime of the contents and must end with this event.
  contents.emit("destroyed");
  assert.equal(actionBus.isRendererTrustedDispatcher(contents), false);
});
