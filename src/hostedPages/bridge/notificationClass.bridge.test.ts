/*
 * Exercises the page's `Notification` class together with the bridge behind it, with a stub in
 * place of the main process. Creations and destructions are read from the messages that the bridge
 * sends, while events travel the other way through `push`. Creation is asynchronous, so the tests
 * settle after constructing a notification and before they look at messages or emit events.
 * Further tests cover service worker registrations and the permission state.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { type BridgeSetting, loadWorkspaceBridge, PAGE_ROOT, settle } from "../../testing/testBridge.ts";

const CREATE = "notifications/create-direct";
const CHAT = `${PAGE_ROOT}chats/7`;

/** Answers each creation with the request's tag or a new id, as the main process does. */
function loadPage(setting: BridgeSetting = {}) {
  const bridge = loadWorkspaceBridge(setting);
  const { window, main, push, takeMessages } = bridge;
  // Ids count up for each loaded page, so its first notification is "id 1".
  let created = 0;
  main.answer = (channel) => {
    if (channel !== CREATE) return undefined;
    created += 1;
    return `id ${created}`;
  };
  return {
    ...bridge,
    Notification: window.Notification,
    // Empties the whole message list, so messages on other channels are dropped here too.
    takeCalls: () => takeMessages().filter(([channel]) => String(channel).startsWith("notifications/")),
    /** Sends an event as the main process does, and returns the page's answer once there is one. */
    async emit(id: string, type: string, detail?: object) {
      push("notifications/direct-event", "request", id, { type, detail });
      await settle();
      // The reply channel ends in the request id that was pushed above. The result is undefined
      // while the bridge still holds its answer back, as it does after a click.
      const answer = takeMessages().find(([channel]) => channel === "notifications/direct-event@request");
      return answer?.[1];
    },
  };
}

test("sends only the fields that matter, and refuses what exceeds a limit", async () => {
  const { Notification, takeCalls } = loadPage();
  const title = " A ";
  // An undefined last column means that no request may be sent. Unsuitable data, such as a number,
  // is left out instead, and the notification is still created.
  const cases: [name: string, title: unknown, options: object, sent: object | undefined][] = [
    ["title", title, { lang: "en", timestamp: 1 }, { title: "A" }],
    ["blank title", "  ", {}, undefined],
    ["long title", "A".repeat(201), {}, undefined],
    ["long body", title, { body: "A".repeat(2001) }, undefined],
    ["relative icon", title, { icon: "/ada.png" }, { title: "A", icon: `${PAGE_ROOT}ada.png` }],
    ["large icon", title, { icon: `data:${"A".repeat(393_216)}` }, undefined],
    [
      "actions",
      title,
      { actions: [{ title: "Open", action: "x" }] },
      { title: "A", actions: [{ title: "Open" }] },
    ],
    ["five actions", title, { actions: Array(5).fill({ title: "Open" }) }, undefined],
    ["data", title, { data: { url: "/a", secret: 1 } }, { title: "A", data: { url: "/a" } }],
    ["number as data", title, { data: 7 }, { title: "A" }],
    ["long request", title, { url: "A".repeat(8192), path: "A".repeat(8192) }, undefined],
  ];
  for (const [name, given, options, sent] of cases) {
    // Does not throw even for a refused request, because the class turns the failure into an
    // 'error' event.
    new Notification(given, options);
    await settle();
    assert.deepEqual(takeCalls(), sent ? [[CREATE, sent]] : [], name);
  }
});

test("a notification without a target gets the chat on screen as the place to return to", async () => {
  // The page's own `isReturnRoute` does not count: "A" passes false but is sent with true and the
  // chat's address, while "B" has its own path and is sent without the flag.
  const { Notification, takeCalls } = loadPage({ globals: { location: { href: CHAT } } });
  new Notification("A", { isReturnRoute: false });
  new Notification("B", { data: { path: "/boards" }, isReturnRoute: true });
  await settle();
  assert.deepEqual(
    takeCalls().map(([, request]) => request),
    [
      { title: "A", href: CHAT, isReturnRoute: true },
      { title: "B", data: { path: "/boards" } },
    ],
  );
});

