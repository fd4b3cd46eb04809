/*
 * Shows notifications, responds to them through the controls as a person would, and compares the
 * events that were heard. The visible list, the history and the switches are shared by the tests,
 * so a test that changes a switch or the platform puts it back afterwards.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Notification } from "electron";
import { notificationControls as notifications } from "./notification.ts";

const EVENTS = ["show", "click", "close", "reply", "action", "failed"] as const;

function create(options: Electron.NotificationConstructorOptions): {
  notification: Notification;
  events: string[];
} {
  const notification = new Notification(options);
  const events: string[] = [];
  for (const event of EVENTS) {
    // Logs the name followed by the arguments after the event object, as in "action 0 -1". The
    // cast picks one listener signature to serve all the names.
    notification.on(event as "click", (_event, ...details: unknown[]) =>
      events.push([event, ...details].join(" ")),
    );
  }
  return { notification, events };
}

test("each show() uses the current properties and replaces the previous notification", () => {
  const { notification, events } = create({ title: "One call", body: "Ada" });
  notification.show();
  notification.title = "Two calls";
  notification.silent = true;
  notification.show();
  assert.deepEqual(
    notifications.list().map(({ title, silent }) => [title, silent]),
    [["Two calls", true]],
  );
  // The history is never emptied, so this test has to run before others that show notifications in
  // the same process.
  assert.deepEqual(
    notifications.readHistory().map(({ title }) => title),
    ["One call", "Two calls"],
  );
  notification.close();
  // Nothing is shown any more, so the second call adds no 'close'.
  notification.close();
  assert.deepEqual(events, ["show", "show", "close"]);
});

test("emits 'click', 'action' and 'reply' for the user's responses", () => {
  const { notification, events } = create({
    hasReply: true,
    actions: [{ type: "button", text: "Later" }],
  });
  // Each response removes the notification, so it has to be shown again under a new id before the
  // next one.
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

test("on Windows, delivers an activation that arrived before handleActivation()", (context) => {
  const { platform } = process;
  context.after(() => Object.defineProperty(process, "platform", { value: platform }));
  // The platform is read at the time of each activation, so replacing the property is enough.
  Object.defineProperty(process, "platform", { value: "win32" });
  // No handler exists yet, so this one is held back; the second goes straight to the handler.
  notifications.activateFromPreviousRun({ type: "click", arguments: "call=7" });
  const received: string[] = [];
  Notification.handleActivation((details) => received.push(details.arguments));
  notifications.activateFromPreviousRun({ type: "click", arguments: "call=8" });
  assert.deepEqual(received, ["call=7", "call=8"]);
});

test("shows nothing when notifications fail or are unsupported", (context) => {
  context.after(() => {
    notifications.setFailure(undefined);
    notifications.setSupported(true);
  });
  const { notification, events } = create({ title: "x" });
  notifications.setFailure("No permission");
  notification.show();
  // Support is checked before the failure that is still set, so the second `show()` does not even
  // emit 'failed'.
  notifications.setSupported(false);
  notification.show();
  assert.deepEqual(
    [Notification.isSupported(), events, notifications.list()],
    [false, ["failed No permission"], []],
  );
});
