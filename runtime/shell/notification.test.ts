import assert from "node:assert/strict";
import { test } from "node:test";
import { Notification } from "electron";
import { notificationControls as notifications } from "./notification.ts";

const EVENTS = ["show", "click", "close", "reply", "action", "failed"] as const;

function create(options: Electron.NotificationConstructorOptions): {
  notification: Notification;
  said: string[];
} {
  const notification = new Notification(options);
  const said: string[] = [];
  for (const event of EVENTS) {
    notification.on(event as "click", (_event, ...details: unknown[]) =>
      said.push([event, ...details].join(" ")),
    );
  }
  return { notification, said };
}

test("every show tells what the notification says by then, and takes the earlier one's place", () => {
  const { notification, said } = create({ title: "One call", body: "Ada" });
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
  notification.close();
  assert.deepEqual(said, ["show", "show", "close"]);
});

test("a person answers with a click, an action or a reply", () => {
  const { notification, said } = create({
    hasReply: true,
    actions: [{ type: "button", text: "Later" }],
  });
  const showAgain = () => {
    notification.show();
    return notifications.list()[0]!.id;
  };
  notifications.click(showAgain());
  notifications.pressAction(showAgain(), 0);
  notifications.reply(showAgain(), "On my way");
  assert.deepEqual(said, ["show", "click", "show", "action 0 -1", "show", "reply On my way"]);
  assert.deepEqual(notifications.list(), []);
});

test("Windows delivers an activation that came before anybody listened", (context) => {
  const { platform } = process;
  context.after(() => Object.defineProperty(process, "platform", { value: platform }));
  Object.defineProperty(process, "platform", { value: "win32" });
  notifications.activateEarlier({ type: "click", arguments: "call=7" });
  const heard: string[] = [];
  Notification.handleActivation((details) => heard.push(details.arguments));
  notifications.activateEarlier({ type: "click", arguments: "call=8" });
  assert.deepEqual(heard, ["call=7", "call=8"]);
});

test("a system that fails or knows no notifications shows none", (context) => {
  context.after(() => {
    notifications.setFailure(undefined);
    notifications.setSupported(true);
  });
  const { notification, said } = create({ title: "x" });
  notifications.setFailure("No permission");
  notification.show();
  notifications.setSupported(false);
  notification.show();
  assert.deepEqual(
    [Notification.isSupported(), said, notifications.list()],
    [false, ["failed No permission"], []],
  );
});
