import assert from "node:assert/strict";
import { afterEach, test } from "node:test";
import { session } from "electron";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { recordLog } from "../../testing/accounts/testPartitions.ts";
import {
  isWorkspaceNetworkSuspendedBy,
  releaseWorkspaceNetworkSuspension,
  setWorkspaceBrowserNetworkSuspended as setSuspended,
} from "./networkSuspension.ts";

const MINT = "/api/v1/auth/workspace-handoff-token";

afterEach(releaseWorkspaceNetworkSuspension);

async function isBlocked(partition: string, method = "GET", url = "https://a.example/"): Promise<boolean> {
  const own = session.fromPartition(partition);
  const { protocol } = new URL(url);
  own.protocol.handle(protocol.slice(0, -1), () => new Response());
  try {
    return !(await own.fetch(url, { method })).ok;
  } catch (error) {
    return /ERR_BLOCKED_BY_CLIENT/.test(String(error));
  } finally {
    own.protocol.unhandle(protocol.slice(0, -1));
  }
}

test("a suspended partition lets only workspace handoffs through", async (t) => {
  const closes = t.mock.method(session.fromPartition("persist:a"), "closeAllConnections").mock;
  await setSuspended(["persist:a", "persist:a"], true, "first");
  assert.equal(closes.callCount(), 1);
  for (const [method, url, expected] of [
    ["POST", `https://a.example${MINT}`, false],
    ["POST", `https://a.example${MINT}/exchange`, false],
    ["POST", `http://127.0.0.1:8000${MINT}`, false],
    ["GET", `https://a.example${MINT}`, true],
    ["POST", `http://a.example${MINT}`, true],
    ["POST", `https://a.example${MINT}/other`, true],
    ["POST", "https://a.example/api/v1/auth/root-handoff-token", true],
    ["GET", "wss://a.example/ws", true],
  ] as const) {
    assert.equal(await isBlocked("persist:a", method, url), expected, `${method} ${url}`);
  }
  assert.equal(await isBlocked("persist:b"), false);
});

test("a newer attempt takes the suspension over, and only it can release it", async (t) => {
  recordLog(t);
  const readBlocked = async () => [await isBlocked("persist:a"), await isBlocked("persist:b")];
  await setSuspended(["persist:a"], true, "first");
  await assert.rejects(setSuspended(["persist:b", "persist:../c"], true, "bad"), /Invalid workspace network/);
  assert.ok(isWorkspaceNetworkSuspendedBy("first"));
  assert.deepEqual(await readBlocked(), [true, false]);

  await setSuspended(["persist:b"], true, "second");
  await setSuspended([], false, "first");
  assert.deepEqual(await readBlocked(), [true, true]);
  await setSuspended([], false, "second");
  assert.deepEqual(await readBlocked(), [false, false]);
});

test("an abandoned suspension ends 26 minutes after the last suspend call", async (t) => {
  recordLog(t);
  t.mock.timers.enable({ apis: ["setTimeout"] });
  await setSuspended(["persist:a"], true, "first");
  t.mock.timers.tick(MS_PER_MINUTE);
  await setSuspended([], true, "first");
  t.mock.timers.tick(26 * MS_PER_MINUTE - 1);
  assert.equal(await isBlocked("persist:a"), true);
  t.mock.timers.tick(1);
  assert.equal(await isBlocked("persist:a"), false);
});
