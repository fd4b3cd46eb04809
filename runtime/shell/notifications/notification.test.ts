/*
 * Drives notifications from both sides, the application's through the Electron class and the
 * user's through the controls, then compares the resulting events and snapshots. `create` records
 * events as strings, so one array shows both their order and their arguments. The module under
 * test keeps its list, history, failure text and support flag for the whole process, so the tests
 * share them. The first test expects exactly two history entries and therefore has to run before
 * the others.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { Notification } from "electron";
import { notificationControls as notifications, type ShownNotification } from "./notification.ts";

const EVENTS = ["show", "click", "close", "reply", "action", "failed"] as const;

/**
 * Leaves out the event object and joins the rest, so an action arrives as "action 0 -1". The
 * returned array is live and keeps growing after the call.
 */
function create(options: Electron.NotificationConstructorOptions): {
  notification: Notification;
  events: string[];
} {
  const notification = new Notification(options);
  const events: string[] = [];
  for (const event of EVENTS) {
    notification.on(event as "click", (_event, ...details: unknown[]) =>
      events.push([event, ...details].join(" ")),
    );
  }
  return { notification, events };
}

/**
 * The notification code reads `process.platform` at each call, so replacing it after the import
 * works. The original value is put back even if the test fails, or later tests would run under the
 * wrong platform.
 */
function usePlatform(context: TestContext, value: NodeJS.Platform): void {
  const { platform } = process;
  context.after(() => Object.defineProperty(process, "platform", { value: platform }));
  Object.defineProperty(process, "platform", { value });
}

test("each show() uses the current properties, and dismisses the previous notification", () => {
  const { notification, events } = create({ title: "One call", body: "Ada" });
  notification.show();
  notification.title = "Two calls";
  notification.silent = true;
  notification.show();
  assert.deepEqual(
    notifications.list().map(({ title, silent }) => [title, silent]),
    [["Two calls", true]],
  );
  assert.deepEqual(
    notifications.readHistory().map(({ title }) => title),
    ["One call", "Two calls"],
  );
  notification.close();
  // The second call finds nothing shown, so it adds no further 'close'.
  notification.close();
  assert.deepEqual(events, ["show", "close", "show", "close"]);
});

test("on macOS, emits 'click', 'action' and 'reply' for the user's responses", (context) => {
  usePlatform(context, "darwin");
  const { notification, events } = create({
    hasReply: true,
    actions: [{ type: "button", text: "Later" }],
  });
  // Each response removes the notification, so the next `show()` has nothing to dismiss and no
  // 'close' appears between the events.
  const showAgain = () => {
    notification.show();
    return notifications.list()[0]!.id;
  };
  notifications.click(showAgain());
  notifications.pressAction(showAgain(), 0);
  notifications.reply(showAgain(), "On my way");
  assert.deepEqual(events, ["show", "click", "show", "action 0 -1", "show", "reply On my way"]);
  assert.deepEqual(notifications.list(), []);
});

test("Linux shows neither actions nor a reply field, and has no history or activation", async () => {
  // No platform is replaced here, so the assertions need a Linux host.
  const { notification } = create({ hasReply: true, actions: [{ type: "button", text: "Later" }] });
  notification.show();
  const [{ id, actions, replyPlaceholder }] = notifications.list() as [ShownNotification];
  assert.deepEqual([actions, replyPlaceholder], [[], undefined]);
  assert.throws(() => notifications.pressAction(id, 0), /has no action 0/);
  assert.throws(() => notifications.reply(id, "x"), /takes no reply/);
  await assert.rejects(Notification.getHistory(), /not a function/);
  assert.throws(() => Notification.handleActivation(() => {}), /not a function/);
  notification.close();
});

test("Windows shows the toast XML, and passes the arguments of its buttons to handleActivation()", (context) => {
  usePlatform(context, "win32");
  const toastXml =
    '<toast launch="call=7"><visual><binding><text>Ada &amp; Bo</text><text placement="attribution">Work' +
    '</text></binding></visual><actions><input id="reply" placeHolderContent="Type"/>' +
    '<action activationType="system" arguments="dismiss" content="Close"/>' +
    '<action activationType="foreground" arguments="type=action&amp;action=0" content="Join"/>' +
    '<action activationType="foreground" arguments="type=reply" content="Send" hint-inputId="reply"/>' +
    "</actions></toast>";
  const { notification, events } = create({ title: "Not shown", toastXml });
  const show = () => {
    notification.show();
    return notifications.list()[0]!;
  };
  const { id, title, subtitle, actions, replyPlaceholder } = show();
  assert.deepEqual([title, subtitle, actions, replyPlaceholder], ["Ada & Bo", "Work", ["Join"], "Type"]);
  const received: (string | undefined)[] = [];
  // No handler is set yet, so this activation is kept and reaches the handler on the next line.
  notifications.pressAction(id, 0);
  Notification.handleActivation((details) => received.push(details.arguments));
  // The click goes to the live object as an event only, so `launch` is missing from `received`.
  notifications.click(show().id);
  notifications.reply(show().id, "Yes");
  assert.deepEqual(received, ["type=action&action=0", "type=reply"]);

  const toast = show();
  // A toast that times out emits 'close' but stays posted, so its id remains valid for the click.
  notifications.close(toast.id, "timedOut");
  notifications.click(toast.id);
  assert.deepEqual(events.slice(-3), ["show", "close", "click"]);
});

test("shows nothing when notifications fail or are unsupported", (context) => {
  context.after(() => {
    notifications.setFailure(undefined);
    notifications.setSupported(true);
  });
  const { notification, events } = create({ title: "x" });
  notifications.setFailure("No permission");
  notification.show();
  // Support is tested before the failure text, so this `show()` emits no second 'failed'.
  notifications.setSupported(false);
  notification.show();
  assert.deepEqual(
    [Notification.isSupported(), events, notifications.list()],
    [false, ["failed No permission"], []],
  );
});
