import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { Notification, powerMonitor } from "electron";
import type { IncomingCallState } from "../../ipc/contracts/callContracts.shared.ts";
import { startTestNotifiers } from "../../testing/testNotifiers.ts";

const TEN_MINUTES = 600_000;

type Started = Awaited<ReturnType<typeof startTestNotifiers>>;
type TestPage = InstanceType<Started["TestWorkspacePage"]>;

async function start(t: TestContext, count = 1, prepare: (started: Started) => void = () => {}) {
  const context = await startTestNotifiers(t, count);
  prepare(context);
  const { load, store, notifiers, workspaces, serverIds } = context;
  const { notifierServedWorkspacesAtom } = await load<
    typeof import("../../state/live/servedWorkspaces.shared.ts")
  >("../state/live/servedWorkspaces.shared.ts");
  const { setWorkspaceLifecycle } = await load<
    typeof import("../../state/settings/workspaceSettings.shared.ts")
  >("../state/settings/workspaceSettings.shared.ts");
  const { setCurrentViewState } = await load<typeof import("../../state/settings/currentView.shared.ts")>(
    "../state/settings/currentView.shared.ts",
  );
  const { setExternalMeeting, externalMeetingAtom } = await load<
    typeof import("../../state/live/meetingState.shared.ts")
  >("../state/live/meetingState.shared.ts");
  const { subscribeToNotifierRings } = await load<typeof import("./notifierRings.ts")>(
    "../notifications/notifiers/notifierRings.ts",
  );
  const shown: string[] = [];
  t.mock.method(Notification.prototype, "show", function (this: Notification) {
    shown.push(this.title);
  });
  let ring: IncomingCallState | null = null;
  subscribeToNotifierRings((_owner, next) => {
    ring = next;
  });
  notifiers.start();
  await context.advance(1000);
  return {
    ...context,
    workspace: workspaces[0]!,
    serverId: serverIds[0]!,
    setWorkspaceLifecycle,
    setCurrentViewState,
    setMeeting: (changes: object) =>
      setExternalMeeting({ ...store.desktopStore.get(externalMeetingAtom), ...changes }),
    readServed: () => store.desktopStore.get(notifierServedWorkspacesAtom),
    readRing: () => ring?.caller_name,
    takeShown: () => shown.splice(0),
  };
}

test("connects one workspace after the other, and none while pages always stay loaded", async (t) => {
  const { sockets, readServed, serverIds, setWorkspaceLifecycle, advance } = await start(t, 5);
  assert.equal(new Set(sockets.map(({ createdAt }) => createdAt)).size, 5);
  assert.deepEqual(readServed(), serverIds.toSorted());

  setWorkspaceLifecycle("always-live");
  assert.deepEqual(readServed(), []);
  assert.ok(sockets.every(({ readyState }) => readyState === 3));
  setWorkspaceLifecycle("lazy");
  await advance(1000);
  assert.equal(readServed().length, 5);
});

test("hands over to a page that has been loaded for six seconds, and back", async (t) => {
  const { advance, TestWorkspacePage, workspace, takeShown, readRing, readBadges } = await start(t);
  workspace.ring();
  workspace.receiveMessage("general");
  await advance(2000);
  assert.deepEqual([takeShown(), readRing(), readBadges()], [["Grace"], "team0 call 1", [1]]);

  const page = new TestWorkspacePage(0, "a tab");
  const home = new TestWorkspacePage(0);
  for (const load of [page, home]) load.startLoad();
  await advance(7000);
  assert.ok(readRing());
  page.finishLoad();
  home.failLoad();
  await advance(5900);
  assert.ok(readRing());
  await advance(200);
  assert.equal(readRing(), undefined);
  page.startDownload();
  workspace.receiveMessage("general");
  await advance(2000);
  assert.deepEqual([takeShown(), readBadges()], [[], [1]]);

  page.crash();
  await advance(2000);
  assert.deepEqual([readRing(), readBadges()], ["team0 call 1", [2]]);
  workspace.receiveMessage("general");
  await advance();
  assert.deepEqual(takeShown(), ["Grace"]);
  page.startLoad();
  page.finishLoad();
  await advance(6100);
  assert.equal(readRing(), undefined);
  page.destroy();
  assert.ok(readRing());
});

test("takes a call over while its page reloads, and gives it back to the page", async (t) => {
  const { advance, TestWorkspacePage, workspace, readRing } = await start(t);
  const page = new TestWorkspacePage(0);
  page.startLoad();
  page.finishLoad();
  await advance(7000);
  workspace.ring();
  await advance();
  assert.equal(readRing(), undefined);
  page.startLoad();
  assert.ok(readRing());
  page.finishLoad();
  await advance(6100);
  assert.equal(readRing(), undefined);
});

for (const [error, load] of Object.entries<(page: TestPage) => void>({
  "a network error": (page) => page.failLoad(),
  "the service's error page": (page) => {
    page.startLoad(502);
    page.finishLoad();
  },
})) {
  test(`notifies in place of a page that showed ${error} before the notifiers started`, async (t) => {
    const { advance, workspace, takeShown } = await start(t, 1, ({ TestWorkspacePage }) =>
      load(new TestWorkspacePage(0)),
    );
    await advance(30_000);
    workspace.receiveMessage("general");
    await advance(1000);
    assert.deepEqual(takeShown(), ["Grace"]);
  });
}