test("passes events to listeners and handlers, and 'close' only once", async () => {
  const { Notification, emit, takeCalls, logs } = loadPage();
  const notification = new Notification("A", { body: "text", custom: 1 });
  const events: unknown[] = [];
  for (const type of ["show", "reply", "action", "close"]) {
    notification.addEventListener(type, ({ detail, response }: never) =>
      events.push([type, detail, response]),
    );
  }
  // A handler that throws must not keep later events from arriving. The log check at the end
  // expects the error's name without its message.
  notification.onshow = () => {
    throw new Error("Thrown by the page");
  };
  notification.onclose = () => events.push("onclose");
  await settle();
  // Drops the creation request, so the final check sees only what closing sends.
  takeCalls();
  await emit("id 1", "show");
  await emit("id 1", "reply", { reply: "Yes" });
  await emit("id 1", "action", { index: 1 });
  await emit("id 1", "close");
  // The main process has already reported the close, so this must neither repeat the event nor
  // send a destroy request.
  notification.close();
  await settle();
  // The round trip through JSON turns an undefined `response` into null, which the expected rows
  // rely on.
  assert.deepEqual(JSON.parse(JSON.stringify(events)), [
    ["show", null, null],
    ["reply", { reply: "Yes" }, "Yes"],
    ["action", { index: 1 }, null],
    ["close", null, null],
    "onclose",
  ]);
  assert.deepEqual([notification.body, notification.custom, takeCalls()], ["text", 1, []]);
  assert.deepEqual(logs, ["Error"]);
});

test("answers a click with the chat that the page opens within 4 s", async (t: TestContext) => {
  // Timers and `Date` are mocked together, so a tick advances both by the same amount.
  t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
  const location = { href: PAGE_ROOT };
  const { Notification, emit, takeMessages } = loadPage({ globals: { location } });
  new Notification("A");
  await settle();
  const waitFor = async (milliseconds: number) => {
    // Small steps let promise callbacks run between timers. A wait of 4050 ms takes 27 steps and
    // is the first multiple of 150 beyond 4 s.
    for (let passed = 0; passed < milliseconds; passed += 150) {
      t.mock.timers.tick(150);
      await settle();
    }
    return takeMessages().map(([, answer]) => answer);
  };
  assert.equal(await emit("id 1", "click"), undefined);
  assert.deepEqual(await waitFor(300), []);
  location.href = CHAT;
  assert.deepEqual(await waitFor(150), [{ resolved: { href: CHAT } }]);
  // The second click is followed by no navigation, so its answer comes only when the time is up,
  // and without a chat.
  location.href = PAGE_ROOT;
  await emit("id 1", "click");
  assert.deepEqual(await waitFor(4050), [{ resolved: undefined }]);
});

test("closing a notification does not close the one that replaces it", async () => {
  const { Notification, main, takeCalls } = loadPage();
  // Both creations get the same handle, as happens when a tag replaces a notification.
  main.answer = (channel) => (channel === CREATE ? "room" : undefined);
  const first = new Notification("1", { tag: "room" });
  await settle();
  const second = new Notification("2", { tag: "room" });
  first.close();
  await settle();
  takeCalls();
  // The shared handle must still work for the second notification, although the first was closed
  // after the second was constructed.
  second.close();
  await settle();
  assert.deepEqual(takeCalls(), [["notifications/destroy-direct", "room"]]);
});

test("a service worker's registration shows notifications for the page, and reports a failure", async () => {
  // The polyfill replaces `showNotification` only where the prototype already has such a function,
  // so the stub needs one.
  class ServiceWorkerRegistration {
    showNotification() {}
  }
  const { window, main, takeCalls } = loadPage({ globals: { ServiceWorkerRegistration } });
  const registration = new window.ServiceWorkerRegistration();
  await registration.showNotification("A");
  assert.deepEqual(takeCalls(), [[CREATE, { title: "A" }]]);
  main.answer = () => {
    throw new Error("closing");
  };
  // Unlike the constructor, this method waits for the creation and passes its failure to the
  // caller.
  await assert.rejects(registration.showNotification("A"), /closing/);
});

test("tells the page whether Windows shows notifications", async () => {
  const blocked = { platform: "win32", argv: ["--zorbel-os-notifications-blocked"] };
  const { window, push } = loadWorkspaceBridge({ process: blocked, answer: () => undefined });
  const { Notification } = window;
  assert.deepEqual([Notification.permission, await Notification.requestPermission()], ["denied", "denied"]);
  // The order matters: "default" is ignored, so the permission stays "granted" from the row
  // before.
  for (const [message, permission] of [
    ["granted", "granted"],
    ["default", "granted"],
    ["denied", "denied"],
  ]) {
    push("notifications/os-permission", message);
    assert.equal(Notification.permission, permission);
  }
  assert.equal(loadWorkspaceBridge({ process: { platform: "linux" } }).window.Notification.maxActions, 0);
});
