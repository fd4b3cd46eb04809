/*
 * Runs one notifier through its life: frames before the user is known, frames to ignore, a shown
 * item, its duplicate, and a catch-up over missed items. The steps build on each other, because
 * the ids handled earlier decide what the later calls return.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ISSUED_AT } from "../../testing/accounts/tokenFixtures.ts";
import {
  createAdaToken,
  fakeNotifierNetwork,
  TARGET,
} from "../../testing/notifications/testNotifierNetwork.ts";
import { NotificationCenterNotifier } from "./centerNotifier.ts";
import type { NotifierPresentation } from "./notifierDelivery.ts";

const TEXT = { title: "Title", body: "Body", redirect_url: "/inbox/1", avatar_url: "/ada.png" };

test("shows each item for the user once, and counts the rest as missed", async (t) => {
  const at = (seconds: number) => new Date((ISSUED_AT + seconds) * 1000).toISOString();
  // Only 20 qualifies. Item 1 is shown live before the catch-up, 21 is read, 22 is one second too
  // old, 23 has no date and the id of "24" is not a number.
  const missed = [
    { notification_id: 1, created_at: at(0) },
    { notification_id: 20, created_at: at(0) },
    { notification_id: 21, created_at: at(0), is_read: true },
    { notification_id: 22, created_at: at(-61) },
    { notification_id: 23 },
    { notification_id: "24", created_at: at(0) },
  ];
  fakeNotifierNetwork(t, () => ({ result: missed }));
  const presented: NotifierPresentation[] = [];
  let decisions = 0;
  const center = new NotificationCenterNotifier(
    TARGET,
    async () => createAdaToken(),
    { isOwner: () => true, present: (item) => void presented.push(item), retract() {} },
    () => {
      decisions += 1;
    },
  );
  const item = { notification_id: 1, dst_user_id: 42, workspace_id: 7, desktop_notification: TEXT };
  center.handleFrame(item);
  assert.deepEqual(presented, [], "the user is not known before the connection is authenticated");
  center.setUserId(42);

  // None of these may use up id 1, which is shown afterwards. The decision for user 43 is still
  // reported, hence the count of 1.
  const ignored: object[] = [
    { is_silent: true },
    { is_seen: true },
    { is_read: true },
    { dst_user_id: 43, template: "task_decision_created" },
    { workspace_id: 8 },
    { workspace_id: undefined },
    { notification_id: "1" },
  ];
  for (const changes of ignored) center.handleFrame({ ...item, ...changes });
  assert.deepEqual([presented, decisions], [[], 1]);

  center.handleFrame(item);
  center.handleFrame(item);
  // A text without a body is invalid, so the item is treated as one without any text.
  center.handleFrame({ ...item, notification_id: 2, desktop_notification: { title: "No body" } });
  assert.deepEqual(presented, [
    {
      tag: "notification:7:1:desktop",
      title: "Title",
      body: "Body",
      redirectUrl: "/inbox/1",
      icon: "https://acme.palvix.example/ada.png",
    },
  ]);
  const since = (ISSUED_AT - 60) * 1000;
  assert.deepEqual(await center.takeMissed(since), [20]);
  // The catch-up has claimed 20, so a late live frame for it shows nothing.
  center.handleFrame({ ...item, notification_id: 20 });
  assert.equal(presented.length, 1);
});
