import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import {
  createAdaToken,
  fakeNotifierNetwork,
  TARGET,
} from "../../testing/notifications/testNotifierNetwork.ts";
import { NotifierBadges } from "./notifierBadges.ts";

const [A, B, C] = ["a", "b", "c"];
const COUNTS = "/user/workspace-unseen-counts";
const DECISIONS = "/task/decisions";

/** `a` and `b` share their counts. `c` belongs to another root domain. */
function startBadges(t: TestContext) {
  const service = { rows: {} as Record<number, object>, decisions: 0, isDown: false };
  const network = fakeNotifierNetwork(t, ({ url }) => {
    if (service.isDown) throw new Error("net::ERR_CONNECTION_RESET");
    if (url.endsWith(DECISIONS)) return { result: Array(service.decisions).fill({}) };
    const rows = Object.entries(service.rows);
    return { result: [null, ...rows.map(([id, row]) => ({ workspace_user_id: Number(id), ...row }))] };
  });
  const published: [string, number][] = [];
  const owners = new Set([A, B, C]);
  const log = { info: () => {}, warn: () => {} };
  const badges = new NotifierBadges((serverId, badge) => published.push([serverId!, badge]), log);
  for (const [index, serverId] of [A, B, C].entries()) {
    const apiOrigin = `https://${serverId}.${serverId === C ? "palvix.test" : "palvix.example"}`;
    badges.add({
      target: { ...TARGET, serverId: serverId!, workspaceUserId: index + 1, apiOrigin },
      getToken: async () => createAdaToken(),
      isOwner: () => owners.has(serverId),
    });
  }
  t.after(() => badges.dispose());
  return { ...network, badges, service, owners, takePublished: () => published.splice(0) };
}

test("reads the counts of an account's workspaces together, and each one's decisions apart", async (t) => {
  const { badges, service, advance, takePaths, takePublished, owners } = startBadges(t);
  service.decisions = 2;
  service.rows = {
    1: { unseen_count: 5, unseen_decision_count: 2, unread_message_count: 3 },
    2: { unseen_count: 5, unseen_decision_count: 7, unread_message_count: -1 },
  };
  for (const serverId of [A, B, C]) badges.reconnected(serverId!);
  await advance(1500);
  assert.deepEqual(takePublished(), [[A, 8]]);
  await advance(400);
  assert.deepEqual(takePublished(), [[B, 2]]);
  assert.deepEqual(takePaths().toSorted(), [DECISIONS, DECISIONS, DECISIONS, COUNTS, COUNTS]);

  owners.delete(A);
  badges.handleFrame(B!, "messenger:room:read", {});
  await advance(1000);
  for (const type of ["notification", "unknown", "messenger:message:new"]) badges.handleFrame(B!, type, {});
  await advance(300);
  assert.deepEqual([takePublished(), takePaths()], [[[B, 2]], [COUNTS]]);

  service.decisions = 4;
  badges.handleFrame(B!, "notification", { template: "task_decision_created" });
  await advance(300);
  assert.deepEqual([takePublished(), takePaths()], [[[B, 4]], [COUNTS, DECISIONS]]);
});

test("reads again after a change during a read, after a failure, and every five minutes", async (t) => {
  const { badges, service, advance, takePaths, takePublished } = startBadges(t);
  service.rows = { 1: { unread_message_count: 1 } };
  badges.reconnected(A!);
  await advance(2000);
  assert.deepEqual(takePublished(), [[A, 1]]);
  takePaths();

  // The decisions of two workspaces take 400 ms.
  badges.reconnected(A!);
  badges.reconnected(B!);
  await advance(1500);
  service.rows = { 1: { unread_message_count: 2 } };
  badges.handleFrame(A!, "workspace:badge:changed", undefined);
  await advance(300);
  assert.deepEqual(takePaths(), [COUNTS, DECISIONS]);
  await advance(400);
  assert.deepEqual(takePublished(), [
    [A, 1],
    [A, 2],
  ]);

  service.isDown = true;
  badges.handleFrame(A!, "workspace:badge:changed", undefined);
  await advance(300);
  service.isDown = false;
  service.rows = { 1: { unread_message_count: 3 } };
  assert.deepEqual(takePublished(), []);
  await advance(300_000);
  assert.deepEqual(takePublished(), [[A, 3]]);

  badges.remove(A!);
  badges.reconnected(A!);
  badges.dispose();
  takePaths();
  await advance(300_000);
  assert.deepEqual(takePaths(), []);
});