test("does not repeat a page's notifications when the clock is set back", async (t) => {
  const { advance, TestWorkspacePage, workspace, takeShown } = await start(t);
  const page = new TestWorkspacePage(0);
  page.startLoad();
  page.finishLoad();
  await advance(7000);
  // As on a computer that learns the right time only after Zorbel has started.
  t.mock.timers.setTime(Date.now() - 5000);
  workspace.receiveMessage("general");
  await advance(1000);
  assert.deepEqual(takeShown(), []);
});

test("lets the home page of an unselected workspace go, unless a meeting is being transcribed", async (t) => {
  const { notifiers, serverId, serverIds, setCurrentViewState, setMeeting, workspace, advance } = await start(
    t,
    2,
  );
  const canDiscard = () => notifiers.canDiscardWorkspacePage(serverId);
  assert.ok(canDiscard());
  setCurrentViewState({ url: serverId });
  assert.ok(!canDiscard());
  setCurrentViewState({ url: serverIds[1]! });
  for (const meeting of [{ status: "streaming" }, { status: "idle", pausedAt: 1 }]) {
    setMeeting(meeting);
    assert.ok(!canDiscard());
  }
  setMeeting({ pausedAt: null });
  assert.ok(canDiscard());
  workspace.cut(true);
  assert.ok(!canDiscard());
  await advance(3000);
  assert.ok(canDiscard());
});

test("gives the workspace back to its page after 90 seconds without a connection", async (t) => {
  const { workspace, readServed, advance, takeShown } = await start(t);
  workspace.isReachable = false;
  workspace.cut(true);
  await advance(89_000);
  assert.equal(readServed().length, 1);
  await advance(2000);
  assert.deepEqual(readServed(), []);
  workspace.receiveMessage("general");
  workspace.isReachable = true;
  await advance(40_000);
  assert.equal(readServed().length, 1);
  assert.deepEqual(takeShown(), ["New messages in 1 chat"]);
});

test("stops as soon as the user signs out, and starts again if that fails", async (t) => {
  const { load, workspace, readRing, advance } = await start(t);
  const { logoutAllAccounts, prepareForSignOut } = await load<
    typeof import("../../palvix/accounts/signOut.ts")
  >("../palvix/accounts/signOut.ts");
  workspace.ring();
  await advance();
  assert.ok(readRing());
  // Keeps the sign-out from going on.
  prepareForSignOut(() => new Promise(() => {}));
  const signOut = assert.rejects(logoutAllAccounts({ id: 1 }), /Could not clear/);
  await advance(3000);
  assert.deepEqual([readRing(), workspace.isConnected], [undefined, false]);
  await advance(30_000);
  await signOut;
  assert.ok(workspace.isConnected);
});

test("leaves a workspace to its page for ten minutes if its calls cannot be read", async (t) => {
  const { workspace, readServed, advance, sockets, takePaths } = await start(t);
  workspace.areCallsDown = true;
  workspace.cut(true);
  await advance(2000);
  takePaths();
  await advance(23_000);
  assert.equal(takePaths().filter((path) => path.includes("/call/active")).length, 3);
  assert.deepEqual(readServed(), []);
  workspace.areCallsDown = false;
  const { length } = sockets;
  await advance(TEN_MINUTES - 30_000);
  assert.equal(sockets.length, length);
  await advance(60_000);
  assert.equal(readServed().length, 1);
});

test("summarises what was missed during a sleep in one notification", async (t) => {
  const { workspaces, advance, takeShown, readServed } = await start(t, 2);
  const [first, second] = workspaces as [(typeof workspaces)[0], (typeof workspaces)[0]];
  first.receiveMessage("seen");
  await advance(60_000);
  assert.deepEqual(takeShown(), ["Grace"]);

  powerMonitor.emit("suspend");
  for (const workspace of workspaces) workspace.cut(false);
  first.receiveMessage("general");
  first.receiveMessage("general");
  for (let count = 0; count < 3; count += 1) first.addItem();
  second.addItem().isRead = true;
  await advance(1000);
  powerMonitor.emit("resume");
  await advance(2000);
  assert.deepEqual(takeShown(), ["New messages in 1 chat · 3 new notifications"]);
  assert.equal(readServed().length, 2);
  powerMonitor.emit("unlock-screen");
  await advance(2000);
  assert.deepEqual(takeShown(), []);
});

test("a summary of missed chats leads to them, and a later one of other notifications does not", async (t) => {
  const { load, workspace, advance, takeShown } = await start(t);
  const { notificationRegistry } = await load<typeof import("../notificationRegistry.ts")>(
    "../notifications/notificationRegistry.ts",
  );
  const readTargets = () =>
    [...notificationRegistry.notificationStates.values()].map(
      ({ targetUrl }) => targetUrl && new URL(targetUrl).pathname,
    );
  workspace.cut(true);
  workspace.receiveMessage("general");
  await advance(3000);
  assert.deepEqual([takeShown(), readTargets()], [["New messages in 1 chat"], ["/chats"]]);
  await advance(60_000);
  workspace.cut(true);
  workspace.addItem();
  await advance(3000);
  assert.deepEqual([takeShown(), readTargets()], [["1 new notification"], [undefined]]);
});
