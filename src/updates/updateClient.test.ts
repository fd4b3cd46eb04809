/*
 * Tests how the client frees itself from requests of electron-updater that never answer. The
 * library's methods are replaced on the prototype, so the real client code runs against requests
 * that end when the session closes its connections. Mocked timers supply the 2 minutes.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { AppUpdater } from "electron-updater";
import { MS_PER_MINUTE } from "../lang/time.shared.ts";
import { createUpdateClient } from "./updateClient.ts";

/** Every request of the library hangs until the connections of its session are closed. */
function createStalledClient(t: TestContext) {
  // Leaves `setImmediate` real, because `nextTurn` depends on it.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const requests = new Set<(error: Error) => void>();
  const hang = () => new Promise((_resolve, reject) => requests.add(reject));
  t.mock.method(AppUpdater.prototype, "checkForUpdates", hang);
  t.mock.method(AppUpdater.prototype, "downloadUpdate", hang);
  t.mock.getter(AppUpdater.prototype, "netSession", () => ({
    async closeAllConnections() {
      for (const fail of requests) fail(new Error("net::ERR_ABORTED"));
      requests.clear();
    },
  }));
  const ignore = () => {};
  const client = createUpdateClient({
    feedUrl: "https://feed.example/",
    isDevelopmentUpdateCheckEnabled: false,
    events: new EventEmitter(),
    logger: { debug: ignore, info: ignore, warn: ignore, error: ignore },
  });
  return { client, requests };
}

test("a check that gets no answer fails after 2 minutes, and its request is closed", async (t) => {
  const { client, requests } = createStalledClient(t);
  const check = client.checkForUpdates();
  t.mock.timers.tick(2 * MS_PER_MINUTE);
  // Expects the message of the time-out and not `ERR_ABORTED`, because the connections are closed
  // after the wait has already failed.
  await assert.rejects(check, /did not answer/);
  assert.equal(requests.size, 0);
});

test("a stalled download outlives a failed check, and ends when it is cancelled", async (t) => {
  const { client, requests } = createStalledClient(t);
  const check = client.checkForUpdates();
  const attempt = new AbortController();
  const download = client.downloadUpdate(attempt.signal);
  // The download starts in a promise callback. It must be marked as running before the time-out,
  // or the failed check would close its connection.
  await nextTurn();
  t.mock.timers.tick(2 * MS_PER_MINUTE);
  await assert.rejects(check);
  // The check's request stays open along with the download's, since closing the connections would
  // end both.
  assert.equal(requests.size, 2);
  attempt.abort();
  await assert.rejects(download, /ERR_ABORTED/);
});
